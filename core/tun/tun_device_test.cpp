#include "tun/tun_device.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

#include "async/runtime.h"
#include "base/sockaddr.h"
#include "netstack/udp.h"
#include "platform/owned_fd.h"
#include "platform/testing.h"

namespace torvale {
namespace {

Task<> take_many_datagrams_at_once() {
    const auto device = TunDevice::open({.v4 = IpNetwork::parse("198.18.0.1/30")}).value();
    const SocketAddress client{*IpAddress::parse("198.18.0.1"), 7};
    const OwnedFd socket(::socket(AF_INET, SOCK_DGRAM, 0));
    sockaddr_storage address;
    const socklen_t size = to_sockaddr(client, address);
    EXPECT_EQ(bind(socket.get(), reinterpret_cast<sockaddr*>(&address), size), 0);

    DatagramBatch batch;
    for (uint8_t i = 0; i < 100; ++i)
        batch.push_back({Buffer::copy_of(std::vector<uint8_t>(100, i)), client});
    netstack::UdpSender sender(*device, device->abilities(), 1500);
    sender.send({*IpAddress::parse("198.18.0.2"), 7}, client, batch);
    for (const Datagram& sent : batch) {
        uint8_t got[200];
        const ssize_t count = recv(socket.get(), got, sizeof got, MSG_DONTWAIT);
        EXPECT_EQ(as_text({got, size_t(std::max<ssize_t>(count, 0))}), as_text(sent.data.data()));
    }
    co_return;
}

TEST(TunDevice, TakesManyDatagramsAtOnce) {
    const bool is_allowed =
        testing::in_own_network([] { Runtime().run(take_many_datagrams_at_once()); });
    if (!is_allowed) GTEST_SKIP() << "needs a network of its own";
}

}  // namespace
}  // namespace torvale
