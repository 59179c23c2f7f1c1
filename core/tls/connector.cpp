#include "tls/connector.h"

#include <openssl/bio.h>
#include <openssl/err.h>
#include <openssl/pool.h>
#include <openssl/ssl.h>

#include <optional>
#include <vector>

#include "dial/host_resolver.h"
#include "tls/certificate_policy.h"
#include "tls/client_certificate.h"
#include "tls/client_context.h"
#include "tls/library.h"
#include "tls/stapled_answer.h"
#include "tls/tls_stream.h"
#include "tls13/client_hello.h"
#include "tls13/record_protection.h"

namespace torvale {
namespace {

using EchKeys = std::vector<uint8_t>;  // as servers publish them

// Where the library finds the way from a session to whoever judges its server's certificate.
struct Verifier {
    const CertificatePolicy& policy;
    const bool refuses_revoked;
    ServerName name;
    std::optional<Error> objection;

    static ssl_verify_result_t run(SSL* session, uint8_t* alert) {
        auto* self = static_cast<Verifier*>(SSL_get_app_data(session));
        Result<> verdict = self->judge(session);
        if (verdict && self->refuses_revoked) verdict = refuse_revoked(session);
        if (verdict) return ssl_verify_ok;
        self->objection = verdict.error();
        *alert = SSL_AD_BAD_CERTIFICATE;
        return ssl_verify_invalid;
    }

  private:
    static Result<> refuse_revoked(const SSL* session) {
        const uint8_t* answer = nullptr;
        size_t size = 0;
        SSL_get0_ocsp_response(session, &answer, &size);
        if (!says_revoked({answer, size})) return {};
        return fail(ErrorKind::InvalidData, "certificate verify failed: certificate revoked");
    }

    Result<> judge(SSL* session) const {
        std::vector<Bytes> chain;
        const auto* certificates = SSL_get0_peer_certificates(session);
        for (size_t i = 0; i < sk_CRYPTO_BUFFER_num(certificates); ++i) {
            const CRYPTO_BUFFER* data = sk_CRYPTO_BUFFER_value(certificates, i);
            chain.emplace_back(CRYPTO_BUFFER_data(data), CRYPTO_BUFFER_len(data));
        }
        // A server without the ECH keys proves itself by the public name that stands with them.
        const char* text = nullptr;
        size_t size = 0;
        SSL_get0_ech_name_override(session, &text, &size);
        if (size == 0) return policy.judge(chain, name);
        const auto public_name = ServerName::parse({text, size});
        if (!public_name) return fail(ErrorKind::InvalidData, "invalid public name of ECH keys");
        return policy.judge_stand_in(chain, *public_name);
    }
};

class Connector final : public TlsConnector {
  public:
    static Result<std::shared_ptr<TlsConnector>> build(const TlsClientOptions& options,
                                                       std::shared_ptr<const TrustStore> trust,
                                                       const Home* home) {
        if (options.reality || options.jls || options.shadow_tls)
            return fail(ErrorKind::Unsupported, "these connectors know plain TLS alone");
        auto policy = TRY(CertificatePolicy::build(options, std::move(trust)));
        auto certificate = TRY(load_client_certificate(options, home));
        const bool is_browser = options.hello && options.alpn.empty();
        auto alpn = TRY(
            encode_alpn(is_browser ? std::vector<std::string>{"h2", "http/1.1"} : options.alpn));
        const std::shared_ptr<Connector> connector(
            new Connector(options, std::move(policy), std::move(certificate), std::move(alpn)));
        if (!connector->ech_keys_.empty()) TRY(connector->try_ech_keys(connector->ech_keys_));
        return connector;
    }

    Task<Result<TlsConnection>> connect(std::unique_ptr<Stream> stream, std::string host,
                                        DialContext context) override {
        auto handshake = CO_TRY(co_await prepare(std::move(host), std::move(context)));
        auto secured =
            std::make_unique<TlsStream>(std::move(stream), std::move(handshake->session_));
        const Result<> outcome = co_await secured->shake_hands();
        if (!outcome) co_return fail(handshake->explain(secured->session(), outcome.error()));
        SSL_set_app_data(secured->session(), nullptr);
        std::string alpn = secured->alpn();
        co_return TlsConnection{std::move(secured), std::move(alpn)};
    }

