#include "proxy/catalogue/mixed_port.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "server/testing.h"

namespace torvale {
namespace {

using namespace std::string_literals;
using namespace testing;

// What the client hears when it says all at once, and what the tunnel sees.
std::string talk(GeneralSettings settings, std::string said, const char* from = "127.0.0.1") {
    return Runtime(0, Loop::Time::Virtual)
        .run([](GeneralSettings settings, std::string said, const char* from) -> Task<std::string> {
            Fixture fixture(serve_mixed, echo, std::move(settings));
            const auto client = fixture.connect(from);
            (void)co_await client->write(as_bytes(said));
            (void)co_await client->shutdown();
            const std::string heard = co_await hear_out(client.get());
            co_return fmt::format("{}|{}", heard, fmt::join(fixture.tunnel->seen, ","));
        }(std::move(settings), std::move(said), from));
}

TEST(MixedPort, TakesSocksClientsToTheirDestinations) {
    const GeneralSettings open;
    GeneralSettings closed;
    closed.authentication = {{"ann", "old"}, {"ann", "pw"}, {"bob", ""}};
    closed.skip_auth_prefixes = {*IpNetwork::parse("10.0.0.0/8")};

    const std::string reply = "\5\0\0\4"s + "\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\1"s + "\0\2"s;
    const std::string to_name = "\5\1\0\3\6a.org.\0\x50"s, to_ip = "\5\1\0\1\1\2\3\4\1\0"s;
    const std::string ann = "\1\3ann\2pw"s;
    const std::string socks4 = "\4\1\0\x50\0\0\0\1"s;
    const std::string granted = "\0\x5a\0\x50\0\0\0\1"s, rejected = "\0\x5d\0\x50\0\0\0\1"s;

    const std::tuple<const GeneralSettings*, std::string, std::string> cases[] = {
        {&open, "\5\2\0\2"s + to_name + "early", "\5\0"s + reply + "echo early|Socks5 a.org:80 "},
        {&open, "\5\0"s + to_ip, "\5\0"s + reply + "echo |Socks5 1.2.3.4:256 "},
        {&open, "\5\1\0\5\1\0\3\7"s + "1.2.3.4\0\1"s, "\5\0"s + reply + "echo |Socks5 1.2.3.4:1 "},
        {&open, "\5\1\2\1\1x\1y"s + to_ip, "\5\2\1\0"s + reply + "echo |Socks5 1.2.3.4:256 x"},
        {&open, "\5\1\2\1\4host\4word"s + to_ip,
         "\5\2\1\0"s + reply + "echo |Socks5 1.2.3.4:256 host"},
        {&open, "\5\1\2\1\0"s, "\5\2\1\1|"s},
        {&open, "\5\1\0\5\1\0\3\0\0\1"s, "\5\0|"s},
        {&open, "\5\1\0\5\1\0\7\0\0\1"s, "\5\0|"s},
        {&open, "\5\1\0\5\2\0\1\1\2\3\4\1\0"s, "\5\0|"s},
        {&closed, "\5\1\0"s + ann + to_ip, "\5\2\1\0"s + reply + "echo |Socks5 1.2.3.4:256 ann"},
        {&closed, "\5\1\2\1\3ann\3old"s + to_ip, "\5\2\1\1|"s},
        {&open, socks4 + "me\0a.org.\0early"s, granted + "echo early|Socks4 a.org:80 me"},
        {&open, socks4 + "\0\0"s, granted + "echo |Socks4 0.0.0.1:80 "},
        {&open, "\4\1\0\x50\1\2\3\4\0"s, "\0\x5a\0\x50\1\2\3\4"s + "echo |Socks4 1.2.3.4:80 "},
        {&open, "\4\2\0\x50\1\2\3\4\0"s, "|"},
        {&open, socks4 + std::string(257, 'x') + "\0"s, "|"},
        {&closed, socks4 + "bob\0\0"s, granted + "echo |Socks4 0.0.0.1:80 bob"},
        {&closed, socks4 + "ann\0\0"s, rejected + "|"},
    };
    for (const auto& [settings, said, expected] : cases)
        EXPECT_EQ(talk(*settings, said), expected) << ::testing::PrintToString(said);
    EXPECT_EQ(talk(closed, "\5\1\0"s + to_ip, "10.1.1.1"),
              "\5\0"s + reply + "echo |Socks5 1.2.3.4:256 ");
}

TEST(MixedPort, DropsClientsThatSayTooLittle) {
    for (const char* said : {"", "\4", "\5", "C"})
        Runtime(0, Loop::Time::Virtual).run([](std::string said) -> Task<> {
            Fixture fixture(serve_mixed);
            const auto client = fixture.connect();
            const auto start = Clock::now();
            must(co_await client->write(as_bytes(said)));
            (void)co_await hear_out(client.get());
            EXPECT_EQ(Clock::now() - start, std::chrono::seconds(15)) << said;
        }(said));
}

TEST(MixedPort, TunnelsConnectRequests) {
    const std::string ok = "HTTP/1.1 200 Connection established\r\n\r\necho ";
    const std::tuple<std::string, std::string> cases[] = {
        {"CONNECT a.org.:443 HTTP/1.1\r\nUser-Agent: x\r\n\r\nearly",
         ok + "early|HTTPS a.org:443 x"},
        {"CONNECT [::1]:8443 HTTP/1.1\r\n\r\n", ok + "|HTTPS ::1:8443 "},
        {"CONNECT a.org HTTP/1.0\r\n\r\n",
         "HTTP/1.0 200 Connection established\r\n\r\necho |HTTPS a.org:80 "},
        {"CONNECT a.org:x HTTP/1.1\r\n\r\n", "|"},
        {"GARBAGE\r\n", "|"},
    };
    for (const auto& [said, expected] : cases)
        EXPECT_EQ(talk({}, said), expected) << said;
}

TEST(MixedPort, AdmitsWhomTheSettingsAllow) {
    GeneralSettings settings;
    settings.lan_allowed_ips = {*IpNetwork::parse("10.0.0.0/8")};
    settings.lan_disallowed_ips = {*IpNetwork::parse("10.2.0.0/16")};
    const std::string hello = "CONNECT a:1 HTTP/1.1\r\n\r\n";
    EXPECT_TRUE(talk(settings, hello, "10.1.0.1").starts_with("HTTP/1.1 200"));
    EXPECT_EQ(talk(settings, hello, "10.2.0.1"), "|");
    EXPECT_EQ(talk(settings, hello, "127.0.0.1"), "|");
}

}  // namespace
}  // namespace torvale
