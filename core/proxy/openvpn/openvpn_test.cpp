#include <gtest/gtest.h>

#include <algorithm>

#include "base/hex.h"
#include "base/random.h"
#include "proxy/openvpn/control_channel.h"
#include "proxy/openvpn/data_channel.h"
#include "proxy/openvpn/lzo.h"
#include "proxy/openvpn/push_reply.h"

namespace torvale::openvpn {
namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using Moment = Clock::time_point;

TEST(OpenVpnReplayWindow, TakesEachNumberOnceAndNoneThatIsOld) {
    const Moment start{1h};
    struct Packet {
        uint32_t number, time;
        std::chrono::seconds when;
        bool is_taken;
    };
    TimedReplayWindow window;
    for (const auto& [number, time, when, is_taken] : std::vector<Packet>{{5, 9, 0s, true},
                                                                          {3, 9, 0s, true},
                                                                          {4, 9, 0s, true},
                                                                          {4, 9, 0s, false},
                                                                          {0, 9, 0s, false},
                                                                          {1, 8, 0s, false},
                                                                          {70, 9, 1s, true},
                                                                          {6, 9, 1s, false},
                                                                          {7, 9, 1s, true},
                                                                          {60, 9, 15s, true},
                                                                          {61, 9, 16s, true},
                                                                          {59, 9, 33s, false},
                                                                          {71, 9, 33s, true},
                                                                          {1, 10, 33s, true},
                                                                          {71, 9, 33s, false},
                                                                          {70, 10, 33s, true},
                                                                          {2, 10, 33s, false}})
        EXPECT_EQ(window.take(number, time, start + when), is_taken) << number << " " << time;
}

// What one side has sent reaches the other, or not.
std::vector<Buffer> packets_of(ControlChannel& channel) {
    return channel.take_packets().value();
}

TEST(OpenVpnControlChannel, RepeatsUntilItIsHeardAndPutsInOrder) {
    const WrapKeys keys;
    const Moment now{1h};
    ControlChannel client(keys, true);
    client.open(now);
    const auto reset = *ControlPacket::parse(Bytes(packets_of(client)[0].data()).first(9),
                                             Bytes(std::vector<uint8_t>{0, 0, 0, 0, 0}));
    EXPECT_EQ(reset.opcode, Opcode::HardResetClient);
    client.serve(now + 900ms);
    EXPECT_TRUE(packets_of(client).empty());
    client.serve(now + 1s);
    EXPECT_EQ(packets_of(client).size(), 1u);

    SessionId server{1};
    const auto say = [&](Opcode opcode, uint32_t number, std::string_view text,
                         std::vector<uint32_t> acks = {}) {
        ControlPacket packet{.opcode = opcode,
                             .session = server,
                             .acks = std::move(acks),
                             .receiver = client.own_session(),
                             .number = number};
        packet.payload.assign(text.begin(), text.end());
        ControlWrap wrap(keys);
        client.receive(wrap.wrap(packet)->data(), now);
    };
    say(Opcode::Control, 0, "too early");
    EXPECT_FALSE(client.is_open());
    say(Opcode::HardResetServer, 0, "", {0});
    EXPECT_TRUE(client.is_open());
    EXPECT_FALSE(client.next_deadline());
    EXPECT_EQ(packets_of(client).size(), 1u);  // the acknowledgement

    for (const uint32_t number : {3, 2, 2, 13, 1, 1, 4})
        say(Opcode::Control, number, std::to_string(number));
    const auto records = client.take_records();
    EXPECT_EQ(as_text(records), "1234");  // 13 is too far ahead

    client.send(std::vector<uint8_t>(2500), now);
    EXPECT_EQ(packets_of(client).size(), 3u);

    EXPECT_FALSE(client.renewal());
    ControlPacket renewal{.opcode = Opcode::SoftReset, .key_id = 1, .session = server};
    client.receive(ControlWrap(keys).wrap(renewal)->data(), now);
    ASSERT_TRUE(client.renewal());
    client.begin_renewal(now);
    EXPECT_EQ(client.key_id(), 1);
    EXPECT_EQ(packets_of(client).size(), 1u);
}

TEST(OpenVpnPushReply, IsReadAsServersWriteIt) {
    std::string text =
        "INFO,hello\0PUSH_REPLY,route 10.0.0.0 255.255.255.0,route 10.0.0.0 255.0.255.0,"
        "ifconfig 10.8.0.6 10.8.0.5,peer-id +3,cipher AES-256-GCM,ping 10,ping x,"
        "dhcp-option DNS 192.0.2.1,dhcp-option DOMAIN a,auth-token-user YQ,push-continuation 2\0"
        "PUSH_REPLY,ifconfig-ipv6 fd00::6/64 fd00::1,route 10.0.0.0 255.255.255.0\0AUTH_PEN"s;
    auto reply = std::get<PushReply>(*take_message(text).value());
    EXPECT_TRUE(reply.goes_on);
    reply.merge(std::get<PushReply>(*take_message(text).value()));
    EXPECT_FALSE(take_message(text).value());
    EXPECT_FALSE(reply.goes_on);
    EXPECT_EQ(reply.addresses,
              (std::vector{*IpNetwork::parse("10.8.0.6/32"), *IpNetwork::parse("fd00::6/64")}));
    EXPECT_EQ(reply.routes, std::vector{*IpNetwork::parse("10.0.0.0/24")});
    EXPECT_EQ(reply.peer_id, 3u);
    EXPECT_EQ(reply.ping, std::nullopt);
    EXPECT_EQ(reply.token_user, "a");
    EXPECT_EQ(reply.dns_servers.size(), 1u);

    for (std::string wrong : {"PUSH_REPLY,peer-id 16777216", "PUSH_REPLY,push-continuation 3",
                              "PUSH_REPLY,ifconfig a b", "PUSH_REPLY,push-continuation"}) {
        wrong += '\0';
        EXPECT_FALSE(take_message(wrong)) << wrong;
    }
    for (const auto& [message, time] : {std::pair("AUTH_PENDING", 60s),
                                        {"AUTH_PENDING,timeout 5000", 1800s},
                                        {"AUTH_PENDING,timeout 90", 90s}}) {
        std::string pending = std::string(message) + '\0';
        EXPECT_EQ(std::get<AuthPending>(*take_message(pending).value()).time, time);
    }
}

TEST(OpenVpnCipher, IsOneThatBothSidesTake) {
    struct Case {
        std::vector<std::string> own;
        std::string fallback;
        std::vector<std::string> pushed;
        std::string one;
        std::optional<std::variant<Aead::Kind, size_t>> chosen;
    };
    using enum Aead::Kind;
    const std::string gcm = "AES-128-GCM", chacha = "CHACHA20-POLY1305";
    for (const Case& one :
         std::vector<Case>{{{"AES-256-GCM", gcm}, "", {gcm, chacha}, "", Aes128Gcm},
                           {{"AES-256-GCM"}, "", {chacha}, "", {}},
                           {{"AES-256-GCM"}, gcm, {chacha}, "", Aes128Gcm},
                           {{gcm}, "", {}, "", size_t{32}},
                           {{}, "", {}, "aes-192-gcm", Aes192Gcm},
                           {{}, "", {}, "BF-CBC", {}},
                           {{}, "", {"BF-CBC", chacha}, "", ChaCha20Poly1305},
                           {{}, "", {"BF-CBC"}, "", size_t{32}}}) {
        const auto cipher = choose_cipher({"AES-256-CBC", one.own, one.fallback},
                                          {.ciphers = one.pushed, .cipher = one.one});
        EXPECT_EQ(cipher.has_value(), one.chosen.has_value()) << one.one;
        if (cipher && one.chosen) EXPECT_EQ(cipher->what, *one.chosen);
    }
}

TEST(OpenVpnDataChannel, KeepsTwoKeysWhileTheyChange) {
    const Moment start{1h};
    KeyBlock keys;
    fill_random(keys.bytes);
    KeyBlock mirrored;
    std::ranges::rotate_copy(keys.bytes, keys.bytes.begin() + 128, mirrored.bytes.begin());
    const auto make = [](const KeyBlock& block, uint8_t id) {
        return std::make_unique<DataKey>(block, DataCipher{Aead::Kind::Aes128Gcm}, Hash::Sha256,
                                         std::nullopt, id);
    };
    DataChannel client(false), old_server(false), new_server(false);
    client.install(make(keys, 0));
    old_server.install(make(mirrored, 0));
    new_server.install(make(mirrored, 1));
    const auto arrives = [](DataChannel& from, DataChannel& to, Moment now) {
        Buffer packet = Buffer::copy_of(as_bytes("hello"), Buffer::kDatagramHeadRoom, 64);
        return from.seal(packet, now).value() && to.open(packet.mutable_data(), now).has_value();
    };
    EXPECT_TRUE(arrives(client, old_server, start));
    client.begin_renewal(start + 1h);
    EXPECT_TRUE(arrives(client, old_server, start + 1s));
    client.renew(make(keys, 1), start, start + 1h);
    EXPECT_TRUE(arrives(client, old_server, start + 59s)) << "until the server uses the new one";
    EXPECT_TRUE(arrives(client, new_server, start + 61s));
    EXPECT_TRUE(arrives(old_server, client, start + 62s));
    EXPECT_TRUE(arrives(new_server, client, start + 62s));
    EXPECT_FALSE(arrives(old_server, client, start + 2h));
    client.begin_renewal(start + 3h);
    EXPECT_FALSE(arrives(client, new_server, start + 4h)) << "no new key came";
}

TEST(OpenVpnLzo, ExpandsAndStaysWithinItsBounds) {
    // "Hello, " and 300 times "ab", as the reference library writes it.
    const auto data =
        *from_hex("0648656c6c6f2c2061622000002504000f616261626162616261626162616261626162110000");
    std::string expected = "Hello, ";
    for (int i = 0; i < 300; ++i)
        expected += "ab";
    const auto expanded = decompress_lzo(data, 65535);
    ASSERT_TRUE(expanded);
    EXPECT_EQ(as_text(*expanded), expected);
    EXPECT_FALSE(decompress_lzo(data, 600));
    for (size_t size = 0; size < data.size(); ++size)
        EXPECT_FALSE(decompress_lzo(Bytes(data).first(size), 65535));
}

}  // namespace
}  // namespace torvale::openvpn
