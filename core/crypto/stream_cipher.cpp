/*
 * Encrypts and decrypts with stream ciphers that are chosen by name, and makes keys from
 * passwords. A method from the table decides which cipher the variant holds, and from then on that
 * cipher keeps its position, so a text may come in pieces of any length but must come in order.
 * None of this notices whether a text was changed.
 */
#include "crypto/stream_cipher.h"

#include <openssl/chacha.h>
#include <sodium/crypto_core_hchacha20.h>

#include <algorithm>
#include <cstdlib>
#include <numeric>
#include <utility>

#include "crypto/hash.h"

namespace torvale {
namespace {

constexpr size_t kChaChaBlock = 64;

// The numbers are the bytes of key and nonce. For ChaCha the nonce's length alone tells the three
// variants apart.
constexpr StreamCipher::Method kMethods[] = {
    {"rc4-md5", StreamCipher::Kind::Rc4Md5, 16, 16},
    {"aes-128-ctr", StreamCipher::Kind::AesCounter, 16, 16},
    {"aes-192-ctr", StreamCipher::Kind::AesCounter, 24, 16},
    {"aes-256-ctr", StreamCipher::Kind::AesCounter, 32, 16},
    {"aes-128-cfb", StreamCipher::Kind::AesFeedback, 16, 16},
    {"aes-192-cfb", StreamCipher::Kind::AesFeedback, 24, 16},
    {"aes-256-cfb", StreamCipher::Kind::AesFeedback, 32, 16},
    {"chacha20-ietf", StreamCipher::Kind::ChaCha, 32, 12},
    {"chacha20", StreamCipher::Kind::ChaCha, 32, 8},
    {"xchacha20", StreamCipher::Kind::ChaCha, 32, 24},
};

}  // namespace

ChaChaCipher::ChaChaCipher(Bytes key, Bytes nonce) : has_long_counter_(nonce.size() != 12) {
    // The long nonce is used in two parts: its first 16 bytes and the key make a new key, and the
    // last 8 serve as an ordinary nonce.
    if (nonce.size() == 24)
        crypto_core_hchacha20(key_.data(), nonce.data(), key.data(), nullptr);
    else
        std::ranges::copy(key, key_.begin());
    const Bytes last = nonce.size() == 24 ? nonce.last(8) : nonce;
    // Placed at the end: with 8 bytes, the first four of `nonce_` remain free as the upper half of
    // the block counter.
    std::ranges::copy(last, nonce_.end() - last.size());
}

void ChaChaCipher::apply(std::span<uint8_t> text) {
    // Uses up what is left of the last block, which lies at its end. After 100 bytes, 64 were done
    // as a whole block and 36 with a new one, so the next call begins with the remaining 28.
    const auto use_block = [&] {
        const auto piece = text.first(std::min(left_, text.size()));
        const auto mask = std::span(block_).last(left_);
        for (size_t i = 0; i < piece.size(); ++i)
            piece[i] ^= mask[i];
        left_ -= piece.size();
        text = text.subspan(piece.size());
    };
    use_block();
    const size_t whole = text.size() - text.size() % kChaChaBlock;
    apply_blocks(text.first(whole));
    text = text.subspan(whole);
    // Stops before making a block that nobody needs; `block_` may still hold unused bytes here.
    if (text.empty()) return;
    // Encrypting zeros gives the bare key stream, so the old contents have to go first.
    std::ranges::fill(block_, 0);
    apply_blocks(block_);
    left_ = kChaChaBlock;
    use_block();
}

void ChaChaCipher::apply_blocks(std::span<uint8_t> text) {
    while (!text.empty()) {
        // The library's counter has 32 bits, so a piece ends where it would wrap. Calculated in 64
        // bits, as the result can be 2^38.
        const uint64_t until_wrap = ((uint64_t{1} << 32) - counter_) * kChaChaBlock;
        const auto piece = text.first(std::min<uint64_t>(text.size(), until_wrap));
        CRYPTO_chacha_20(piece.data(), piece.data(), piece.size(), key_.data(), nonce_.data(),
                         counter_);
        counter_ += uint32_t(piece.size() / kChaChaBlock);
        // Carries into the first four bytes of the nonce, lowest byte first; the loop goes on only
        // while a byte overflows to 0.
        if (counter_ == 0 && has_long_counter_)
            for (size_t i = 0; i < 4 && ++nonce_[i] == 0; ++i) {
            }
        text = text.subspan(piece.size());
    }
}

// Shuffles the numbers 0 to 255 by the key, which is repeated as needed and must not be empty. `j`
// is meant to wrap at 256.
Rc4Cipher::Rc4Cipher(Bytes key) {
    std::iota(places_.begin(), places_.end(), 0);
    uint8_t j = 0;
    for (size_t i = 0; i < places_.size(); ++i) {
        j += places_[i] + key[i % key.size()];
        std::swap(places_[i], places_[j]);
    }
}

void Rc4Cipher::apply(std::span<uint8_t> text) {
    for (uint8_t& byte : text) {
        j_ += places_[++i_];
        std::swap(places_[i_], places_[j_]);
        // The sum is an int and can reach 510; the cast brings it back into the table.
        byte ^= places_[uint8_t(places_[i_] + places_[j_])];
    }
}

// Null for an unknown name. Otherwise it points into the constant table and stays valid.
const StreamCipher::Method* StreamCipher::find(std::string_view name) {
    const auto* method = std::ranges::find(kMethods, name, &Method::name);
    return method == std::end(kMethods) ? nullptr : method;
}

// Key and nonce must have the lengths that the method states; they aren't checked here.
StreamCipher::StreamCipher(const Method& method, Bytes key, Bytes nonce)
    : cipher_([&]() -> decltype(cipher_) {
          switch (method.kind) {
              case Kind::Rc4Md5:
                  // The nonce goes into the key by way of MD5, as RC4 itself takes none.
                  return Rc4Cipher(Hasher(Hash::Md5).add(key).add(nonce).finish());
              case Kind::AesCounter:
                  return AesCounterCipher(key, nonce.first<16>());
              case Kind::AesFeedback:
                  return AesFeedbackCipher(key, nonce.first<16>());
              case Kind::ChaCha:
                  return ChaChaCipher(key, nonce);
          }
          std::abort();
      }()) {}

void StreamCipher::encrypt(std::span<uint8_t> text) {
    // In feedback mode the key stream depends on the encrypted text before it, so the two
    // directions differ.
    if (auto* feedback = std::get_if<AesFeedbackCipher>(&cipher_)) return feedback->encrypt(text);
    decrypt(text);  // the others do the same for both
}

void StreamCipher::decrypt(std::span<uint8_t> text) {
    std::visit(
        [text](auto& cipher) {
            // Ciphers with a single operation for both directions have `apply`; the others are
            // asked to decrypt.
            if constexpr (requires { cipher.apply(text); })
                cipher.apply(text);
            else
                cipher.decrypt(text);
        },
        cipher_);
}

std::vector<uint8_t> key_of_password(std::string_view password, size_t size) {
    std::vector<uint8_t> key;
    Digest last;
    while (key.size() < size) {
        // Each round hashes the digest before it and the password, and adds 16 bytes. A key of 24
        // bytes takes two rounds, of which the last 8 bytes are cut off below.
        last = Hasher(Hash::Md5).add(last).add(as_bytes(password)).finish();
        const Bytes bytes = last;
        key.insert(key.end(), bytes.begin(), bytes.end());
    }
    key.resize(size);
    return key;
}

}  // namespace torvale
