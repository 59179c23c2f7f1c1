#include "proxy/shadowsocks/aead_stream.h"

#include <algorithm>
#include <utility>

#include "base/big_endian.h"
#include "base/random.h"
#include "crypto/blake3.h"
#include "crypto/hash.h"
#include "crypto/hkdf.h"
#include "crypto/stream_cipher.h"

namespace torvale::shadowsocks {
namespace {

constexpr size_t kTag = Aead::kTagSize;
constexpr size_t kSealedLength = 2 + kTag;

}  // namespace

void AeadSequence::advance() {
    for (size_t i = 0; i < size_ && ++nonce_[i] == 0; ++i) {
    }
}

void AeadSequence::seal(std::span<uint8_t> text_and_tag, Bytes associated) {
    aead_.seal(Bytes(nonce_).first(size_), associated, text_and_tag);
    advance();
}

bool AeadSequence::open(std::span<uint8_t> text, std::span<const uint8_t, kTag> tag,
                        Bytes associated) {
    const bool is_good = aead_.open(Bytes(nonce_).first(size_), associated, text, tag);
    advance();
    return is_good;
}

bool AeadSequence::open_into(std::span<uint8_t> out, Bytes text_and_tag) {
    const bool is_good = aead_.open_into(out, Bytes(nonce_).first(size_), {}, text_and_tag);
    advance();
    return is_good;
}

AeadKey AeadKey::of_password(Aead::Kind kind, std::string_view password) {
    return {kind, key_of_password(password, Aead::key_size(kind))};
}

AeadSequence AeadKey::begin(Bytes salt) const {
    Secret<32> session;
    const auto own = std::span<uint8_t>(session).first(bytes.size());
    if (edition == Edition::First)
        hkdf(Hash::Sha1, salt, bytes, as_bytes("ss-subkey"), own);
    else
        derive_2022_key("shadowsocks 2022 session subkey", bytes, salt, own);
    return {kind, own};
}

void derive_2022_key(std::string_view purpose, Bytes key, Bytes salt, std::span<uint8_t> out) {
    Secret<64> material;
    std::ranges::copy(key, material.begin());
    std::ranges::copy(salt, material.begin() + key.size());
    blake3_derive_key(as_bytes(purpose), Bytes(material).first(key.size() + salt.size()), out);
}

// A dropped call loses nothing: what is opened is consumed in the same turn.
Task<Result<bool>> AeadStream::next_piece() {
    const bool is_first = !incoming_;
    const size_t salt = is_first ? key_->salt_size() : 0;
    const size_t words = is_first && opening_ ? opening_->heard_size() : 0;
    const size_t size = salt + words + kSealedLength;
    const auto there = co_await reader_.need(size);
    if (!there && there.error().kind == ErrorKind::UnexpectedEof && reader_.buffered().empty())
        co_return false;
    const Bytes bytes = CO_TRY(there).first(size);
    if (is_first) incoming_ = key_->begin(bytes.first(salt));
    std::array<uint8_t, Opening::kLongest + 2> place;
    const auto text = std::span(place).first(words + 2);
    std::ranges::copy(bytes.subspan(salt, text.size()), text.begin());
    if (!incoming_->open(text, bytes.last<kTag>()))
        co_return fail(ErrorKind::InvalidData, "the peer uses another password");
    if (is_first && opening_) CO_TRY(opening_->hear(bytes.first(salt), text.first(words)));
    if (admits_ && !std::exchange(admits_, nullptr)(bytes.first(salt)))
        co_return fail(ErrorKind::PermissionDenied, "a salt comes for the second time");
    reader_.consume(size);
    next_length_ = big_endian<uint16_t>(text.last(2)) & longest_piece();
    co_return true;
}

Task<Result<Buffer>> AeadStream::read() {
    for (;;) {
        if (!next_length_ && !CO_TRY(co_await next_piece())) co_return Buffer();
        const size_t length = *next_length_;
        const Bytes sealed = CO_TRY(co_await reader_.need(length + kTag)).first(length + kTag);
        Buffer data = Buffer::take(length);
        if (!incoming_->open_into(data.append(length), sealed))
            co_return fail(ErrorKind::InvalidData, "a piece of the stream is forged");
        reader_.consume(length + kTag);
        next_length_.reset();
        if (length != 0) co_return data;
    }
}

Task<Result<>> AeadStream::write(Bytes data) {
    if (data.empty()) co_return Result<>{};
    const size_t pieces = (data.size() + longest_piece() - 1) / longest_piece();
    Opening::Words words;
    Secret<32> place;
    const auto salt = std::span<uint8_t>(place).first(outgoing_ ? 0 : key_->salt_size());
    if (!outgoing_) {
        fill_random(salt);
        outgoing_ = key_->begin(salt);
        if (opening_) words = opening_->say(salt);
    }
    Buffer sealed = Buffer::take(salt.size() + words.open.size() + words.sealed.size() +
                                 data.size() + pieces * (kSealedLength + kTag));
    std::ranges::copy(salt, sealed.append(salt.size()).begin());
    std::ranges::copy(words.open, sealed.append(words.open.size()).begin());
    while (!data.empty()) {
        const Bytes piece = data.first(std::min(data.size(), longest_piece()));
        data = data.subspan(piece.size());
        const auto head = sealed.append(words.sealed.size() + kSealedLength);
        std::ranges::copy(words.sealed, head.begin());
        write_big_endian(piece.size(), head.subspan(words.sealed.size(), 2));
        words.sealed.clear();
        outgoing_->seal(head);
        const auto text = sealed.append(piece.size() + kTag);
        std::ranges::copy(piece, text.begin());
        outgoing_->seal(text);
    }
    co_return co_await below_->write_buffer(std::move(sealed));
}

// One piece is sealed where it lies.
Task<Result<>> AeadStream::write_buffer(Buffer data) {
    const size_t size = data.size();
    if (!outgoing_ || size == 0 || size > longest_piece() || data.append(kTag).empty())
        co_return co_await write(data.data());
    const auto length = data.prepend(kSealedLength);
    if (length.empty()) co_return co_await write(data.data().first(size));
    write_big_endian(size, length.first(2));
    outgoing_->seal(length);
    outgoing_->seal(data.mutable_data().subspan(kSealedLength));
    co_return co_await below_->write_buffer(std::move(data));
}

}  // namespace torvale::shadowsocks
