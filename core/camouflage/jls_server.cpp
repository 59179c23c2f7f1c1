#include <algorithm>
#include <utility>
#include <vector>

#include "async/race.h"
#include "base/byte_reader.h"
#include "base/random.h"
#include "camouflage/cover_site.h"
#include "camouflage/disguises.h"
#include "camouflage/first_flight.h"
#include "camouflage/jls.h"
#include "crypto/replay_filter.h"
#include "tls/certified_key.h"
#include "tls/self_signed.h"
#include "tls13/key_exchange.h"
#include "tls13/server_handshake.h"
#include "tls13/writer.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr auto kLimit = 15s;  // for the client's end of the handshake

bool lists(Bytes numbers, uint16_t wanted) {
    ByteReader left(numbers);
    while (!left.left().empty())
        if (left.big(2) == wanted) return true;
    return false;
}

std::vector<std::string> names_in(const std::optional<Bytes>& alpn) {
    std::vector<std::string> names;
    if (!alpn) return names;
    ByteReader left(ByteReader(*alpn).block(2));
    while (!left.left().empty())
        names.emplace_back(as_text(left.block(1)));
    return names;
}

// What the handshake with a member is made of.
struct Choice {
    Credential user;
    const RecordSuite* suite;
    KeyGroup group;
    ServerShare share;
    std::string alpn;  // empty: none
};

class JlsDisguise final : public Disguise {
  public:
    JlsDisguise(const JlsListener& options, std::shared_ptr<const CertifiedKey> pair,
                std::shared_ptr<ReplayFilter> memory)
        : options_(options),
          site_{options.cover, options.cover_proxy},
          pair_(std::move(pair)),
          memory_(std::move(memory)) {}

    Task<Result<std::unique_ptr<Stream>>> accept(
        std::unique_ptr<Stream> client, PeerAddresses addresses,
        std::shared_ptr<const ServerContext> context) const override {
        auto site = site_.open(addresses, *context);
        auto flight = CO_TRY(co_await hear_client(client.get(), &site));
        const auto hello = flight ? ClientHello::read(flight->hello) : std::nullopt;
        auto choice = hello ? admit(*hello) : std::nullopt;
        if (choice) {
            site.reset();
            co_return co_await serve(std::move(client), std::move(flight->early), *hello,
                                     std::move(*choice));
        }
        const FallbackLimit limit{
            .per_second = options_.rate_limit ? std::max<uint64_t>(options_.rate_limit / 8, 1) : 0};
        co_await leave_to_site(std::move(client), std::move(site), limit, limit,
                               context->scope.token());
        co_return std::unique_ptr<Stream>();
    }

  private:
    std::optional<Choice> admit(const ClientHello& hello) const {
        const Bytes no_compression = hello.compressions;
        if (!hello.extensions.are_sound() || !hello.offers(0x0304) || no_compression.size() != 1 ||
            no_compression[0] != 0 || !is_meant(hello))
            return {};
        const auto user = std::ranges::find_if(options_.users, [&](const Credential& user) {
            return is_proven_jls(user, hello.message);
        });
        if (user == options_.users.end() || !memory_->insert(hello.random)) return {};

        const auto signatures = hello.extensions.find(HelloExtension::SignatureAlgorithms);
        const auto* suite = choose_suite(hello.suites);
        auto alpn = choose_alpn(names_in(hello.extensions.find(HelloExtension::Alpn)));
        if (!suite || !alpn || !signatures || !lists(*signatures, kEcdsaP256Sha256)) return {};
        for (const auto group : {KeyGroup::X25519MlKem768, KeyGroup::X25519, KeyGroup::P256}) {
            const auto offered = hello.key_share(group);
            if (!offered) continue;
            auto share = answer_share(group, *offered);
            if (!share) return {};
            return Choice{*user, suite, group, std::move(*share), std::move(*alpn)};
        }
        return {};
    }

    bool is_meant(const ClientHello& hello) const {
        const auto name = hello.server_name();
        return options_.server_name.empty() || (name && as_text(*name) == options_.server_name);
    }

    // The client's favourite, unless this machine is slow at it.
    static const RecordSuite* choose_suite(Bytes offered) {
        constexpr uint16_t kChaCha20 = 0x1303;
        if (Aead::fastest() == Aead::Kind::ChaCha20Poly1305 && lists(offered, kChaCha20))
            return RecordSuite::find(0x0304, kChaCha20);
        ByteReader left(offered);
        while (!left.left().empty())
            if (const auto* suite = RecordSuite::find(0x0304, uint16_t(left.big(2)))) return suite;
        return nullptr;
    }

