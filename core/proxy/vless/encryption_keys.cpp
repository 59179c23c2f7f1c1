#include "proxy/vless/encryption_keys.h"

#include <algorithm>
#include <utility>

#include "base/big_endian.h"
#include "crypto/blake3.h"

namespace torvale {
namespace {

constexpr auto kLastNonce = [] {
    std::array<uint8_t, 12> nonce;
    nonce.fill(0xff);
    return nonce;
}();

Secret<32> derive(Bytes context, Bytes secret) {
    Secret<32> key;
    blake3_derive_key(context, secret, key);
    return key;
}

std::span<uint8_t> add_with_room(Bytes text, std::vector<uint8_t>& out) {
    const size_t begin = out.size();
    out.insert(out.end(), text.begin(), text.end());
    out.resize(out.size() + Aead::kTagSize);
    return std::span(out).subspan(begin);
}

}  // namespace

CountingAead::CountingAead(Aead::Kind kind, Bytes context, Bytes secret)
    : aead_(kind, derive(context, secret)) {}

// It has 96 bits: nobody lives to see its end.
Bytes CountingAead::next_nonce() {
    for (size_t i = nonce_.size(); i-- > 0;)
        if (++nonce_[i] != 0) break;
    return nonce_;
}

void CountingAead::add_sealed(Bytes text, std::vector<uint8_t>& out) {
    seal({}, add_with_room(text, out));
}

void CountingAead::seal(Bytes associated, std::span<uint8_t> text_and_tag) {
    aead_.seal(next_nonce(), associated, text_and_tag);
}

bool CountingAead::open(Bytes associated, std::span<uint8_t> text_and_tag) {
    return aead_.open(next_nonce(), associated, text_and_tag);
}

bool CountingAead::open_into(std::span<uint8_t> text, Bytes associated, Bytes text_and_tag) {
    return aead_.open_into(text, next_nonce(), associated, text_and_tag);
}

void CountingAead::add_sealed_last(Bytes text, std::vector<uint8_t>& out) const {
    aead_.seal(kLastNonce, {}, add_with_room(text, out));
}

bool CountingAead::open_last(std::span<uint8_t> text_and_tag) const {
    return aead_.open(kLastNonce, {}, text_and_tag);
}

AesCounterCipher make_mask(Bytes key, const MaskStart& start) {
    return AesCounterCipher(derive(as_bytes("VLESS"), key), start);
}

void HeadMask::take_start(std::span<uint8_t>& bytes) {
    const size_t count = std::min(bytes.size(), head_.size() - head_size_);
    std::ranges::copy(bytes.first(count), head_.begin() + ptrdiff_t(head_size_));
    head_size_ += count;
    bytes = bytes.subspan(count);
    if (head_size_ < head_.size()) return;
    cipher_ = make_mask(key_, head_);
    wipe(key_);
    head_size_ = 0;
}

void HeadMask::walk(std::span<uint8_t> bytes, bool is_plain) {
    constexpr size_t kHead = 5;
    if (!cipher_) take_start(bytes);
    while (!bytes.empty()) {
        if (left_ > 0) {
            const size_t count = std::min(bytes.size(), left_);
            left_ -= count;
            bytes = bytes.subspan(count);
            continue;
        }
        const auto part = bytes.first(std::min(bytes.size(), kHead - head_size_));
        bytes = bytes.subspan(part.size());
        if (!is_plain) cipher_->apply(part);
        std::ranges::copy(part, head_.begin() + ptrdiff_t(head_size_));
        if (is_plain) cipher_->apply(part);
        head_size_ += part.size();
        if (head_size_ < kHead) return;
        head_size_ = 0;
        const bool is_record = head_[0] == 0x17 && head_[1] == 3 && head_[2] == 3;
        if (is_record) left_ = big_endian<uint16_t>(Bytes(head_).subspan(3, 2));
    }
}

}  // namespace torvale
