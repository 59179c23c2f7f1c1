#pragma once

#include <openssl/x509.h>

#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "net/testing.h"
#include "quic/client.h"
#include "quic/listener.h"
#include "tls/acceptor.h"
#include "tls/testing.h"
#include "tls/trust_store.h"

// What tests of protocols over QUIC need; not part of the program.
namespace torvale::testing {

// A server and its clients on loopback.
struct QuicEnds {
    QuicEnds() : scope(Loop::here(), std::make_shared<TaskTracker>(), Token()) {}
    ~QuicEnds() { scope.token().cancel(); }

    quic::ServerOptions server_options(std::string alpn = "echo") {
        TlsAcceptors acceptors(nullptr, scope);
        return {.tls =
                    must(acceptors.build("echo", {identity.certificate_pem(), identity.key_pem()},
                                         {.alpn = {alpn}, .is_quic = true}))};
    }

    void listen(
        quic::ServerOptions options, const quic::DisguiseOptions& disguise = {},
        std::shared_ptr<quic::ConnectionTable> table = std::make_shared<quic::ConnectionTable>()) {
        listener.emplace(must(UdpSocket::open({*IpAddress::parse("127.0.0.1"), 0})),
                         std::move(options), scope, must(quic::make_disguise(disguise)),
                         std::move(table));
    }

    Task<Result<std::shared_ptr<quic::Connection>>> dial(const quic::DisguiseOptions& disguise = {},
                                                         std::vector<std::string> alpn = {"echo"}) {
        auto socket = must(UdpSocket::open({*IpAddress::parse("127.0.0.1"), 0}));
        return dial_over(disguised(std::move(socket), must(quic::make_disguise(disguise))),
                         std::move(alpn));
    }
    Task<Result<std::shared_ptr<quic::Connection>>> dial_over(
        std::unique_ptr<PacketSession> session, std::vector<std::string> alpn = {"echo"},
        quic::TransportOptions transport = {}, std::function<Task<bool>()> greets = nullptr) {
        const auto connectors =
            make_tls_connectors(TrustStore::with({identity.certificate_pem()}), nullptr);
        quic::ClientOptions options{.tls = must(connectors->get({.alpn = std::move(alpn)})),
                                    .host = "example.test",
                                    .transport = std::move(transport),
                                    .greets = std::move(greets)};
        return quic::connect(std::move(session), listener->local_address(), std::move(options), {},
                             scope);
    }

    testing::Identity identity{{}};
    TaskScope scope;
    std::optional<quic::Listener> listener;
};

}  // namespace torvale::testing
