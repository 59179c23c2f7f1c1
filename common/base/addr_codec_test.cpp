/*
 * Checks the address codecs against exact bytes in both directions, then the input they must
 * refuse, and last how host and port are read from text. Each codec case is appended behind a
 * filler byte, compared as hex, and read back in growing steps, as from a stream that delivers
 * only what is asked for. The tables hold the expected result next to the input.
 */
#include "base/addr_codec.h"

#include <gtest/gtest.h>

#include "base/hex.h"
#include "base/host_port.h"

namespace torvale {
namespace {

Address at(std::string_view host, uint16_t port) {
    return Address::from_host_port(host, port);
}

TEST(AddrCodec, WritesAndReadsEveryForm) {
    struct Case {
        AddrCodec codec;
        Address address;
        std::string hex;
    };
    const std::string long_name(255, 'a');
    // In the first row 03 is the type, 05 the length, then come five letters and port 443 as 01bb.
    // The second has the port in front and another type byte. The row with the empty name shows
    // that a length of zero is written and read like others.
    const Case cases[] = {
        {kSocksAddrCodec, at("abcde", 443), "0305616263646501bb"},
        {kVmessAddrCodec, at("abcde", 443), "01bb02056162636465"},
        {kTuicAddrCodec, at("", 1), "00000001"},
        {kSocksAddrCodec, at("1.2.3.4", 80), "01010203040050"},
        {kVmessAddrCodec, at("1.2.3.4", 80), "00500101020304"},
        {kSocksAddrCodec, at("2001:db8::1", 80), "0420010db80000000000000000000000010050"},
        {kIpOnlyAddrCodec, at("2001:db8::1", 80), "0220010db80000000000000000000000010050"},
        {kSocksAddrCodec, at(long_name, 80), "03ff" + to_hex(as_bytes(long_name)) + "0050"},
    };
    for (const Case& c : cases) {
        // The byte in front shows that append keeps what the vector already held.
        std::vector<uint8_t> out = {0xee};
        EXPECT_EQ(c.codec.append(c.address, out), c.hex.size() / 2);
        EXPECT_EQ(to_hex(out), "ee" + c.hex);

        // Reading as much as the codec asks for must end exactly with the address.
        out.push_back(0xee);
        const Bytes bytes = Bytes(out).subspan(1);
        size_t wanted = 0;
        // No bytes at all must give an absent address, not an error; the loop below starts from
        // that.
        auto decoded = c.codec.decode({});
        // For "abcde" in the first form wanted goes 0, 1, 2, 9: the type, the length byte, then
        // the whole address.
        while (!*decoded) {
            const size_t more = *c.codec.peek_length(bytes.first(wanted));
            // Without progress the loop would never end, so this one has to stop the test.
            ASSERT_GT(more, wanted);
            wanted = more;
            decoded = c.codec.decode(bytes.first(wanted));
        }
        // The one byte left over is the filler pushed behind the address.
        EXPECT_EQ(wanted, bytes.size() - 1);
        EXPECT_EQ((*decoded)->address, c.address);
        EXPECT_EQ((*decoded)->length, wanted);
    }
}

TEST(AddrCodec, RefusesWhatItCannotWriteOrRead) {
    std::vector<uint8_t> out;
    EXPECT_EQ(kSocksAddrCodec.append(at(std::string(256, 'a'), 80), out).error().text(),
              "domain longer than 255");
    EXPECT_EQ(kIpOnlyAddrCodec.append(at("a", 80), out).error().text(),
              "domain destinations are not supported here");
    EXPECT_TRUE(out.empty());
    // One byte less than the 7 that an IPv4 address needs.
    uint8_t six[6];
    EXPECT_EQ(kSocksAddrCodec.encode(at("1.2.3.4", 80), six).error().text(),
              "address buffer too small");

    EXPECT_EQ(kSocksAddrCodec.decode(*from_hex("02")).error().text(), "unknown address type");
    // 00 is this codec's domain type, but it is refused because the codec does not allow domains.
    EXPECT_EQ(kIpOnlyAddrCodec.decode(*from_hex("00")).error().text(), "unknown address type");
    // The name is the single byte ff, which cannot occur in UTF-8.
    EXPECT_EQ(kSocksAddrCodec.decode(*from_hex("0301ff0050")).error().text(),
              "domain is not utf-8");
}

TEST(AddrCodec, TurnsMappedAddressesToIpv4) {
    const auto bytes = *from_hex("0400000000000000000000ffff0a0000010050");
    EXPECT_EQ((*kSocksAddrCodec.decode(bytes))->address, at("10.0.0.1", 80));
}

TEST(HostPort, IsReadFromText) {
    struct Case {
        const char* text;
        const char* host;  // null: neither form takes it
        int port;          // -1: not even a number
        int listen_port;   // -1: not to listen on
    };
    // The two parsers part ways on the port: "h:+80" is 80 for one and 0 for the other, and 65536,
    // one above the largest port, gives -1 and 0.
    const Case cases[] = {
        {"a:80", "a", 80, 80},
        {"[::1]:443", "::1", 443, 443},
        {"h:+80", "h", 80, 0},
        {":80", "", 80, 80},
        {"h:", "h", -1, 0},
        {"h:65536", "h", -1, 0},
        {"h:x", "h", -1, 0},
        {"h:++1", "h", -1, 0},
        {"a]:1", "a]", 1, -1},
        {"h", nullptr, -1, -1},
        {"::1:443", nullptr, -1, -1},
        {"[::1]", nullptr, -1, -1},
        {"[::1]443", nullptr, -1, -1},
        {"[::1", nullptr, -1, -1},
        {"", nullptr, -1, -1},
    };
    for (const Case& c : cases) {
        const auto address = parse_host_port(c.text);
        const auto listen = parse_listen_address(c.text);
        // An absent result counts as -1 too, so one number covers both; the printed text tells
        // which row failed.
        EXPECT_EQ(address ? address->port : -1, c.port) << c.text;
        EXPECT_EQ(listen ? listen->port : -1, c.listen_port) << c.text;
        if (address) EXPECT_EQ(address->host, c.host);
        if (listen) EXPECT_EQ(listen->host, c.host);
    }
}

}  // namespace
}  // namespace torvale
