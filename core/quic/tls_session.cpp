#include "quic/tls_session.h"

#include <openssl/ssl.h>

#include <utility>

#include "tls/library.h"

namespace torvale::quic {
namespace {

// The TLS library's levels and the QUIC library's.
ssl_encryption_level_t level_of(ngtcp2_crypto_level level) {
    switch (level) {
        case NGTCP2_CRYPTO_LEVEL_INITIAL:
            return ssl_encryption_initial;
        case NGTCP2_CRYPTO_LEVEL_HANDSHAKE:
            return ssl_encryption_handshake;
        case NGTCP2_CRYPTO_LEVEL_EARLY:
            return ssl_encryption_early_data;
        default:
            return ssl_encryption_application;
    }
}
ngtcp2_crypto_level level_of(ssl_encryption_level_t level) {
    switch (level) {
        case ssl_encryption_initial:
            return NGTCP2_CRYPTO_LEVEL_INITIAL;
        case ssl_encryption_handshake:
            return NGTCP2_CRYPTO_LEVEL_HANDSHAKE;
        case ssl_encryption_early_data:
            return NGTCP2_CRYPTO_LEVEL_EARLY;
        default:
            return NGTCP2_CRYPTO_LEVEL_APPLICATION;
    }
}

bool install(ngtcp2_conn* connection, ngtcp2_crypto_level level, Bytes secret, bool for_reading) {
    const auto derive = for_reading ? ngtcp2_crypto_derive_and_install_rx_key
                                    : ngtcp2_crypto_derive_and_install_tx_key;
    return derive(connection, nullptr, nullptr, nullptr, level, secret.data(), secret.size()) == 0;
}

// By the TLS library.
class LibrarySession final : public TlsSession {
  public:
    LibrarySession(SSL* session, std::shared_ptr<void> owner)
        : session_(session), owner_(std::move(owner)) {}

    void join(ngtcp2_conn* connection) override {
        SSL_set_ex_data(session_, connection_index(), connection);
        SSL_set_min_proto_version(session_, TLS1_3_VERSION);
        SSL_set_max_proto_version(session_, TLS1_3_VERSION);
        SSL_set_quic_method(session_, &kMethod);
        SSL_set_quic_use_legacy_codepoint(session_, 0);
        // What a client says early counts on what it was allowed before. That changes only with the
        // whole acceptor, whose tickets are worth nothing to the next one.
        constexpr uint8_t kAllowed[] = {'l'};
        SSL_set_quic_early_data_context(session_, kAllowed, sizeof kAllowed);
        connection_ = connection;
    }

    bool take(ngtcp2_crypto_level level, Bytes messages) override {
        if (!messages.empty() &&
            !SSL_provide_quic_data(session_, level_of(level), messages.data(), messages.size()))
            return false;
        if (!ngtcp2_conn_get_handshake_completed(connection_)) {
            const int outcome = SSL_do_handshake(session_);
            if (outcome <= 0) return SSL_get_error(session_, outcome) == SSL_ERROR_WANT_READ;
            if (SSL_in_early_data(session_)) return true;  // the client still has to finish
            ngtcp2_conn_handshake_completed(connection_);
        }
        return SSL_process_quic_post_handshake(session_);
    }
    Error failure() override { return take_library_error(ErrorKind::Other); }

    bool set_parameters(Bytes own) override {
        return SSL_set_quic_transport_params(session_, own.data(), own.size());
    }
    Bytes peer_parameters() const override {
        const uint8_t* parameters = nullptr;
        size_t size = 0;
        SSL_get_peer_quic_transport_params(session_, &parameters, &size);
        return {parameters, size};
    }

    uint16_t suite() const override {
        const SSL_CIPHER* cipher = SSL_get_current_cipher(session_);
        if (!cipher) cipher = SSL_get_pending_cipher(session_);
        return cipher ? SSL_CIPHER_get_protocol_id(cipher) : 0;
    }
    std::string alpn() const override {
        const uint8_t* name = nullptr;
        unsigned size = 0;
        SSL_get0_alpn_selected(session_, &name, &size);
        return std::string(as_text({name, size}));
    }
    Result<std::vector<uint8_t>> export_key(std::string_view label, Bytes context,
                                            size_t size) const override {
        std::vector<uint8_t> key(size);
        if (!SSL_export_keying_material(session_, key.data(), size, label.data(), label.size(),
                                        context.data(), context.size(), 1))
            return fail(take_library_error(ErrorKind::Other));
        return key;
    }

  private:
    // Where a session finds its connection.
    static int connection_index() {
        static const int index = SSL_get_ex_new_index(0, nullptr, nullptr, nullptr, nullptr);
        return index;
    }
    static ngtcp2_conn* connection_of(const SSL* session) {
        return static_cast<ngtcp2_conn*>(SSL_get_ex_data(session, connection_index()));
    }

