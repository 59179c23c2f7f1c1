#include "camouflage/client.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <utility>
#include <vector>

#include "async/race.h"
#include "base/clock_offset.h"
#include "base/random.h"
#include "camouflage/cover_visit.h"
#include "camouflage/jls.h"
#include "camouflage/own_client.h"
#include "camouflage/reality.h"
#include "camouflage/shadow_tls_client.h"
#include "log/log.h"
#include "tls/hello_profile.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr auto kJlsLimit = 5s;

std::unexpected<Error> refuse(std::string why) {
    return fail(ErrorKind::InvalidInput, std::move(why));
}

uint32_t seconds_now() {
    const auto now = std::chrono::floor<std::chrono::seconds>(true_time().time_since_epoch());
    return uint32_t(std::max<int64_t>(now.count(), 0));
}

class Connector final : public TlsConnector {
  public:
    Connector(const TlsClientOptions& options, const HelloLayout& layout, CertificatePolicy policy,
              TaskScope scope)
        : options_(options),
          layout_(layout),
          policy_(std::move(policy)),
          scope_(std::move(scope)) {}

    Task<Result<TlsConnection>> connect(std::unique_ptr<Stream> stream, std::string host,
                                        DialContext) override {
        ServerName name = CO_TRY(ServerName::choose(options_.server_name, host));
        if (options_.reality) co_return co_await connect_to(std::move(stream), std::move(name));
        auto connected =
            co_await timeout(kJlsLimit, connect_to(std::move(stream), std::move(name)));
        if (!connected && connected.error().kind == ErrorKind::TimedOut)
            co_return fail(ErrorKind::TimedOut, "JLS: handshake timed out");
        if (!connected && connected.error().kind == ErrorKind::InvalidData)
            co_return fail(connected.error().while_doing("JLS"));
        co_return connected;
    }

  private:
    Task<Result<TlsConnection>> connect_to(std::unique_ptr<Stream> stream, ServerName name) {
        OwnHello hello = CO_TRY(write_hello(options_, layout_, name,
                                            !options_.reality || options_.reality->post_quantum));
        std::optional<RealityKey> key;
        std::array<uint8_t, 32> session_id;
        if (options_.reality) {
            key = RealityKey::derive(hello.keys.x25519, options_.reality->public_key,
                                     ClientHello::read(hello.message)->random);
            if (!key) co_return refuse("auth key initialization failed");
            session_id = key->seal({seconds_now(), options_.reality->short_id}, hello.message);
        } else {
            fill_random(session_id);
        }
        set_session_id(&hello, session_id);
        if (options_.jls) prove_jls(credential(), hello.message);

        bool is_ours = false;
        auto session = CO_TRY(co_await shake_hands(
            stream.get(), std::move(hello), [&](const ServerFlight& flight) -> Result<> {
                if (key) {
                    const auto public_key = key->check(flight.certificates[0]);
                    is_ours = public_key.has_value();
                    if (is_ours) return flight.proof.check_ed25519(*public_key);
                } else {
                    TRY(check_jls_protocol(options_.alpn, flight.alpn));
                    is_ours = is_proven_jls(credential(), flight.hello);
                    if (is_ours) return flight.proof.check(flight.certificates[0]);
                }
                return judge_site(policy_, flight, name);
            }));
        auto secured = std::make_unique<RecordStream>(
            TlsSide::Client, std::move(stream), std::move(session.keys), std::move(session.early));
        if (is_ours) co_return TlsConnection{std::move(secured), std::move(session.alpn)};
        if (&layout_ != &kPlainHello)
            scope_.spawn_until_cancelled(visit_cover(std::move(secured), name.text, session.alpn,
                                                     std::string(layout_.browser), scope_));
        co_return fail(ErrorKind::InvalidData, options_.reality ? "REALITY authentication failed"
                                                                : "jls authentication failed");
    }

    Credential credential() const { return {options_.jls->user, options_.jls->password}; }

    const TlsClientOptions options_;
    const HelloLayout& layout_;
    const CertificatePolicy policy_;  // for the other site
    const TaskScope scope_;
};

class Connectors final : public TlsConnectors {
  public:
    Connectors(std::shared_ptr<TlsConnectors> plain, std::shared_ptr<const TrustStore> trust,
               TaskScope scope)
        : plain_(std::move(plain)), trust_(std::move(trust)), scope_(std::move(scope)) {}

    Result<std::shared_ptr<TlsConnector>> get(const TlsClientOptions& options) override {
        if (options.shadow_tls) return get_shadow_tls(options);
        if (!options.reality && !options.jls) return plain_->get(options);
        if (!options.client_certificate.empty() || !options.client_key.empty())
            return refuse("REALITY does not support client certificates");
        if (options.jls && options.hello && !options.hello->layout)
            return refuse("jls: fingerprint does not support TLS 1.3");
        const HelloLayout& layout =
            options.jls && !options.hello ? kPlainHello : browser_hello(options);
        TlsClientOptions own = options;
        if (options.reality) own.alpn = {"h2", "http/1.1"};
        return std::make_shared<Connector>(own, layout, TRY(CertificatePolicy::build({}, trust_)),
                                           scope_);
    }

  private:
    static const HelloLayout& browser_hello(const TlsClientOptions& options) {
        if (!options.hello) return kChromeHello;
        if (options.hello->layout) return *options.hello->layout;
        log_warning("client-fingerprint {} has no TLS 1.3 hello{}; using chrome",
                    options.hello->name, options.reality ? " for REALITY" : "");
        return kChromeHello;
    }

    Result<std::shared_ptr<TlsConnector>> get_shadow_tls(TlsClientOptions options) {
        if (options.alpn.empty()) options.alpn = {"h2", "http/1.1"};
        if (options.shadow_tls->version > 1)
            return make_shadow_tls_connector(options, browser_hello(options),
                                             TRY(CertificatePolicy::build(options, trust_)));
        options.shadow_tls.reset();
        options.at_most_tls12 = true;
        return make_shadow_tls_connector(TRY(plain_->get(options)));
    }

    const std::shared_ptr<TlsConnectors> plain_;
    const std::shared_ptr<const TrustStore> trust_;
    const TaskScope scope_;
};

}  // namespace

std::shared_ptr<TlsConnectors> with_camouflage(std::shared_ptr<TlsConnectors> plain,
                                               std::shared_ptr<const TrustStore> trust,
                                               TaskScope scope) {
    return std::make_shared<Connectors>(std::move(plain), std::move(trust), std::move(scope));
}

}  // namespace torvale
