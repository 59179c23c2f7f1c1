#include "tun/tun_device.h"

#include <fcntl.h>
#include <linux/if_tun.h>
#include <linux/rtnetlink.h>
#include <net/if.h>
#include <sys/ioctl.h>
#include <sys/uio.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>

#include "platform/files.h"
#include "platform/machine.h"
#include "platform/netlink.h"
#include "platform/netlink_attributes.h"
#include "platform/owned_fd.h"

namespace torvale {
namespace {

// Newer than the headers: datagrams that travel as one packet.
constexpr unsigned kUdpSegments4 = 0x20;
constexpr unsigned kUdpSegments6 = 0x40;

Result<> check_name(const std::string& name) {
    if (name.size() < IFNAMSIZ && name.find_first_of("/ \t\n") == name.npos) return {};
    return fail(ErrorKind::InvalidInput,
                "\"" + name +
                    "\" can't be an interface's name: it may have 15 bytes, and neither "
                    "slashes nor blanks");
}

Result<> change(uint16_t type, uint16_t flags, Bytes message, const char* what) {
    auto done = ask_netlink(NETLINK_ROUTE, type, uint16_t(NLM_F_ACK | flags), message,
                            [](const nlmsghdr&) {});
    if (!done) return fail(done.error().while_doing(what));
    return {};
}

// Gives what the setting is then.
std::string set(const std::string& setting, std::string_view value) {
    const std::string path = "/proc/sys/net/" + setting;
    const OwnedFd file(::open(path.c_str(), O_WRONLY | O_CLOEXEC));
    if (file) (void)write_all(file, as_bytes(value));
    return read_file(path, 16).value_or("");
}

// New devices may be without it while the network's own has it.
bool switch_ipv6_on(const std::string& name) {
    return set("ipv6/conf/" + name + "/disable_ipv6", "0").starts_with('0');
}

Result<> add_address(uint32_t interface, const IpNetwork& network) {
    ifaddrmsg head{};
    head.ifa_family = network.address.is_v4() ? AF_INET : AF_INET6;
    head.ifa_prefixlen = network.prefix_length;
    head.ifa_index = interface;
    NetlinkAttributes attributes;
    attributes.put(IFA_LOCAL, network.address.octets());
    attributes.put(IFA_ADDRESS, network.address.octets());
    return change(RTM_NEWADDR, NLM_F_CREATE | NLM_F_REPLACE, attributes.behind(head),
                  "give the device its address");
}

// The queue holds what many connections send at once: what it has no room for is lost, and nobody
// repeats a reset.
Result<> set_packets(uint32_t interface, uint32_t mtu) {
    constexpr uint32_t kQueue = 5000;
    ifinfomsg head{};
    head.ifi_index = int(interface);
    return change(
        RTM_NEWLINK, 0,
        NetlinkAttributes().put_value(IFLA_MTU, mtu).put_value(IFLA_TXQLEN, kQueue).behind(head),
        "set the device's packet size");
}

Result<> switch_on(uint32_t interface) {
    ifinfomsg head{};
    head.ifi_index = int(interface);
    head.ifi_flags = head.ifi_change = IFF_UP;
    return change(RTM_NEWLINK, 0, NetlinkAttributes().behind(head), "switch the device on");
}

netstack::LinkAbilities offload_to(int fd) {
    constexpr unsigned kTcp = TUN_F_CSUM | TUN_F_TSO4 | TUN_F_TSO6;
    if (ioctl(fd, TUNSETOFFLOAD, kTcp | kUdpSegments4 | kUdpSegments6) == 0)
        return {.checksums = true, .tcp_segments = true, .udp_segments = true};
    if (ioctl(fd, TUNSETOFFLOAD, kTcp) == 0) return {.checksums = true, .tcp_segments = true};
    return {};
}

}  // namespace

Result<> set_up_device(uint32_t interface, const std::optional<IpNetwork>& v4,
                       const std::optional<IpNetwork>& v6) {
    char name[IF_NAMESIZE]{};
    if_indextoname(interface, name);
    const auto present = interface_addresses();
    for (const auto& network : {v4, v6}) {
        const bool is_there = std::ranges::any_of(present, [&](const InterfaceAddress& own) {
            return network && own.interface == name && own.ip == network->address;
        });
        if (!network || is_there) continue;
        if (!network->address.is_v4()) switch_ipv6_on(name);
        TRY(add_address(interface, *network));
    }
    return switch_on(interface);
}

Result<std::unique_ptr<TunDevice>> TunDevice::open(const Settings& settings) {
    TRY(check_name(settings.name));
    OwnedFd file(::open("/dev/net/tun", O_RDWR | O_NONBLOCK | O_CLOEXEC));
    if (!file) return fail(Error::from_errno(errno).while_doing("open /dev/net/tun"));
    ifreq request{};
    const std::string name = settings.name.empty() ? "quillmont%d" : settings.name;
    std::ranges::copy(name, request.ifr_name);
    request.ifr_flags = IFF_TUN | IFF_NO_PI | IFF_VNET_HDR;
    if (ioctl(file.get(), TUNSETIFF, &request) != 0)
        return fail(Error::from_errno(errno).while_doing("make the device"));
    std::unique_ptr<TunDevice> device(new TunDevice(file.release(), request.ifr_name));
    if (settings.offload) device->abilities_ = offload_to(device->fd_.get());
    device->interface_ = if_nametoindex(device->name_.c_str());
    TRY(set_packets(device->interface_, settings.mtu));
    (void)set("ipv4/conf/" + device->name_ + "/src_valid_mark", "1");  // see `mark_answers`
    device->has_ipv6_ = settings.v6 && switch_ipv6_on(device->name_);
    TRY(set_up_device(device->interface_, settings.v4,
                      device->has_ipv6_ ? settings.v6 : std::nullopt));
    return device;
}

Result<size_t> TunDevice::read(std::span<uint8_t> into) {
    for (;;) {
        const ssize_t count = ::read(fd_.get(), into.data(), into.size());
        if (count >= 0) return size_t(count);
        if (errno == EINTR) continue;
        if (errno != EAGAIN) return fail_errno(errno);
        fd_.mark_drained();
        return 0;
    }
}

Task<> TunDevice::more() {
    if (fd_.is_drained())
        co_await fd_.readable();
    else
        co_await Yield{};
}

bool TunDevice::send(const netstack::OutPacket& packet) {
    const auto head = netstack::virtio_header(packet);
    std::array<iovec, 1 + netstack::OutPacket::kMostPieces> parts;
    parts[0] = {const_cast<uint8_t*>(head.data()), head.size()};
    size_t count = 1;
    for (const Bytes piece : packet.pieces)
        parts[count++] = {const_cast<uint8_t*>(piece.data()), piece.size()};
    // What the system has no room for is lost, as on any network.
    refused_ += writev(fd_.get(), parts.data(), int(count)) < 0;
    return true;
}

}  // namespace torvale
