/*
 * Encrypts texts under a 32-byte key with libsodium's secretbox and decrypts them again. `load`
 * reads the key from the home or makes and saves one, `of` copies it from given bytes; `seal` and
 * `open` then only read it. A sealed text is the mark followed by base64 of nonce, authentication
 * tag and ciphertext, in that order.
 */
#include "settings/sealing_key.h"

#include <sodium.h>

#include <algorithm>
#include <vector>

#include "base/base64.h"
#include "base/random.h"
#include "log/log.h"

namespace torvale {
namespace {

constexpr std::string_view kMark = "sealed:";
constexpr const char* kFile = "settings.key";

}  // namespace

Result<SealingKey> SealingKey::load(const Home& home) {
    SealingKey key;
    const auto stored = home.read(kFile, key.key_.size());
    if (stored && stored->size() == key.key_.size()) {
        std::ranges::copy(*stored, key.key_.begin());
        return key;
    }
    // Any read error but a missing file ends here: a new key saved over one that merely couldn't
    // be read would lose every text sealed with it.
    if (!stored && stored.error().kind != ErrorKind::NotFound) return fail(stored.error());
    fill_random(key.key_);
    TRY(home.save(kFile, key.key_));
    return key;
}

SealingKey SealingKey::of(std::span<const uint8_t, kSize> bytes) {
    SealingKey key;
    std::ranges::copy(bytes, key.key_.begin());
    return key;
}

std::string SealingKey::seal(std::string_view text) const {
    if (text.empty()) return "";
    std::vector<uint8_t> box(crypto_secretbox_NONCEBYTES + crypto_secretbox_MACBYTES + text.size());
    uint8_t* const content = box.data() + crypto_secretbox_NONCEBYTES;
    // Each call needs a nonce of its own under the same key, so a text sealed twice gives two
    // different results.
    fill_random({box.data(), content});
    crypto_secretbox_easy(content, reinterpret_cast<const uint8_t*>(text.data()), text.size(),
                          box.data(), key_.data());
    return std::string(kMark) + to_base64(box);
}

std::string SealingKey::open(std::string_view text) const {
    if (!text.starts_with(kMark)) return std::string(text);
    const auto box = from_base64(text.substr(kMark.size()));
    constexpr size_t kFrame = crypto_secretbox_NONCEBYTES + crypto_secretbox_MACBYTES;
    // With a shorter box the subtraction below would wrap around to a huge size.
    if (box && box->size() >= kFrame) {
        std::string opened(box->size() - kFrame, 0);
        if (crypto_secretbox_open_easy(reinterpret_cast<uint8_t*>(opened.data()),
                                       box->data() + crypto_secretbox_NONCEBYTES,
                                       box->size() - crypto_secretbox_NONCEBYTES, box->data(),
                                       key_.data()) == 0)
            return opened;
    }
    log_warning("A stored password was sealed with another key and is lost");
    return "";
}

}  // namespace torvale
