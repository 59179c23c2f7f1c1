#include "tailnet-node/lab_peer.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sched.h>

#include <array>
#include <cstdio>
#include <map>
#include <stdexcept>
#include <utility>

#include "async/race.h"
#include "async/sync.h"
#include "platform/owned_fd.h"
#include "tailnet-node/small_host.h"
#include "tun/tun_device.h"

namespace torvale::tailnet {
namespace {

constexpr uint32_t kMtu = 1280;
constexpr size_t kMostAtOnce = 64;  // packets

// While it lives, this thread belongs to another network.
class Inside {
  public:
    explicit Inside(const std::string& network) {
        if (!network.empty()) enter(network);
    }
    ~Inside() { setns(home_.get(), CLONE_NEWNET); }

  private:
    void enter(const std::string& network) {
        const OwnedFd there(open(network.c_str(), O_RDONLY | O_CLOEXEC));
        if (setns(there.get(), CLONE_NEWNET) != 0)
            throw std::runtime_error(network + ": " + Error::from_errno(errno).text());
    }

    const OwnedFd home_{open("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC)};
};

std::unique_ptr<TunDevice> open_device(const std::string& name, std::string_view addresses) {
    const auto own = json::read<std::map<std::string, std::string>>(addresses);
    const auto network = [&](const char* family, const char* prefix) {
        return IpNetwork::parse(own->at(family) + prefix);
    };
    auto device = TunDevice::open({.name = name,
                                   .mtu = kMtu,
                                   .offload = false,
                                   .v4 = network("ipv4", "/10"),
                                   .v6 = network("ipv6", "/48")});
    if (!device) throw std::runtime_error(device.error().text());
    return std::move(*device);
}

Task<> carry_out(TunDevice* device, SmallHost* host) {
    std::array<uint8_t, netstack::kVirtioHeaderSize + kMtu> room;
    for (;;) {
        std::vector<Buffer> packets;
        while (packets.size() < kMostAtOnce) {
            const size_t size = device->read(room).value();
            if (size <= netstack::kVirtioHeaderSize) break;
            packets.push_back(
                Buffer::copy_of(Bytes(room).first(size).subspan(netstack::kVirtioHeaderSize)));
        }
        if (!packets.empty()) co_await host->send(std::move(packets));
        co_await device->more();
    }
}

Task<> carry_in(TunDevice* device, SmallHost* host) {
    for (;;) {
        co_await host->receive([device](Bytes packet) {
            device->send({.pieces = {&packet, 1}, .size = packet.size()});
        });
        co_await Yield{};
    }
}

Task<> until_known(const std::string* addresses, WaitList* changed) {
    while (addresses->empty())
        co_await changed->wait();
}

}  // namespace

Task<> run_peer(Settings settings, std::string device, std::string network_namespace) {
    std::string addresses;
    WaitList changed;
    SmallHost host(settings, [&](NodeEvent event, std::string_view text) {
        if (event == NodeEvent::Netmap) return;
        fmt::print("{}\n", text);
        std::fflush(stdout);
        if (event != NodeEvent::Addresses) return;
        addresses = text;
        changed.wake_all();
    });
    for (std::unique_ptr<TunDevice> opened;;) {
        co_await until_known(&addresses, &changed);
        opened.reset();
        {
            const Inside inside(network_namespace);
            opened = open_device(device, std::exchange(addresses, {}));
        }
        host.reset();
        fmt::print("{} is up\n", opened->name());
        std::fflush(stdout);
        (void)co_await race(until_known(&addresses, &changed),
                            race(carry_out(opened.get(), &host), carry_in(opened.get(), &host)));
    }
}

}  // namespace torvale::tailnet