    static constexpr SSL_QUIC_METHOD kMethod = {
        .set_read_secret = [](SSL* session, ssl_encryption_level_t level, const SSL_CIPHER*,
                              const uint8_t* secret, size_t size) -> int {
            return install(connection_of(session), level_of(level), {secret, size}, true);
        },
        .set_write_secret = [](SSL* session, ssl_encryption_level_t level, const SSL_CIPHER*,
                               const uint8_t* secret, size_t size) -> int {
            return install(connection_of(session), level_of(level), {secret, size}, false);
        },
        .add_handshake_data = [](SSL* session, ssl_encryption_level_t level, const uint8_t* data,
                                 size_t size) -> int {
            return ngtcp2_conn_submit_crypto_data(connection_of(session), level_of(level), data,
                                                  size) == 0;
        },
        .flush_flight = [](SSL*) -> int { return 1; },
        .send_alert = [](SSL* session, ssl_encryption_level_t, uint8_t alert) -> int {
            ngtcp2_conn_set_tls_alert(connection_of(session), alert);
            return 1;
        },
    };

    SSL* const session_;
    const std::shared_ptr<void> owner_;
    ngtcp2_conn* connection_ = nullptr;
};

// By a handshake of our own.
class OwnSession final : public TlsSession, private Handshake::Carrier {
  public:
    explicit OwnSession(std::unique_ptr<Handshake> handshake) : handshake_(std::move(handshake)) {}

    void join(ngtcp2_conn* connection) override { connection_ = connection; }

    bool take(ngtcp2_crypto_level level, Bytes messages) override {
        if (!std::exchange(has_begun_, true)) handshake_->start(*this);
        if (messages.empty()) return !failure_;
        const auto is_done = handshake_->take(level_of(level), messages, *this);
        if (!is_done) {
            failure_ = is_done.error();
            ngtcp2_conn_set_tls_alert(connection_, handshake_->alert());
        } else if (*is_done && !ngtcp2_conn_get_handshake_completed(connection_)) {
            ngtcp2_conn_handshake_completed(connection_);
        }
        return !failure_;
    }
    Error failure() override { return failure_.value_or(Error(ErrorKind::Other)); }

    bool set_parameters(Bytes own) override {
        handshake_->set_parameters(own);
        return true;
    }
    Bytes peer_parameters() const override { return handshake_->peer_parameters(); }

    uint16_t suite() const override { return handshake_->suite(); }
    std::string alpn() const override { return handshake_->alpn(); }
    std::string peer_name() const override { return handshake_->peer_name(); }
    Result<std::vector<uint8_t>> export_key(std::string_view, Bytes, size_t) const override {
        return fail(ErrorKind::Unsupported);  // nobody asks
    }

  private:
    using Level = Handshake::Level;

    static Level level_of(ngtcp2_crypto_level level) {
        if (level == NGTCP2_CRYPTO_LEVEL_INITIAL) return Level::Initial;
        return level == NGTCP2_CRYPTO_LEVEL_HANDSHAKE ? Level::Handshake : Level::Data;
    }
    static ngtcp2_crypto_level level_of(Level level) {
        if (level == Level::Initial) return NGTCP2_CRYPTO_LEVEL_INITIAL;
        return level == Level::Handshake ? NGTCP2_CRYPTO_LEVEL_HANDSHAKE
                                         : NGTCP2_CRYPTO_LEVEL_APPLICATION;
    }

    void say(Level level, Bytes messages) override {
        check(ngtcp2_conn_submit_crypto_data(connection_, level_of(level), messages.data(),
                                             messages.size()) == 0);
    }
    void read_with(Level level, const Digest& secret) override {
        check(install(connection_, level_of(level), secret, true));
    }
    void write_with(Level level, const Digest& secret) override {
        check(install(connection_, level_of(level), secret, false));
    }
    void check(bool has_worked) {
        if (!has_worked && !failure_) failure_ = Error(ErrorKind::Other, "quic: no such keys");
    }

    const std::unique_ptr<Handshake> handshake_;
    ngtcp2_conn* connection_ = nullptr;
    bool has_begun_ = false;
    std::optional<Error> failure_;
};

}  // namespace

std::unique_ptr<TlsSession> make_tls_session(ssl_st* session, std::shared_ptr<void> owner) {
    return std::make_unique<LibrarySession>(session, std::move(owner));
}

std::unique_ptr<TlsSession> make_tls_session(std::unique_ptr<Handshake> handshake) {
    return std::make_unique<OwnSession>(std::move(handshake));
}

}  // namespace torvale::quic
