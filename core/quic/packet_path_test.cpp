#include "quic/packet_path.h"

#include <gtest/gtest.h>

namespace torvale::quic {
namespace {

TEST(PacketPath, TellsWhereAPacketLeavesWhileOthersComeFromElsewhere) {
    const SocketAddress v4{*IpAddress::parse("192.0.2.1"), 1};
    const SocketAddress v6{*IpAddress::parse("2001:db8::1"), 1};
    for (const SocketAddress& local : {v4, v6}) {
        const SocketAddress peer{local.ip, 2};
        PacketPath path;
        const ngtcp2_path arrival = path.arrival(local, peer);
        ngtcp2_path_copy(path.leaving(), &arrival);
        for (const SocketAddress& other : {peer, SocketAddress{peer.ip, 3}, v4, v6}) {
            path.arrival(local, other);
            EXPECT_EQ(path.source(), local);
            EXPECT_EQ(path.destination(), peer);
        }
    }
}

}  // namespace
}  // namespace torvale::quic
