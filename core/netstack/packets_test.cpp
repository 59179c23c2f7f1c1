#include <gtest/gtest.h>

#include <algorithm>

#include "netstack/checksum.h"
#include "netstack/fragments.h"
#include "netstack/icmp.h"
#include "netstack/udp.h"

namespace torvale::netstack {
namespace {

// Keeps what is sent.
class Packets : public Link {
  public:
    bool send(const OutPacket& packet) override {
        auto& bytes = sent.emplace_back();
        for (const Bytes piece : packet.pieces)
            bytes.insert(bytes.end(), piece.begin(), piece.end());
        offloads.push_back(packet.offload);
        return true;
    }

    std::vector<std::vector<uint8_t>> sent;
    std::vector<Offload> offloads;
};

SocketAddress at(std::string_view ip, uint16_t port = 0) {
    return {IpAddress::parse(ip).value(), port};
}

std::vector<Datagram> datagrams(std::initializer_list<size_t> sizes) {
    std::vector<Datagram> all;
    for (const size_t size : sizes) {
        std::vector<uint8_t> bytes(size);
        for (size_t i = 0; i < size; ++i)
            bytes[i] = static_cast<uint8_t>(i ^ all.size());
        all.push_back({Buffer::copy_of(bytes), at("9.9.9.9")});
    }
    return all;
}

// What the datagrams become on the wire, put together again in a certain order.
DatagramBatch receive(const Packets& packets, bool backwards = false) {
    Reassembler reassembler;
    DatagramBatch batch;
    for (size_t i = 0; i < packets.sent.size(); ++i) {
        const size_t place = backwards ? packets.sent.size() - 1 - i : i;
        auto read = read_ip(packets.sent[place]);
        if (const auto* fragment = std::get_if<IpFragment>(&read)) {
            const Bytes whole = reassembler.add(*fragment, {});
            if (whole.empty()) continue;
            read = read_ip(whole);
        }
        const auto udp = read_udp(std::get<IpPacket>(read), packets.offloads[place]);
        std::get<UdpPacket>(udp).append_to(batch, std::get<UdpPacket>(udp).source);
    }
    return batch;
}

TEST(Packets, CarryDatagramsOfAnySize) {
    for (const auto& [from, to] : {std::pair{at("1.2.3.4", 53), at("10.0.0.1", 999)},
                                   {at("2001:db8::1", 53), at("fd00::2", 999)}})
        for (const bool offload : {false, true})
            for (const bool backwards : {false, true}) {
                SCOPED_TRACE(from.text() + (offload ? " offload" : ""));
                Packets packets;
                UdpSender sender(packets, {offload, offload, offload}, 1500);
                const auto sent = datagrams({1200, 1200, 1200, 700, 1200, 0, 3000, 65000, 1});
                EXPECT_EQ(sender.send(from, to, sent), sent.size());
                auto got = receive(packets, backwards);
                if (backwards && !offload) std::ranges::reverse(got);
                ASSERT_EQ(got.size(), sent.size());
                EXPECT_EQ(got[0].peer, Address(from));
                if (backwards && offload) continue;
                for (size_t i = 0; i < sent.size(); ++i)
                    EXPECT_TRUE(std::ranges::equal(got[i].data.data(), sent[i].data.data())) << i;
                if (offload) EXPECT_EQ(packets.offloads[0].segment_size, 1200);
                for (const auto& packet : packets.sent)
                    EXPECT_TRUE(packet.size() <= 1500 || packets.offloads[0].segment_size);
            }
}

TEST(Packets, AreRefusedWhenDamagedOrFromNowhere) {
    Packets packets;
    UdpSender(packets, {}, 1500).send(at("1.2.3.4", 53), at("10.0.0.1", 999), datagrams({100}));
    const std::vector<uint8_t> good = packets.sent[0];
    const auto verdict = [](Bytes packet) -> std::optional<Unusable> {
        const auto read = read_ip(packet);
        if (const auto* why = std::get_if<Unusable>(&read)) return *why;
        const auto udp = read_udp(std::get<IpPacket>(read), {});
        if (const auto* why = std::get_if<Unusable>(&udp)) return *why;
        return {};
    };
    EXPECT_EQ(verdict(good), std::nullopt);
    for (size_t i = 0; i < good.size(); ++i) {
        auto damaged = good;
        damaged[i] ^= 0x10;
        EXPECT_NE(verdict(damaged), std::nullopt) << i;
        EXPECT_EQ(verdict(Bytes(good).first(i)), Unusable::Malformed) << i;
    }
    for (const auto& [from, to] : {std::pair{"0.0.0.0", "1.1.1.1"},
                                   {"1.1.1.1", "127.0.0.1"},
                                   {"1.1.1.1", "169.254.1.1"},
                                   {"1.1.1.1", "224.0.0.1"},
                                   {"1.1.1.1", "255.255.255.255"},
                                   {"fd00::1", "fe80::1"},
                                   {"fd00::1", "::1"},
                                   {"ff02::1", "fd00::1"}}) {
        Packets bad;
        UdpSender(bad, {}, 1500).send(at(from, 1), at(to, 2), datagrams({10}));
        EXPECT_EQ(verdict(bad.sent[0]), Unusable::BadAddress) << from << " " << to;
    }
}

TEST(Packets, AnswerPings) {
    for (const auto& [from, to] :
         {std::pair{at("1.2.3.4"), at("10.0.0.1")}, {at("2001:db8::1"), at("fd00::2")}}) {
        const bool is_v4 = from.ip.is_v4();
        const size_t ip_size = ip_header_size(from.ip);
        std::vector<uint8_t> request(ip_size + 12);
        const uint8_t protocol = is_v4 ? kIcmp : kIcmpV6;
        write_ip_header(request, from.ip, to.ip, protocol, 12);
        const std::span icmp = std::span(request).subspan(ip_size);
        std::ranges::copy(Bytes({uint8_t(is_v4 ? 8 : 128), 0, 0, 0, 1, 2, 3, 4, 5, 6, 7, 8}),
                          icmp.begin());
        Checksum sum;
        if (!is_v4) sum.add_pseudo_header(from.ip, to.ip, protocol, 12);
        sum.add(icmp);
        icmp[2] = sum.value() >> 8;
        icmp[3] = sum.value() & 255;

        Packets packets;
        ASSERT_TRUE(answer_echo(std::get<IpPacket>(read_ip(request)), packets));
        const auto read = read_ip(packets.sent[0]);
        const auto& answer = std::get<IpPacket>(read);
        EXPECT_EQ(answer.source, to.ip);
        EXPECT_EQ(answer.destination, from.ip);
        EXPECT_EQ(answer.payload[0], is_v4 ? 0 : 129);
        EXPECT_TRUE(has_right_icmp_checksum(answer));
        EXPECT_TRUE(std::ranges::equal(answer.payload.subspan(4), icmp.subspan(4)));
        request.back() ^= 1;
        EXPECT_FALSE(answer_echo(std::get<IpPacket>(read_ip(request)), packets));
    }
}

TEST(Packets, AreNotMadeOfPiecesThatDontFit) {
    const std::vector<uint8_t> data(70'000);
    const std::vector<uint8_t> header(20, 0x45);
    const auto piece = [&](size_t offset, size_t size, bool more, uint32_t id = 1) {
        return IpFragment{kUdp, more,   at("1.1.1.1").ip, at("2.2.2.2").ip,
                          id,   offset, header,           Bytes(data).first(size)};
    };
    Reassembler reassembler;
    const Clock::time_point now{};
    EXPECT_TRUE(reassembler.add(piece(0, 800, true), now).empty());
    EXPECT_TRUE(reassembler.add(piece(65528, 800, false), now).empty()) << "too long: forgotten";
    EXPECT_TRUE(reassembler.add(piece(800, 8, false), now).empty());
    EXPECT_EQ(reassembler.add(piece(0, 800, true), now).size(), 828u);
    EXPECT_TRUE(reassembler.add(piece(0, 800, true), now).empty());
    EXPECT_TRUE(reassembler.add(piece(800, 8, false), now + std::chrono::seconds(3)).empty());
    for (uint32_t id = 2; id < 10; ++id)
        EXPECT_TRUE(reassembler.add(piece(0, 8, true, id), now + std::chrono::seconds(3)).empty());
    EXPECT_TRUE(reassembler.add(piece(0, 800, true), now + std::chrono::seconds(3)).empty());
}

}  // namespace
}  // namespace torvale::netstack
