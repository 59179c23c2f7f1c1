#include <gmock/gmock.h>

#include "options/bandwidth.h"
#include "options/node_tls.h"
#include "options/vpn_node.h"

namespace torvale {
namespace {

TEST(Options, ReadBandwidths) {
    const struct {
        std::string_view text;
        uint64_t bytes;
    } cases[] = {
        {"100", 12'500'000},
        {" 100 Mbps ", 12'500'000},
        {"100 MBps", 100'000'000},
        {"8bps", 1},
        {"3Bps", 3},
        {"1 kbps", 0},
        {"Mbps", 0},
        {"", 0},
        {"100 Gbit", 0},
        {"18446744073709551616", 0},
        {"18446744073709551615", (uint64_t{1} << 61) - 1},
        {"18446744073709551615 KBps", ~uint64_t{0}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(parse_bandwidth(c.text), c.bytes) << c.text;
}

TEST(Options, ReadPlainDnsServers) {
    const struct {
        std::string_view text;
        std::string_view address;  // empty: refused
        Network network = Network::Udp;
    } cases[] = {
        {"1.1.1.1", "1.1.1.1:53"}, {"tcp://1.1.1.1:5", "1.1.1.1:5", Network::Tcp},
        {"::1", "[::1]:53"},       {"udp://[::1]", "[::1]:53"},
        {"[::1]:54", "[::1]:54"},  {"a.example", ""},
        {"a.example:53", ""},      {"tls://1.1.1.1", ""},
        {"1.1.1.1:", ""},          {"", ""},
    };
    for (const auto& c : cases) {
        auto server = parse_plain_dns_server(c.text);
        EXPECT_EQ(server ? server->address.text() : "", c.address) << c.text;
        if (server) EXPECT_EQ(server->network, c.network) << c.text;
    }
}

TEST(Options, LeadToTheTlsOfANode) {
    const NodeTls plain{.enabled = true, .skip_cert_verify = true, .certificate_pin = "aa"};
    const auto with = [&](auto change) {
        NodeTls tls = plain;
        change(tls);
        return to_client_options(tls, {"h2"}, false);
    };
    using Options = TlsClientOptions;
    EXPECT_EQ(with([](NodeTls&) {}),
              (Options{.certificate_pin = "aa", .skip_cert_verify = true, .alpn = {"h2"}}));
    // Whoever proves itself by a password needs no certificate.
    EXPECT_EQ(with([](NodeTls& tls) { tls.jls = {"a", "b"}; }),
              (Options{.alpn = {"h2"}, .jls = JlsOptions{"a", "b"}}));

    const auto fault = [&](auto change) {
        const auto options = with(change);
        return options ? "" : options.error().text();
    };
    const auto use_reality = [](NodeTls& tls) { tls.reality.emplace(); };
    EXPECT_EQ(fault([&](NodeTls& tls) { use_reality(tls), tls.hello = "chrome"; }), "");
    EXPECT_EQ(fault(use_reality), "REALITY is based on uTLS, please set a client-fingerprint");
    EXPECT_EQ(fault([&](NodeTls& tls) { use_reality(tls), tls.enabled = false; }),
              "REALITY requires TLS");
    EXPECT_EQ(fault([](NodeTls& tls) { tls.ech = {{1}, "a"}; }), "");
    EXPECT_EQ(fault([](NodeTls& tls) { tls.ech.emplace(); }),
              "ech-opts without a config is not implemented for this connection");
}

}  // namespace
}  // namespace torvale