    Task<Result<std::unique_ptr<TlsClientHandshake>>> begin(std::string host,
                                                            DialContext context) override {
        co_return CO_TRY(co_await prepare(std::move(host), std::move(context)));
    }

  private:
    struct Handshake final : TlsClientHandshake {
        Handshake(Connector* connector, ServerName name, EchKeys published)
            : connector_(connector),
              published_(std::move(published)),
              verifier_{connector->policy_, connector->refuses_revoked_, std::move(name), {}} {}

        ssl_st* session() const override { return session_.get(); }
        Error explain(Error error) override { return explain(session(), std::move(error)); }
        Error explain(const SSL* session, Error error) {
            if (verifier_.objection) return *verifier_.objection;
            return connector_->learn(session, published_, std::move(error));
        }

        Connector* const connector_;
        const EchKeys published_;
        Verifier verifier_;
        TlsStream::Session session_{nullptr, SSL_free};
    };

    Task<Result<std::unique_ptr<Handshake>>> prepare(std::string host, DialContext context) {
        ServerName name = CO_TRY(ServerName::choose(server_name_, host));
        EchKeys published = CO_TRY(co_await find_ech_keys(name.text, std::move(context)));
        const EchKeys keys =
            learned_ && learned_->in_place_of == published ? learned_->keys : published;
        auto made = std::make_unique<Handshake>(this, std::move(name), std::move(published));
        made->session_ = CO_TRY(start_session(&made->verifier_, keys));
        co_return made;
    }

    Connector(const TlsClientOptions& options, CertificatePolicy policy,
              std::shared_ptr<const CertifiedKey> certificate, std::vector<uint8_t> alpn)
        : context_(client_context(options.hello)),
          imitates_browser_(options.hello != nullptr),
          at_most_tls12_(options.at_most_tls12),
          refuses_revoked_(options.refuses_revoked),
          server_name_(options.server_name),
          hides_server_name_(options.hides_server_name),
          ech_keys_(options.ech_config_list),
          ech_query_name_(options.ech_query_name),
          policy_(std::move(policy)),
          certificate_(std::move(certificate)),
          alpn_(std::move(alpn)) {}

    Task<Result<EchKeys>> find_ech_keys(std::string server, DialContext context) {
        if (!ech_keys_.empty() || !ech_query_name_) co_return ech_keys_;
        if (!context.services || !context.services->resolver)
            co_return fail(ErrorKind::Other, "no dial environment for the ECH lookup");
        auto keys = co_await context.services->resolver->lookup_ech_config(
            ech_query_name_->empty() ? std::move(server) : *ech_query_name_,
            {.purpose = context.purpose,
             .deadline = context.deadline,
             .chain = context.chain,
             .trace = context.trace});
        if (!keys) co_return fail(keys.error().while_doing("resolve ECH config error"));
        if (!keys->empty()) CO_TRY(try_ech_keys(*keys));
        co_return keys;
    }

    Result<TlsStream::Session> start_session(Verifier* verifier, const EchKeys& keys) const {
        TlsStream::Session session(SSL_new(context_), SSL_free);
        SSL* ssl = session.get();
        SSL_set_connect_state(ssl);
        if (at_most_tls12_) SSL_set_max_proto_version(ssl, TLS1_2_VERSION);
        if (refuses_revoked_) SSL_enable_ocsp_stapling(ssl);
        SSL_set_app_data(ssl, verifier);
        SSL_set_custom_verify(ssl, SSL_VERIFY_PEER, Verifier::run);
        if (!verifier->name.ip && !hides_server_name_) {
            std::string_view host = verifier->name.text;
            if (host.ends_with('.')) host.remove_suffix(1);  // hellos have it without
            if (!SSL_set_tlsext_host_name(ssl, std::string(host).c_str()))
                return fail(take_library_error(ErrorKind::InvalidInput));
        }
        if (!alpn_.empty()) SSL_set_alpn_protos(ssl, alpn_.data(), alpn_.size());
        if (certificate_) TRY(certificate_->show_in(ssl));
        if (keys.empty())
            SSL_set_enable_ech_grease(ssl, imitates_browser_);
        else if (!SSL_set1_ech_config_list(ssl, keys.data(), keys.size()))
            return fail(take_library_error(ErrorKind::InvalidInput).while_doing("ech config"));
        return session;
    }

