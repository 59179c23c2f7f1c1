/*
 * Turns a listener's TLS settings into an `SSL_CTX` and starts server sessions from it. `build`
 * gathers certificate, ECH keys and client authorities into a `Material`, whose `take` makes the
 * context. Pieces that came from files get a `follow` task that reads them again after a change
 * and calls `take` anew. The acceptor and these tasks share the `Material`, so new sessions use
 * the newest context, while running ones keep the one they began with. Destroying the acceptor
 * ends its tasks.
 */
#include "tls/acceptor.h"

#include <openssl/ssl.h>
#include <openssl/x509.h>

#include <functional>
#include <utility>

#include "async/race.h"
#include "async/runtime.h"
#include "log/log.h"
#include "platform/file_watch.h"
#include "platform/home.h"
#include "tls/certified_key.h"
#include "tls/client_context.h"
#include "tls/ech_keys.h"
#include "tls/library.h"
#include "tls/self_signed.h"
#include "tls/server_context.h"

namespace torvale {
namespace {

constexpr uint64_t kLongestFile = 64 * 1024 * 1024;

// Tells text given in the setting itself from a path. An empty setting counts as a path here, so
// callers look for it first.
bool is_pem(std::string_view setting) {
    return setting.contains('\n') || setting.contains("-----BEGIN");
}

// `key` is the setting's name, for the error. Without a home directory only settings that hold
// their PEM themselves can work.
Result<HomePath> resolve(const char* key, const std::string& setting, const Home* home) {
    if (!home) return fail(ErrorKind::NotFound, std::string(key) + ": there is no home directory");
    auto path = home->resolve_for_profile(setting);
    if (!path) return fail(path.error().while_doing(key));
    return path;
}

Result<std::string> read(const char* key, const HomePath& path, const Home& home) {
    auto text = home.read(path, kLongestFile);
    if (!text) return fail(text.error().while_doing(key));
    return text;
}

Result<std::shared_ptr<const CertifiedKey>> read_pair(const std::string& certificate_text,
                                                      const std::string& key_text) {
    auto chain = read_certificates(certificate_text);
    if (!chain) return fail(chain.error().while_doing("certificate"));
    // Text without any certificate may be read without an error, so an empty chain is caught here.
    if (chain->empty())
        return fail(ErrorKind::InvalidData, "certificate: no certificate in the PEM");
    auto key = read_private_key(key_text);
    if (!key) return fail(key.error().while_doing("private-key"));
    auto pair = CertifiedKey::make(*std::move(chain), *std::move(key));
    if (!pair) return fail(pair.error().while_doing("private-key"));
    return pair;
}

Result<std::shared_ptr<SSL_ECH_KEYS>> read_ech(const std::string& text) {
    auto keys = read_ech_keys(text);
    if (!keys) return fail(keys.error().while_doing("ech-key"));
    // Shared, because the same keys go into each further context when only the certificate
    // changes.
    return std::shared_ptr<SSL_ECH_KEYS>(*std::move(keys));
}

using Authorities = std::vector<bssl::UniquePtr<X509>>;

Result<Authorities> read_authorities(const std::string& setting, const Home* home) {
    constexpr const char* kKey = "client-auth-cert";
    // An empty setting is taken as text, not as a path, and then fails for having no certificate.
    const std::string text = is_pem(setting) || setting.empty()
                                 ? setting
                                 : TRY(read(kKey, TRY(resolve(kKey, setting, home)), *home));
    const auto certificates = read_certificates(text);
    if (!certificates) return fail(certificates.error().while_doing(kKey));
    Authorities authorities;
    for (const auto& certificate : *certificates) {
        // The store that checks the clients wants parsed certificates, not the raw buffers.
        authorities.emplace_back(X509_parse_from_buffer(certificate.get()));
        if (!authorities.back())
            return fail(take_library_error(ErrorKind::InvalidData).while_doing(kKey));
    }
    if (authorities.empty())
        return fail(ErrorKind::InvalidInput, "client-auth-cert: no certificate in the PEM");
    return authorities;
}

void ask_for_certificates(SSL_CTX* context, ClientAuth mode, const Authorities& authorities) {
    if (mode == ClientAuth::None) return;
    take_all_signatures(context);
    // Without this flag, a client that shows no certificate gets through; `Request` and
    // `VerifyIfGiven` leave it at that.
    const bool is_required = mode == ClientAuth::RequireAny || mode == ClientAuth::RequireAndVerify;
    const int flags = SSL_VERIFY_PEER | (is_required ? SSL_VERIFY_FAIL_IF_NO_PEER_CERT : 0);
    if (mode == ClientAuth::Request || mode == ClientAuth::RequireAny) {
        // Any certificate will do in these two modes, whoever issued it. The handshake still
        // proves that the client holds its key.
        SSL_CTX_set_custom_verify(context, flags, [](SSL*, uint8_t*) { return ssl_verify_ok; });
        return;
    }
    SSL_CTX_set_verify(context, flags, nullptr);
    // A partial chain may end at any certificate of the store, so an intermediate one can be
    // listed without its root.
    X509_VERIFY_PARAM_set_flags(SSL_CTX_get0_param(context),
                                X509_V_FLAG_PARTIAL_CHAIN | X509_V_FLAG_TRUSTED_FIRST);
    // The store takes a reference of its own, which leaves the list whole for the next context.
    for (const auto& authority : authorities)
        X509_STORE_add_cert(SSL_CTX_get_cert_store(context), authority.get());
}

}  // namespace

// What a listener's sessions begin with. The context never changes; new pieces make a new one.
struct TlsAcceptor::Material {
    // In a fresh set, null means that this piece wasn't read anew.
    struct Pieces {
        std::shared_ptr<const CertifiedKey> pair;
        std::shared_ptr<SSL_ECH_KEYS> ech_keys;
    };
    using Read = std::function<Result<Pieces>()>;

