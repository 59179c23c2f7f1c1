#include "tunnel/quic_hello.h"

#include <gtest/gtest.h>

#include <string>

#include "tunnel/quic_testing.h"
#include "tunnel/testing.h"

namespace torvale {
namespace {

using namespace std::string_literals;
using namespace testing;

const QuicVersion& kV1 = kQuicVersions[0];

// What the datagrams say one after the other: a name, "more" or "none".
std::string read(const std::vector<std::string>& datagrams, size_t space = 1 << 20) {
    QuicHello hello(std::make_shared<DatagramSpace>(space));
    for (const std::string& datagram : datagrams) {
        const SniffedName found = hello.add(as_bytes(datagram));
        if (const auto* name = std::get_if<std::string>(&found)) return *name;
        if (std::holds_alternative<NoName>(found)) return "none";
    }
    return "more";
}

TEST(QuicHello, FindsTheServerName) {
    const std::string hello = client_hello("a.example").substr(5);
    const std::string half = hello.substr(0, 100), rest = hello.substr(100);
    for (const QuicVersion& version : kQuicVersions)
        EXPECT_EQ(read({quic_packet(version, crypto_frame(0, hello))}), "a.example")
            << version.header_key;

    const std::string first = quic_packet(kV1, "\1\0"s + crypto_frame(0, half));
    const std::string second = quic_packet(kV1, crypto_frame(100, rest), 1);
    const std::string acks = "\2\x05\0\1\0\0\0"s + "\3\x05\0\0\0\1\2\3"s;
    const std::string other_id = quic_packet(kV1, crypto_frame(0, half), 0, "another");
    std::string broken = second, other_version = first;
    broken.back() ^= 1;
    other_version[4] = 7;
    const std::pair<std::vector<std::string>, std::string> cases[] = {
        {{first, second}, "a.example"},
        {{second, first}, "a.example"},
        {{second + first}, "a.example"},
        {{first + "\x40 short", second}, "a.example"},
        {{quic_packet(kV1, acks + crypto_frame(0, hello))}, "a.example"},
        {{first, broken}, "more"},
        {{first, broken, second}, "a.example"},
        {{other_id, first, second}, "a.example"},  // as after a Retry
        {{other_version}, "none"},
        {{quic_packet(kQuicVersions[2], crypto_frame(0, half)), second},
         "more"},  // each by the first one's
        {{"\x40 short"}, "none"},
        {{first.substr(0, first.size() - 1)}, "none"},
        {{"\xc1"}, "none"},
        {{quic_packet(kV1, "\x8"s + std::string(30, '\0'))}, "none"},  // a stream can't begin yet
        {{quic_packet(kV1, crypto_frame(65'000, std::string(600, 'x')))}, "none"},
        {{quic_packet(kV1, crypto_frame(size_t{1} << 29, "x"))}, "none"},
        {{quic_packet(kV1, crypto_frame(0, "\2 no hello"))}, "none"},
        {{quic_packet(kV1, crypto_frame(0, client_hello(nullptr).substr(5)))}, "none"},
    };
    for (const auto& [datagrams, expected] : cases)
        EXPECT_EQ(read(datagrams), expected) << &expected - &cases[0].second;
    EXPECT_EQ(read({quic_packet(kV1, crypto_frame(60'000, "x"))}, 100'000),
              "none");  // no memory left
}

}  // namespace
}  // namespace torvale