    // Where the library knows nothing of a list it says all in clear, without a word. So none is
    // used before it has hidden a hello.
    Result<> try_ech_keys(Bytes keys) const {
        const TlsStream::Session trial(SSL_new(context_), SSL_free);
        if (!SSL_set1_ech_config_list(trial.get(), keys.data(), keys.size()))
            return fail(take_library_error(ErrorKind::InvalidInput).while_doing("ech config"));
        BIO* out = BIO_new(BIO_s_mem());
        SSL_set_bio(trial.get(), BIO_new(BIO_s_mem()), out);
        SSL_connect(trial.get());
        ERR_clear_error();
        const uint8_t* record = nullptr;
        size_t size = 0;
        if (BIO_mem_contents(out, &record, &size) && size > RecordHead::kSize) {
            const auto hello = ClientHello::read(Bytes(record, size).subspan(RecordHead::kSize));
            if (hello && hello->extensions.find(HelloExtension::EncryptedHello)) return {};
        }
        return fail(ErrorKind::Unsupported, "ech config: no usable configuration");
    }

    // Keeps the keys that a server names when it refuses those that it was sent.
    Error learn(const SSL* session, const EchKeys& published, Error error) {
        const uint8_t* keys = nullptr;
        size_t size = 0;
        const auto* reason = error.find<LibraryError>();
        if (reason && ERR_GET_REASON(reason->code) == SSL_R_ECH_REJECTED)
            SSL_get0_ech_retry_configs(session, &keys, &size);
        if (size == 0 || !try_ech_keys({keys, size})) return error;
        learned_ = {published, EchKeys(keys, keys + size)};
        return Error(ErrorKind::InvalidData, std::make_shared<TlsRetry>(std::move(error)));
    }

    SSL_CTX* const context_;
    const bool imitates_browser_;
    const bool at_most_tls12_;
    const bool refuses_revoked_;
    const std::string server_name_;
    const bool hides_server_name_;
    const EchKeys ech_keys_;
    const std::optional<std::string> ech_query_name_;
    const CertificatePolicy policy_;
    const std::shared_ptr<const CertifiedKey> certificate_;
    const std::vector<uint8_t> alpn_;

    struct Learned {
        EchKeys in_place_of;
        EchKeys keys;
    };
    std::optional<Learned> learned_;
};

class Connectors final : public TlsConnectors {
  public:
    Connectors(std::shared_ptr<const TrustStore> trust, std::shared_ptr<const Home> home)
        : trust_(std::move(trust)), home_(std::move(home)) {}

    Result<std::shared_ptr<TlsConnector>> get(const TlsClientOptions& options) override {
        return Connector::build(options, trust_, home_.get());
    }

  private:
    const std::shared_ptr<const TrustStore> trust_;
    const std::shared_ptr<const Home> home_;
};

}  // namespace

Task<Result<std::unique_ptr<TlsClientHandshake>>> TlsConnector::begin(std::string, DialContext) {
    co_return fail(ErrorKind::Unsupported, "this TLS works over streams alone");
}

std::shared_ptr<TlsConnectors> make_tls_connectors(std::shared_ptr<const TrustStore> trust,
                                                   std::shared_ptr<const Home> home) {
    return std::make_shared<Connectors>(std::move(trust), std::move(home));
}

Task<Result<TlsConnection>> open_tls(OpenStream open, std::shared_ptr<TlsConnector> connector,
                                     std::string host, DialContext context,
                                     std::string required_alpn) {
    for (bool is_second = false;; is_second = true) {
        auto below = CO_TRY(co_await open());
        auto secured = co_await connector->connect(std::move(below), host, context);
        if (!secured && !is_second && secured.error().find<TlsRetry>()) continue;
        if (secured && !required_alpn.empty() && secured->alpn != required_alpn)
            co_return fail(ErrorKind::InvalidData,
                           "server did not negotiate ALPN " + required_alpn);
        co_return secured;
    }
}

}  // namespace torvale
