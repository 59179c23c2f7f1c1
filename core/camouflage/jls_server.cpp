#include <algorithm>
#include <utility>
#include <vector>

#include "async/race.h"
#include "base/byte_reader.h"
#include "camouflage/cover_site.h"
#include "camouflage/disguises.h"
#include "camouflage/first_flight.h"
#include "camouflage/jls_choice.h"
#include "crypto/replay_filter.h"
#include "tls/certified_key.h"
#include "tls/self_signed.h"
#include "tls13/server_handshake.h"
#include "tls13/writer.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr auto kLimit = 15s;  // for the client's end of the handshake

class JlsDisguise final : public Disguise {
  public:
    JlsDisguise(const JlsListener& options, std::shared_ptr<const CertifiedKey> pair,
                std::shared_ptr<ReplayFilter> memory, std::shared_ptr<KeyTrials> trials)
        : options_(std::make_shared<const JlsListener>(options)),
          site_{options.cover, options.cover_proxy},
          pair_(std::move(pair)),
          memory_(std::move(memory)),
          trials_(std::move(trials)) {}

    std::string_view name() const override { return "jls"; }

    Task<Result<Member>> accept(std::unique_ptr<Stream> client, PeerAddresses addresses,
                                std::shared_ptr<const ServerContext> context) const override {
        auto site = site_.open(addresses, *context);
        auto flight = CO_TRY(co_await hear_client(client.get(), &site));
        const auto hello = flight ? ClientHello::read(flight->hello) : std::nullopt;
        auto user = hello && JlsChoice::is_possible(*options_, *hello)
                        ? co_await find_user(flight->hello, addresses.remote.ip)
                        : std::nullopt;
        auto choice =
            user ? JlsChoice::make(*options_, *hello, JlsChoice::Carrier::Tcp, std::move(*user))
                 : std::nullopt;
        const bool is_new = choice && memory_->insert(hello->random);
        if (is_new) trials_->remember(addresses.remote.ip);
        if (is_new && *choice) {
            site.reset();
            co_return Member{CO_TRY(co_await serve(std::move(client), std::move(flight->early),
                                                   *hello, std::move(**choice)))};
        }
        const FallbackLimit limit{
            .per_second =
                options_->rate_limit ? std::max<uint64_t>(options_->rate_limit / 8, 1) : 0};
        co_await leave_to_site(std::move(client), std::move(site), limit, limit,
                               context->scope.token());
        co_return Member();
    }

  private:
    Task<std::optional<Credential>> find_user(std::vector<uint8_t> hello, IpAddress from) const {
        const size_t size = hello.size();
        co_return co_await trials_->find(from, options_->users.size(), size,
                                         [options = options_, hello = std::move(hello)] {
                                             return JlsChoice::find_user(*options, hello);
                                         });
    }

    Task<Result<std::unique_ptr<Stream>>> serve(std::unique_ptr<Stream> client, Buffer early,
                                                ClientHello client_hello, JlsChoice choice) const {
        const auto hello = choice.write_hello(client_hello);
        KeySchedule keys(*choice.suite, choice.share.secret, client_hello.message, hello);
        const Bytes certificate = pair_->certificate();
        const auto messages = write_server_flight(
            &keys, choice.write_extensions(client_hello),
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
            out.bytes(sending.seal(RecordType::Handshake, write_jls_ticket(*choice.suite)));
        CO_TRY(co_await client->write(out.take()));
        co_return CO_TRY(
            co_await timeout(kLimit, finish_handshake(std::move(client), std::move(early),
                                                      std::move(keys), std::move(sending))));
    }

    const std::shared_ptr<const JlsListener> options_;
    const CoverSite site_;
    const std::shared_ptr<const CertifiedKey> pair_;
    const std::shared_ptr<ReplayFilter> memory_;
    const std::shared_ptr<KeyTrials> trials_;
};

}  // namespace

Result<std::shared_ptr<const Disguise>> make_jls(const JlsListener& options,
                                                 std::shared_ptr<ReplayFilter> memory,
                                                 std::shared_ptr<KeyTrials> trials) {
    return std::make_shared<JlsDisguise>(options, TRY(make_self_signed(SelfSignedFor::Jls)),
                                         std::move(memory), std::move(trials));
}

}  // namespace torvale
