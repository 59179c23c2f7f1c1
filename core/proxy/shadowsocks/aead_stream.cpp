#include "proxy/shadowsocks/aead_stream.h"

#include <algorithm>
#include <utility>

#include "base/big_endian.h"
#include "base/random.h"
#include "crypto/hash.h"
#include "crypto/hkdf.h"

namespace torvale::shadowsocks {
namespace {

constexpr size_t kLongestPiece = 0x3fff;
constexpr size_t kTag = Aead::kTagSize;
constexpr size_t kSealedLength = 2 + kTag;

size_t salt_size(const AeadKey& key) {
    return key.bytes.size();
}

}  // namespace

void AeadSequence::advance() {
    for (size_t i = 0; i < size_ && ++nonce_[i] == 0; ++i) {
    }
}

void AeadSequence::seal(std::span<uint8_t> text_and_tag) {
    aead_.seal(Bytes(nonce_).first(size_), {}, text_and_tag);
    advance();
}

bool AeadSequence::open(std::span<uint8_t> text, std::span<const uint8_t, kTag> tag) {
    const bool is_good = aead_.open(Bytes(nonce_).first(size_), {}, text, tag);
    advance();
    return is_good;
}

AeadKey AeadKey::of_password(Aead::Kind kind, std::string_view password) {
    AeadKey key{kind, {}};
    Digest last;
    while (key.bytes.size() < Aead::key_size(kind)) {
        last = Hasher(Hash::Md5).add(last).add(as_bytes(password)).finish();
        const Bytes bytes = last;
        key.bytes.insert(key.bytes.end(), bytes.begin(), bytes.end());
    }
    key.bytes.resize(Aead::key_size(kind));
    return key;
}

AeadSequence AeadKey::begin(Bytes salt) const {
    Secret<32> session;
    const auto own = std::span<uint8_t>(session).first(bytes.size());
    hkdf(Hash::Sha1, salt, bytes, as_bytes("ss-subkey"), own);
    return {kind, own};
}

// A dropped call loses nothing: what is opened is consumed in the same turn.
Task<Result<bool>> AeadStream::next_piece() {
    const size_t salt = incoming_ ? 0 : salt_size(*key_);
    const auto there = co_await reader_.need(salt + kSealedLength);
    if (!there && there.error().kind == ErrorKind::UnexpectedEof && reader_.buffered().empty())
        co_return false;
    const Bytes bytes = CO_TRY(there);
    if (!incoming_) incoming_ = key_->begin(bytes.first(salt));
    const Bytes sealed = bytes.subspan(salt, kSealedLength);
    std::array<uint8_t, 2> length{sealed[0], sealed[1]};
    if (!incoming_->open(length, sealed.last<kTag>()))
        co_return fail(ErrorKind::InvalidData, "the peer uses another password");
    if (admits_ && !std::exchange(admits_, nullptr)(bytes.first(salt)))
        co_return fail(ErrorKind::PermissionDenied, "a salt comes for the second time");
    reader_.consume(salt + kSealedLength);
    left_ = big_endian<uint16_t>(length) & kLongestPiece;
    co_return true;
}

Task<Result<Buffer>> AeadStream::read() {
    while (left_ == 0)
        if (!CO_TRY(co_await next_piece())) co_return Buffer();
    const Bytes sealed = CO_TRY(co_await reader_.need(left_ + kTag)).first(left_ + kTag);
    Buffer data = Buffer::copy_of(sealed.first(left_));
    if (!incoming_->open(data.mutable_data(), sealed.last<kTag>()))
        co_return fail(ErrorKind::InvalidData, "a piece of the stream is forged");
    reader_.consume(left_ + kTag);
    left_ = 0;
    co_return data;
}

Task<Result<>> AeadStream::write(Bytes data) {
    if (data.empty()) co_return Result<>{};
    const size_t pieces = (data.size() + kLongestPiece - 1) / kLongestPiece;
    const size_t salt = outgoing_ ? 0 : salt_size(*key_);
    Buffer sealed = Buffer::take(salt + data.size() + pieces * (kSealedLength + kTag));
    if (!outgoing_) {
        const auto own = sealed.append(salt);
        fill_random(own);
        outgoing_ = key_->begin(own);
    }
    while (!data.empty()) {
        const Bytes piece = data.first(std::min(data.size(), kLongestPiece));
        data = data.subspan(piece.size());
        const auto length = sealed.append(kSealedLength);
        write_big_endian(piece.size(), length.first(2));
        outgoing_->seal(length);
        const auto text = sealed.append(piece.size() + kTag);
        std::ranges::copy(piece, text.begin());
        outgoing_->seal(text);
    }
    co_return co_await below_->write_buffer(std::move(sealed));
}

}  // namespace torvale::shadowsocks
