#include "camouflage/jls.h"

#include <openssl/cipher.h>

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "base/byte_reader.h"
#include "base/random.h"
#include "crypto/hash.h"
#include "tls13/client_hello.h"

namespace torvale {
namespace {

using Random = std::array<uint8_t, 32>;
constexpr size_t kTagSize = 16;

// The hello without what is written into it last: the random, and a client's proofs that it knows
// keys from before.
std::vector<uint8_t> blank(Bytes hello) {
    std::vector<uint8_t> blanked(hello.begin(), hello.end());
    std::fill_n(blanked.begin() + ClientHello::kRandomAt, sizeof(Random), 0);
    const auto client = ClientHello::read(hello);
    const auto keys = client ? client->extensions.find(HelloExtension::PreSharedKey) : std::nullopt;
    if (!keys) return blanked;
    ByteReader reader(*keys);
    reader.block(2);
    ByteReader binders(reader.block(2));
    while (!binders.left().empty()) {
        const Bytes binder = binders.block(1);
        std::fill_n(blanked.begin() + (binder.data() - hello.data()), binder.size(), 0);
    }
    return blanked;
}

// AES-GCM with a nonce as long as a hash, which the usual interface doesn't take.
class Cipher {
  public:
    Cipher(const Credential& user, Bytes hello, bool seals) {
        const auto digest = [&](std::string_view text) {
            return Hasher(Hash::Sha256).add(as_bytes(text)).add(hello).finish();
        };
        const Digest key = digest(user.password), nonce = digest(user.user);
        must(
            EVP_CipherInit_ex(context_.get(), EVP_aes_256_gcm(), nullptr, nullptr, nullptr, seals));
        must(EVP_CIPHER_CTX_ctrl(context_.get(), EVP_CTRL_AEAD_SET_IVLEN, int(nonce.length),
                                 nullptr));
        must(EVP_CipherInit_ex(context_.get(), nullptr, nullptr, key.bytes.data(),
                               nonce.bytes.data(), seals));
    }

    void seal(Random* random) {
        int size = 0;
        must(EVP_CipherUpdate(context_.get(), random->data(), &size, random->data(), kTagSize));
        must(EVP_CipherFinal_ex(context_.get(), random->data() + size, &size));
        must(EVP_CIPHER_CTX_ctrl(context_.get(), EVP_CTRL_AEAD_GET_TAG, kTagSize,
                                 random->data() + kTagSize));
    }

    bool opens(Random random) {
        int size = 0;
        must(EVP_CipherUpdate(context_.get(), random.data(), &size, random.data(), kTagSize));
        must(EVP_CIPHER_CTX_ctrl(context_.get(), EVP_CTRL_AEAD_SET_TAG, kTagSize,
                                 random.data() + kTagSize));
        return EVP_CipherFinal_ex(context_.get(), random.data() + size, &size) == 1;
    }

  private:
    static void must(int succeeded) {
        if (succeeded != 1) std::abort();
    }

    bssl::ScopedEVP_CIPHER_CTX context_;
};

// The ends of a server's random that mean something else.
bool has_meaning(const Random& random) {
    constexpr std::array<uint8_t, 8> kAsksAgain = {0x07, 0x9e, 0x09, 0xe2, 0xc8, 0xa8, 0x33, 0x9c};
    const auto end = std::span(random).last(8);
    return (as_text(end).starts_with("DOWNGRD") && end[7] <= 1) ||
           std::ranges::equal(end, kAsksAgain);
}

}  // namespace

void prove_jls(const Credential& user, std::span<uint8_t> hello) {
    const auto blanked = blank(hello);
    Random random;
    do {
        fill_random(std::span(random).first(kTagSize));
        Cipher(user, blanked, true).seal(&random);
    } while (has_meaning(random));
    std::ranges::copy(random, hello.begin() + ClientHello::kRandomAt);
}

bool is_proven_jls(const Credential& user, Bytes hello) {
    Random random;
    if (hello.size() < ClientHello::kRandomAt + random.size()) return false;
    std::copy_n(hello.begin() + ClientHello::kRandomAt, random.size(), random.begin());
    return Cipher(user, blank(hello), false).opens(random);
}

Result<> check_jls_protocol(const std::vector<std::string>& offered, const std::string& chosen) {
    if (chosen.empty() || std::ranges::find(offered, chosen) != offered.end()) return {};
    return fail(ErrorKind::InvalidData, "jls: server selected an unoffered ALPN");
}

}  // namespace torvale
