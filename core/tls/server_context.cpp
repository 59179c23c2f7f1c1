#include "tls/server_context.h"

#include <openssl/ssl.h>

#include <utility>

#include "tls/library.h"

namespace torvale {
namespace {

// It goes with the context, which may outlive whoever made it.
void set_offer(SSL_CTX* context, AlpnOffer offer) {
    static const int place = SSL_CTX_get_ex_new_index(
        0, nullptr, nullptr, nullptr, [](void*, void* own, CRYPTO_EX_DATA*, int, long, void*) {
            delete static_cast<AlpnOffer*>(own);
        });
    auto* own = new AlpnOffer(std::move(offer));
    SSL_CTX_set_ex_data(context, place, own);
    SSL_CTX_set_alpn_select_cb(
        context,
        [](SSL*, const uint8_t** chosen, uint8_t* size, const uint8_t* known, unsigned known_size,
           void* own) {
            const auto& [names, must_agree] = *static_cast<const AlpnOffer*>(own);
            if (SSL_select_next_proto(const_cast<uint8_t**>(chosen), size, names.data(),
                                      unsigned(names.size()), known,
                                      known_size) == OPENSSL_NPN_NEGOTIATED)
                return SSL_TLSEXT_ERR_OK;
            return must_agree ? SSL_TLSEXT_ERR_ALERT_FATAL : SSL_TLSEXT_ERR_NOACK;
        },
        own);
}

}  // namespace

bssl::UniquePtr<SSL_CTX> make_server_context(AlpnOffer offer) {
    bssl::UniquePtr<SSL_CTX> made(SSL_CTX_new(TLS_method()));
    SSL_CTX_set_min_proto_version(made.get(), TLS1_2_VERSION);
    SSL_CTX_set_max_proto_version(made.get(), TLS1_3_VERSION);
    SSL_CTX_set_strict_cipher_list(made.get(), kUsualSuites);
    SSL_CTX_set_session_cache_mode(made.get(), SSL_SESS_CACHE_OFF);
    if (!offer.names.empty()) set_offer(made.get(), std::move(offer));
    return made;
}

}  // namespace torvale
