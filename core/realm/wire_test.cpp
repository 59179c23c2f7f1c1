#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gmock/gmock.h>

#include "async/race.h"
#include "base/hex.h"
#include "base/host_port.h"
#include "net/pipe.h"
#include "net/testing.h"
#include "realm/control_client.h"
#include "realm/events.h"
#include "realm/messages.h"
#include "realm/punch.h"
#include "realm/stun.h"

namespace torvale::realm {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using torvale::testing::must;

std::vector<std::string> targets_of(std::initializer_list<std::string_view> peer) {
    std::vector<SocketAddress> addresses;
    for (const std::string_view text : peer)
        addresses.push_back(*parse_socket_address(text));
    return texts_of(punch_targets(addresses));
}

TEST(RealmWire, PeersAreReadOrRefused) {
    const std::string nonce(32, 'A'), obfs(64, '0');
    const auto read = [](std::string addresses, const std::string& nonce, const std::string& obfs,
                         BadAddresses bad = BadAddresses::Refuse) {
        const auto peer = read_peer(R"({"addresses":)" + addresses + R"(,"nonce":")" + nonce +
                                        R"(","obfs":")" + obfs + "\"}",
                                    bad);
        return peer ? fmt::format("{}", fmt::join(texts_of(peer->addresses), " "))
                    : peer.error().text();
    };
    EXPECT_EQ(read(R"(["192.0.2.1:443","[2001:db8::2]:8443"])", nonce, obfs),
              "192.0.2.1:443 [2001:db8::2]:8443");
    EXPECT_EQ(read("null", nonce, obfs), "");
    EXPECT_EQ(read("[443]", nonce, obfs), "decode response: invalid address 443");
    EXPECT_EQ(read(R"([443,"a:1","1.1.1.1:1"])", nonce, obfs, BadAddresses::Skip), "1.1.1.1:1");
    const std::string wrong = "decode connect response metadata: ";
    EXPECT_EQ(read("[]", nonce.substr(2), obfs), wrong + "invalid nonce length: 15");
    EXPECT_EQ(read("[]", nonce, "f"), wrong + "decode obfs: Odd number of digits");

    // Whoever takes more could be made to flood strangers.
    std::string many = "[\"1.1.1.1:1\"";
    for (int i = 2; i < 100; ++i)
        many += fmt::format(",\"1.1.1.{}:1\"", i);
    EXPECT_EQ(std::ranges::count(read(many + "]", nonce, obfs), ' '), 7);
}

TEST(RealmWire, PunchesAreForOneMeeting) {
    const PunchSecret secret = PunchSecret::draw();
    for (const Punch kind : {Punch::Probe, Punch::Answer}) {
        const Buffer packet = make_punch(kind, secret);
        EXPECT_EQ(read_punch(packet.data(), secret), kind);
        EXPECT_EQ(read_punch(packet.data(), PunchSecret::draw()), std::nullopt);
        EXPECT_EQ(read_punch(packet.data().first(32), secret), std::nullopt);
    }
    // As another program writes it, without padding.
    PunchSecret known;
    const auto packet = from_hex(
        "0001020304050607"
        "48fc09fe8d3e061b45f40ad4b356db5a6bfafdb8e905fca7aa");
    EXPECT_EQ(read_punch(*packet, known), Punch::Answer);
}

TEST(RealmWire, GuessesTheNextPortsOfANat) {
    EXPECT_THAT(targets_of({"203.0.113.5:40000", "203.0.113.5:0", "203.0.113.5:40002",
                            "203.0.113.5:40000", "[::1]:1", "[::1]:2"}),
                ElementsAre("203.0.113.5:40000", "203.0.113.5:40002", "[::1]:1", "[::1]:2",
                            "203.0.113.5:40001", "203.0.113.5:40003", "203.0.113.5:40004",
                            "203.0.113.5:40005", "203.0.113.5:40006"));
    EXPECT_THAT(targets_of({"1.1.1.1:40000", "1.1.1.1:40010"}), ::testing::SizeIs(2));
    EXPECT_THAT(targets_of({"1.1.1.1:65532", "1.1.1.1:65534"}), ::testing::SizeIs(4));
}

TEST(RealmWire, StunAnswersHoldOtherAddressesFirst) {
    const std::string id = "000102030405060708090a0b", plain =
                                                           "0001"
                                                           "0008"
                                                           "0001ffffc0000201";
    const std::pair<std::string, std::string> cases[] = {
        {plain +
             "8022"
             "0003"
             "61626300" +
             "0020"
             "0008"
             "0001a147e112a643",
         "192.0.2.1:32853"},
        {"0020"
         "0014"
         "00020000"
         "0113a9fa" +
             id,
         "[2001:db8::]:8466"},
        {plain, ""},
        {"0020"
         "0008"
         "0002a147e112a643",
         ""},  // IPv6 of four bytes
        {"0020"
         "0010"
         "0001a147e112a643",
         ""},  // cut short
    };
    for (const auto& [attributes, expected] : cases) {
        const std::string head = fmt::format("0101{:04x}2112a442", attributes.size() / 2) + id;
        const auto address = read_stun_answer(*from_hex(head + attributes));
        EXPECT_EQ(address ? address->text() : "", expected) << attributes;
    }
}

TEST(RealmWire, EventsComeInAnyPieces) {
    const std::string text =
        ": hello\r\nevent:  punch \r\ndata: {\"a\":\ndata:1}\n\nevent: x\n\ndata: y\n\nid: 1\n";
    for (const size_t size : {size_t{1}, text.size()}) {
        EventReader reader;
        std::string seen;
        for (size_t at = 0; at < text.size(); at += size)
            for (const Event& event : *reader.add(as_bytes(text).subspan(at, size)))
                seen += event.name + "=" + event.data + ";";
        EXPECT_EQ(seen, "punch={\"a\":\n1};=y;");
    }
    EventReader reader;
    const std::string longest(64 * 1024, ':');
    EXPECT_THAT(*reader.add(as_bytes(longest + "\n")), IsEmpty());
    EXPECT_FALSE(reader.add(as_bytes(longest + ":")));
}

// Some web servers refuse what others pass over.
TEST(RealmWire, RequestsTellTheirLengthOnce) {
    const std::pair<const char*, const char*> cases[] = {
        {"POST", ""}, {"POST", "{}"}, {"DELETE", ""}};
    for (const auto& [method, body] : cases)
        Runtime().run([](std::string method, std::string body) -> Task<> {
            auto [near, far] = make_pipe();
            // NOLINTNEXTLINE(cppcoreguidelines-avoid-*): it stands as long as it runs
            const auto open = [&near]() -> Task<Result<std::unique_ptr<Stream>>> {
                return Result<std::unique_ptr<Stream>>(std::move(near));
            };
            const ControlClient client({must(http::Url::parse("http://a.test"))}, open, {});
            auto said = co_await race(far->read(), client.ask({method, "/", "", body}));
            const std::string head(as_text(must(std::get<0>(std::move(said))).data()));
            const size_t first = head.find("Content-Length: " + std::to_string(body.size()) + "\r");
            EXPECT_NE(first, head.npos) << head;
            EXPECT_EQ(head.find("Content-Length", first + 1), head.npos) << head;
        }(method, body));
}

}  // namespace
}  // namespace torvale::realm