    // Absent: the two can't agree.
    std::optional<std::string> choose_alpn(const std::vector<std::string>& offered) const {
        const auto has = [](const std::vector<std::string>& names, std::string_view name) {
            return std::ranges::find(names, name) != names.end();
        };
        if (offered.empty() || options_.alpn.empty()) return "";
        for (const std::string& name : options_.alpn)
            if (has(offered, name)) return name;
        if (has(options_.alpn, "h2") && has(offered, "http/1.1")) return "";
        return {};
    }

    static std::vector<uint8_t> write_hello(const ClientHello& client, const Choice& choice) {
        TlsWriter out;
        out.number(1, uint8_t(HandshakeType::ServerHello));
        out.block(3, [&] {
            out.number(2, 0x0303);
            out.room(32);
            out.block(1, client.session_id);
            out.number(2, choice.suite->code);
            out.number(1, 0);
            out.block(2, [&] {
                out.number(2, uint16_t(HelloExtension::SupportedVersions));
                out.block(2, [&] { out.number(2, 0x0304); });
                out.number(2, uint16_t(HelloExtension::KeyShare));
                out.block(2, [&] {
                    out.number(2, uint16_t(choice.group));
                    out.block(2, choice.share.share);
                });
            });
        });
        std::vector<uint8_t> hello = out.take();
        prove_jls(choice.user, hello);
        return hello;
    }

    static std::vector<uint8_t> write_extensions(const ClientHello& client, const Choice& choice) {
        TlsWriter out;
        if (!choice.alpn.empty()) {
            out.number(2, uint16_t(HelloExtension::Alpn));
            out.block(2, [&] { out.block(2, [&] { out.block(1, as_bytes(choice.alpn)); }); });
        }
        if (client.server_name()) out.number(4, 0);  // it is taken
        return out.take();
    }

    // Nobody will honour it; but servers send one.
    static std::vector<uint8_t> write_ticket(const RecordSuite& suite) {
        constexpr uint32_t kWeek = 604800;
        TlsWriter out;
        out.number(1, uint8_t(HandshakeType::NewSessionTicket));
        out.block(3, [&] {
            out.number(4, kWeek);
            fill_random(out.room(4));
            out.number(1, 0);
            out.block(2, [&] { fill_random(out.room(suite.hash == Hash::Sha384 ? 121 : 105)); });
            out.number(2, 0);
        });
        return out.take();
    }

    Task<Result<std::unique_ptr<Stream>>> serve(std::unique_ptr<Stream> client, Buffer early,
                                                ClientHello client_hello, Choice choice) const {
        const auto hello = write_hello(client_hello, choice);
        KeySchedule keys(*choice.suite, choice.share.secret, client_hello.message, hello);
        const Bytes certificate = pair_->certificate();
        const auto messages = write_server_flight(
            &keys, write_extensions(client_hello, choice),
            {{certificate.begin(), certificate.end()}, kEcdsaP256Sha256, pair_->key()});

        TlsWriter out;
        out.bytes(RecordHead::write(RecordType::Handshake, hello.size()));
        out.bytes(hello);
        out.bytes(kChangeCipherSpec);
        RecordProtection handshake = keys.handshake_keys(TlsSide::Server);
        for (const auto& message : messages)
            out.bytes(handshake.seal(RecordType::Handshake, message));
        RecordProtection sending = keys.application_keys(TlsSide::Server);
        const auto modes = client_hello.extensions.find(HelloExtension::PskModes);
        constexpr char kWithKeyExchange = 1;
        if (modes && as_text(ByteReader(*modes).block(1)).contains(kWithKeyExchange))
            out.bytes(sending.seal(RecordType::Handshake, write_ticket(*choice.suite)));
        CO_TRY(co_await client->write(out.take()));
        co_return CO_TRY(
            co_await timeout(kLimit, finish_handshake(std::move(client), std::move(early),
                                                      std::move(keys), std::move(sending))));
    }

    const JlsListener options_;
    const CoverSite site_;
    const std::shared_ptr<const CertifiedKey> pair_;
    const std::shared_ptr<ReplayFilter> memory_;
};

}  // namespace

Result<std::shared_ptr<const Disguise>> make_jls(const JlsListener& options,
                                                 std::shared_ptr<ReplayFilter> memory) {
    return std::make_shared<JlsDisguise>(options, TRY(make_self_signed(SelfSignedFor::Jls)),
                                         std::move(memory));
}

}  // namespace torvale