    TlsUse use;
    std::vector<uint8_t> alpn;
    ClientAuth client_auth;
    // Read once by `build`; unlike the pieces, these don't follow their file.
    Authorities authorities;

    Pieces pieces;
    // Null until the first `take` succeeds, which `build` waits for before it makes an acceptor.
    bssl::UniquePtr<SSL_CTX> context;

    // Those that are null stay as they are, and everything does after an error.
    Result<> take(Pieces fresh);

    static Task<> follow(std::shared_ptr<Material> material, FileWatch files, const char* what,
                         std::string listener, Read read);
};

Result<> TlsAcceptor::Material::take(Pieces fresh) {
    // After a reload of the certificate alone, `fresh` has no ECH keys and gets the present ones,
    // and the other way round. The first call must bring a pair, since there is none to fall back
    // on.
    if (!fresh.pair) fresh.pair = pieces.pair;
    if (!fresh.ech_keys) fresh.ech_keys = pieces.ech_keys;
    bssl::UniquePtr<SSL_CTX> made = make_server_context({alpn, use.is_quic});
    SSL_CTX* ssl = made.get();
    // QUIC knows no older TLS.
    if (use.is_quic) SSL_CTX_set_min_proto_version(ssl, TLS1_3_VERSION);
    if (use.early_data) {
        static constexpr uint8_t kName[] = {'l'};  // sessions with client certificates need one
        SSL_CTX_set_session_id_context(ssl, kName, sizeof kName);
        SSL_CTX_set_early_data_enabled(ssl, 1);
    } else {
        // Early data needs a resumed session, so tickets are only given out where it is on.
        SSL_CTX_set_options(ssl, SSL_OP_NO_TICKET);
    }
    ask_for_certificates(ssl, client_auth, authorities);
    TRY(fresh.pair->show_in(ssl));
    if (fresh.ech_keys && !SSL_CTX_set1_ech_keys(ssl, fresh.ech_keys.get()))
        return fail(take_library_error(ErrorKind::InvalidInput).while_doing("boringssl ech-key"));
    // Nothing of the `Material` changes before this point, so each error above leaves the old
    // context in use. Sessions that are running hold their own reference to it.
    pieces = std::move(fresh);
    context = std::move(made);
    return {};
}

// Holds the `Material` by value, since the task may still be suspended when the acceptor goes.
Task<> TlsAcceptor::Material::follow(std::shared_ptr<Material> material, FileWatch files,
                                     const char* what, std::string listener, Read read) {
    for (;;) {
        co_await files.next();
        // `read` works on a blocking thread and touches only what it captured; the `Material` is
        // changed back in this task.
        auto fresh = co_await run_blocking(read);
        // If a new certificate is written before its key and the two are refused, the old pair
        // goes on serving. The next change reads both files again.
        const Result<> outcome =
            fresh ? material->take(*std::move(fresh)) : fail(std::move(fresh).error());
        if (outcome)
            log_info("listener {} reloaded listener={}", what, listener);
        else
            log_warning("listener {} kept, the new ones failed: {} listener={}", what,
                        outcome.error().text(), listener);
    }
}

TlsAcceptor::TlsAcceptor(std::shared_ptr<Material> material, Token watch)
    : material_(std::move(material)), watch_(std::move(watch)) {}

TlsAcceptor::~TlsAcceptor() {
    // The tasks keep the `Material` alive themselves and loop without end, so only this stops
    // them.
    watch_.cancel();
}

TlsStream::Session TlsAcceptor::start_session() const {
    // Takes the context of this moment; a later reload doesn't touch the session.
    TlsStream::Session session(SSL_new(material_->context.get()), SSL_free);
    SSL_set_accept_state(session.get());
    return session;
}

Task<Result<std::unique_ptr<TlsStream>>> TlsAcceptor::accept(std::unique_ptr<Stream> stream,
                                                             Clock::duration limit) const {
    // Captures nothing on purpose: the task outlives this function, and with it the lambda. The
    // stream is a parameter, so the task's own frame holds it.
    const auto shake_hands =
        [](std::unique_ptr<TlsStream> stream) -> Task<Result<std::unique_ptr<TlsStream>>> {
        CO_TRY(co_await stream->shake_hands());
        co_return stream;
    };
    return timeout(limit,
                   shake_hands(std::make_unique<TlsStream>(std::move(stream), start_session())));
}

Result<std::shared_ptr<const CertifiedKey>> TlsAcceptors::own_certificate(
    const std::string& listener) {
    // Held while the certificate is made, so two builds for one listener can't make two.
    std::lock_guard lock(mutex_);
    // Drops the names whose certificate nobody uses any more. It must come before `known`, which
    // refers into the map.
    std::erase_if(own_, [](const auto& entry) { return entry.second.expired(); });
    auto& known = own_[listener];
    if (auto pair = known.lock()) return pair;
    auto pair = TRY(make_self_signed(SelfSignedFor::Quic));
    // Doesn't keep the certificate alive. A listener built again while its old acceptor lives gets
    // the same one; after that, a new one is made.
    known = pair;
    return pair;
}

Result<std::shared_ptr<const TlsAcceptor>> TlsAcceptors::build(const std::string& listener,
                                                               const ListenerTls& options,
                                                               TlsUse use) {
    using Material = TlsAcceptor::Material;
    struct Follower {
        const char* what;
        FileWatch files;
        Material::Read read;
    };
    std::vector<Follower> followers;
    const auto load = [&](const char* what, std::vector<HomePath> files,
                          Material::Read read) -> Result<Material::Pieces> {
        // Watches before reading, so a change between the two isn't missed.
        FileWatch watch(home_, std::move(files));
        auto pieces = TRY(read());
        // Only noted here. The tasks start at the end, so a build that fails leaves none behind.
        followers.emplace_back(what, std::move(watch), std::move(read));
        return pieces;
    };

    const auto material = std::make_shared<Material>();
    if (use.is_quic && use.alpn.empty()) use.alpn = {"h3"};
    // Must be done before `use` is moved away below.
    material->alpn = TRY(encode_alpn(use.alpn));
    material->use = std::move(use);
    material->client_auth = options.client_auth;
    // Relies on the order of `ClientAuth`: the modes that check the client's chain must come last.
    if (options.client_auth >= ClientAuth::VerifyIfGiven)
        material->authorities = TRY(read_authorities(options.client_auth_certificate, home_.get()));

    Material::Pieces pieces;
    if (options.certificate.empty() && options.private_key.empty()) {
        // With neither setting given, the listener makes its own certificate.
        pieces.pair = TRY(own_certificate(listener));
    } else if (is_pem(options.certificate) && is_pem(options.private_key)) {
        pieces.pair = TRY(read_pair(options.certificate, options.private_key));
    } else {
        const HomePath certificate = TRY(resolve("certificate", options.certificate, home_.get()));
        const HomePath key = TRY(resolve("private-key", options.private_key, home_.get()));
        // One watch for both files, and each change reads both, because they are only of use as a
        // pair. The lambda holds its own `home`, as it runs long after `build`.
        pieces = TRY(load("certificate", {certificate, key},
                          [home = home_, certificate, key]() -> Result<Material::Pieces> {
                              return Material::Pieces{
                                  TRY(read_pair(TRY(read("certificate", certificate, *home)),
                                                TRY(read("private-key", key, *home)))),
                                  nullptr};
                          }));
    }
    if (is_pem(options.ech_key)) {
        pieces.ech_keys = TRY(read_ech(options.ech_key));
    } else if (!options.ech_key.empty()) {
        const HomePath file = TRY(resolve("ech-key", options.ech_key, home_.get()));
        pieces.ech_keys =
            TRY(load("ECH keys", {file}, [home = home_, file]() -> Result<Material::Pieces> {
                return Material::Pieces{nullptr, TRY(read_ech(TRY(read("ech-key", file, *home))))};
            })).ech_keys;
    }
    TRY(material->take(std::move(pieces)));

    // A child token, so that the acceptor can stop its own tasks without those of other listeners.
    const Token watch = scope_.token().child();
    for (auto& [what, files, read] : followers)
        scope_.with_token(watch).spawn_until_cancelled(
            Material::follow(material, std::move(files), what, listener, std::move(read)));
    return std::shared_ptr<const TlsAcceptor>(new TlsAcceptor(material, watch));
}

}  // namespace torvale
