#include "proxy/wireguard/engine.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <random>
#include <string>

namespace torvale::wireguard {
namespace {

using namespace std::chrono_literals;

const SocketAddress kNear{IpAddress::parse("192.0.2.1").value(), 1000};
const SocketAddress kFar{IpAddress::parse("192.0.2.2").value(), 2000};

struct Host {
    Host(const Engine::Settings& settings, Clock::time_point now)
        : engine(settings, now, std::chrono::system_clock::time_point(1'700'000'000s)) {}

    Engine engine;
    std::vector<std::string> received;
};

// Two engines, which between them have a way that takes 10 ms.
class Way {
  public:
    explicit Way(std::shared_ptr<const DisguiseSettings> disguise = nullptr) {
        const auto near_key = X25519PrivateKey::generate();
        const auto far_key = X25519PrivateKey::generate();
        Secret<32> preshared;
        preshared.fill(7);
        const auto peer = [&](const X25519PrivateKey& key, std::string_view network) {
            return PeerSettings{.server = kFar,
                                .public_key = key.public_key(),
                                .preshared_key = preshared,
                                .reserved = {1, 2, 3},
                                .allowed = {*IpNetwork::parse(network)}};
        };
        near_settings =
            Engine::Settings{near_key, {peer(far_key, "0.0.0.0/0")}, 0s, 1408, disguise};
        far_settings =
            Engine::Settings{far_key, {peer(near_key, "10.0.0.1/32")}, 0s, 1408, disguise};
        near.emplace(*near_settings, now);
        far.emplace(*far_settings, now);
        near->engine.set_endpoint(0, kFar);
    }

    static Buffer packet(std::string_view source, std::string_view destination,
                         std::string_view text) {
        Buffer packet = Buffer::take(20 + text.size(), Buffer::kDatagramHeadRoom, 64);
        const auto bytes = packet.append(20 + text.size());
        std::ranges::fill(bytes, uint8_t{0});
        bytes[0] = 0x45;
        std::ranges::copy(IpAddress::parse(source)->octets(), bytes.subspan(12).begin());
        std::ranges::copy(IpAddress::parse(destination)->octets(), bytes.subspan(16).begin());
        std::ranges::copy(text, bytes.subspan(20).begin());
        return packet;
    }

    void say(std::string_view text) {
        near->engine.send(packet("10.0.0.1", "10.0.0.2", text), now);
    }
    void answer(std::string_view text) {
        far->engine.send(packet("10.0.0.2", "10.0.0.1", text), now);
    }

    void pass(Clock::duration time) {
        for (const auto end = now + time; now < end; now += 10ms) {
            for (Datagram& datagram : std::exchange(under_way_, {}))
                arrive(datagram);
            near->engine.serve(now);
            far->engine.serve(now);
            for (Host* host : {&*near, &*far})
                for (Datagram& datagram : host->engine.take_datagrams()) {
                    ++sent[datagram.data.size()];
                    if (loses && loses()) continue;
                    if (seen) seen(datagram.data.data());
                    under_way_.push_back(std::move(datagram));
                }
        }
    }

    std::optional<Engine::Settings> near_settings, far_settings;
    Clock::time_point now{1h};
    std::optional<Host> near, far;
    SocketAddress near_address = kNear;
    std::function<bool()> loses;
    std::function<void(Bytes)> seen;
    std::map<size_t, int> sent;  // datagrams by their size

  private:
    void arrive(Datagram& datagram) {
        const bool is_for_far = *datagram.peer.socket() == kFar;
        if (!is_for_far && *datagram.peer.socket() != near_address) return;
        Host& host = is_for_far ? *far : *near;
        const Bytes packet = host.engine.receive(datagram.data.mutable_data(),
                                                 is_for_far ? near_address : kFar, now);
        if (packet.empty()) return;
        const std::string_view text = as_text(packet.subspan(20));
        host.received.emplace_back(text.substr(0, text.find('\0')));
    }

    std::vector<Datagram> under_way_;
};

using Texts = std::vector<std::string>;

TEST(WireGuardEngine, CarriesPacketsBothWaysAndKeepsForeignOnesOut) {
    Way way;
    way.say("one");
    way.say("two");
    way.pass(100ms);
    EXPECT_EQ(way.far->received, (Texts{"one", "two"}));
    way.answer("three");
    way.far->engine.send(Way::packet("10.0.0.9", "10.0.0.1", "from anywhere"), way.now);
    way.pass(100ms);
    EXPECT_EQ(way.near->received, (Texts{"three", "from anywhere"}));
    // The far side has given us one address only.
    way.near->engine.send(Way::packet("10.0.0.9", "10.0.0.2", "forged"), way.now);
    way.near->engine.send(Way::packet("10.0.0.1", "10.0.0.2", "right"), way.now);
    way.pass(100ms);
    EXPECT_EQ(way.far->received, (Texts{"one", "two", "right"}));
    EXPECT_EQ(way.sent[148], 1);
}

TEST(WireGuardEngine, RenewsKeysWithoutLosingAPacket) {
    Way way;
    for (int i = 0; i < 1000; ++i) {
        way.say(std::to_string(i));
        way.answer(std::to_string(i));
        way.pass(1s);
    }
    EXPECT_EQ(way.far->received.size(), 1000u);
    EXPECT_GE(way.near->received.size(), 999u);  // the far side doesn't begin before it is known
    EXPECT_GE(way.sent[148], 8);                 // every 120 seconds
    EXPECT_LE(way.sent[148], 9);
}

TEST(WireGuardEngine, ReachesAPeerThatLosesMuch) {
    Way way;
    std::mt19937 random(7);
    way.loses = [&] { return random() % 2 == 0; };
    int heard = 0;
    for (int i = 0; i < 600; ++i) {
        way.say("x");
        way.pass(1s);
    }
    heard = int(way.far->received.size());
    EXPECT_GT(heard, 240);
    // At once where the first message is lost.
    Way other;
    int count = 0;
    other.loses = [&] { return count++ == 0; };
    other.say("x");
    other.pass(1500ms);
    EXPECT_EQ(other.far->received.size(), 1u);
    other.pass(200s);  // the keys are of no more use
    count = 0;
    other.say("y");
    other.pass(1500ms);
    EXPECT_EQ(other.far->received.size(), 2u);
}

TEST(WireGuardEngine, FindsPeersThatMoveOrStartAnew) {
    Way way;
    way.say("a");
    way.pass(1s);
    way.near_address.port = 999;  // another network
    way.near->engine.greet(way.now);
    way.pass(1s);
    way.answer("b");
    way.pass(1s);
    EXPECT_EQ(way.near->received, Texts{"b"});

    way.far.emplace(*way.far_settings, way.now);
    for (int i = 0; i < 20; ++i) {
        way.say(std::to_string(i));
        way.pass(1s);
    }
    EXPECT_FALSE(way.far->received.empty()) << "after 15 seconds without an answer";

    way.far.emplace(*way.far_settings, way.now);
    way.say("c");
    way.pass(2s);
    way.near->engine.doubt(way.now);
    way.say("d");
    way.pass(4s);
    way.say("e");
    way.pass(1s);
    EXPECT_FALSE(way.far->received.empty()) << "sooner where somebody waits";
}

TEST(WireGuardEngine, TakesEachMessageOnce) {
    Way way;
    std::vector<std::vector<uint8_t>> seen;
    way.seen = [&](Bytes datagram) { seen.emplace_back(datagram.begin(), datagram.end()); };
    way.say("a");
    way.pass(1s);
    way.seen = nullptr;
    const int answers = way.sent[92];
    for (auto& datagram : seen) {
        auto& engine = way.far->engine;
        EXPECT_TRUE(engine.receive(datagram, kNear, way.now).empty());
    }
    way.pass(1s);
    EXPECT_EQ(way.sent[92], answers);
    EXPECT_EQ(way.far->received, Texts{"a"});
}

TEST(WireGuardEngine, AsksForACookieWhenManyBegin) {
    Way way;
    way.say("x");
    std::vector<uint8_t> first;
    way.seen = [&](Bytes datagram) {
        if (datagram.size() == 148) first.assign(datagram.begin(), datagram.end());
    };
    way.pass(20ms);
    way.seen = nullptr;
    way.pass(2s);
    way.far.emplace(*way.far_settings, way.now);
    way.near.emplace(*way.near_settings, way.now);
    way.near->engine.set_endpoint(0, kFar);
    const auto flood = [&] {
        for (int i = 0; i < 5; ++i) {
            auto copy = first;
            (void)way.far->engine.receive(copy, {kNear.ip, 5}, way.now);
        }
    };
    way.say("y");
    for (int i = 0; i < 400 && way.far->received.empty(); ++i) {
        flood();
        way.pass(10ms);
    }
    EXPECT_EQ(way.far->received, Texts{"y"});
    EXPECT_GT(way.sent[64], 0);
    EXPECT_GT(way.sent[148], 1);
}

TEST(WireGuardEngine, SpeaksInDisguise) {
    DisguiseSettings older;
    older.prefix = {20, 30, 40, 8};
    older.headers = {{{100, 200}, {300, 300}, {400, 500}, {600, 4294967295}}};
    older.junk_count = 3;
    older.least_junk = 41;
    older.most_junk = 42;
    older.first_packets = {*parse_packet_template("<b 0xf00d><c><t><rc 5><wt 100>")};
    DisguiseSettings newest = older;
    newest.is_version_3 = true;
    newest.prefix[3] = 12;
    newest.has_trailers = true;
    newest.header_key.emplace().fill(9);
    DisguiseSettings longest = newest;
    longest.prefix[3] = 5000;  // more than a packet has room for
    for (const DisguiseSettings& settings : {older, newest, longest}) {
        Way way(std::make_shared<const DisguiseSettings>(settings));
        bool is_plain = false;
        way.seen = [&](Bytes datagram) { is_plain |= datagram[1] == 0 && datagram[2] == 0; };
        way.say("one");
        way.pass(300ms);
        way.answer("two");
        way.pass(100ms);
        EXPECT_EQ(way.far->received, Texts{"one"});
        EXPECT_EQ(way.near->received, Texts{"two"});
        EXPECT_FALSE(is_plain);
        EXPECT_EQ(way.sent[41], 3);
        EXPECT_EQ(way.sent[2 + 8 + 8 + 5], 1);
        EXPECT_EQ(way.sent[148], 0);
        if (!settings.is_version_3) {
            EXPECT_EQ(way.sent[168], 1);
        }
    }
}

}  // namespace
}  // namespace torvale::wireguard
