/*
 * Builds and takes apart the chunks of one direction: a length field, then the payload with its
 * tag or checksum, then padding. Writer and reader keep matching state, made from the same key and
 * start: a Keccak stream that gives padding and masks, counters for the seals, and a running
 * cipher in feedback mode. They agree only while both go through the chunks in the same order and
 * draw once for each. The length field therefore is decoded once, and its result kept until the
 * rest has arrived.
 */
#include "proxy/vmess/chunks.h"

#include <algorithm>
#include <utility>

#include "base/big_endian.h"
#include "base/random.h"
#include "crypto/hash.h"
#include "proxy/vmess/fnv.h"

namespace torvale::vmess {
namespace {

constexpr size_t kChecksumSize = 4;

// ChaCha20 needs 32 bytes of key where 16 are given: the MD5 of the key comes first, then the MD5
// of that digest.
Aead make_aead(Cipher cipher, const Secret<16>& key) {
    if (cipher != Cipher::ChaCha20) return Aead(Aead::Kind::Aes128Gcm, key);
    Secret<32> longer;
    const Digest first = hash_of(Hash::Md5, key), second = hash_of(Hash::Md5, first);
    std::ranges::copy(Bytes(second), std::ranges::copy(Bytes(first), longer.begin()).out);
    return Aead(Aead::Kind::ChaCha20Poly1305, longer);
}

std::optional<CountingSeal> make_seal(Cipher cipher, const Key& key) {
    if (cipher != Cipher::AesGcm && cipher != Cipher::ChaCha20) return {};
    return std::optional<CountingSeal>(std::in_place, cipher, key.key, key.start);
}

std::optional<AesFeedbackCipher> make_feedback(Cipher cipher, const Key& key) {
    if (cipher != Cipher::AesFeedback) return {};
    return AesFeedbackCipher(key.key, key.start);
}

}  // namespace

CountingSeal::CountingSeal(Cipher cipher, const Secret<16>& key, const Secret<16>& start)
    : aead_(make_aead(cipher, key)) {
    // Only bytes 2 to 11 of this last; the count overwrites the first two before each use.
    std::ranges::copy(Bytes(start).first(nonce_.size()), nonce_.begin());
}

Bytes CountingSeal::next_nonce() {
    // The first nonce begins with 00 00, the second with 00 01. The count moves on even if opening
    // then fails, so a chunk cannot be tried twice.
    write_big_endian(count_++, std::span(nonce_).first(2));
    return nonce_;
}

void CountingSeal::seal(std::span<uint8_t> text_and_tag) {
    aead_.seal(next_nonce(), {}, text_and_tag);
}

bool CountingSeal::open(std::span<uint8_t> text_and_tag) {
    return aead_.open(next_nonce(), {}, text_and_tag);
}

bool CountingSeal::open_into(std::span<uint8_t> text, Bytes text_and_tag) {
    return aead_.open_into(text, next_nonce(), {}, text_and_tag);
}

// Sealing wins over masking: with both options set, no mask is drawn and the mask stays 0, which
// leaves the length as it is.
ChunkLengths::ChunkLengths(const Body& body, const Secret<16>& start)
    : pads_(body.options.has(Options::kPadding)),
      masks_(body.options.has(Options::kMaskedLengths) &&
             !body.options.has(Options::kSealedLengths)),
      numbers_(Keccak::shake128()) {
    numbers_.add(start);
    // The client's key, whichever direction this is.
    if (body.options.has(Options::kSealedLengths))
        seal_.emplace(body.cipher, derive_key(body.key.key, "auth_len"), body.key.start);
}

uint16_t ChunkLengths::draw_number() {
    std::array<uint8_t, 2> bytes;
    numbers_.give(bytes);
    return big_endian<uint16_t>(bytes);
}

ChunkLengths::Drawn ChunkLengths::draw() {
    Drawn drawn;
    // Padding is drawn before the mask from the same stream, and the other end has to do likewise.
    // A drawn 0x1234 is 4660, which gives 52 bytes; the most is 63.
    if (pads_) drawn.padding = draw_number() % 64;
    if (masks_) drawn.mask = draw_number();
    return drawn;
}

Result<> ChunkLengths::write(size_t size, uint16_t mask, std::span<uint8_t> field) {
    // A sealed length leaves out the tag of the chunk. For 100 bytes of payload, 16 of tag and 20
    // of padding, `size` is 136 and the field says 120; read() adds the 16 again.
    if (seal_) size -= Aead::kTagSize;
    if (size > UINT16_MAX) return fail(ErrorKind::InvalidData, "chunk too long");
    write_big_endian(uint16_t(size ^ mask), field.first(2));
    if (seal_) seal_->seal(field);
    return {};
}

Result<size_t> ChunkLengths::read(uint16_t mask, std::span<uint8_t> field) {
    if (seal_ && !seal_->open(field)) return fail(ErrorKind::InvalidData, "bad length chunk");
    const size_t size = big_endian<uint16_t>(field.first(2)) ^ mask;
    return seal_ ? size + Aead::kTagSize : size;
}

ChunkWriter::ChunkWriter(const Body& body, const Key& key)
    : lengths_(body, key.start),
      seal_(make_seal(body.cipher, key)),
      feedback_(make_feedback(body.cipher, key)) {}

Result<> ChunkWriter::add(Bytes payload, std::vector<uint8_t>& wire) {
    const auto [padding, mask] = lengths_.draw();
    const size_t begin = wire.size(), body = begin + lengths_.field_size();
    wire.resize(body);
    if (feedback_) {
        // In feedback mode a checksum of the plain payload stands in front of it, in place of a
        // tag behind it.
        wire.resize(body + kChecksumSize);
        write_big_endian(fnv1a(payload), std::span(wire).subspan(body));
    }
    wire.insert(wire.end(), payload.begin(), payload.end());
    if (seal_) {
        wire.resize(wire.size() + Aead::kTagSize);
        // Seals before the padding is added, so the tag covers the payload alone.
        seal_->seal(std::span(wire).subspan(body));
    }
    if (padding > 0) {
        wire.resize(wire.size() + padding);
        fill_random(std::span(wire).last(padding));
    }
    // Written last, into the room left at the front, because the size takes in tag or checksum and
    // padding.
    TRY(lengths_.write(wire.size() - body, mask, std::span(wire).subspan(begin, body - begin)));
    // Length, checksum, payload and padding go through the cipher in one run, and the next chunk
    // continues from there.
    if (feedback_) feedback_->encrypt(std::span(wire).subspan(begin));
    return {};
}

ChunkReader::ChunkReader(const Body& body, const Key& key)
    : lengths_(body, key.start),
      seal_(make_seal(body.cipher, key)),
      feedback_(make_feedback(body.cipher, key)) {}

Result<ChunkReader::Next> ChunkReader::read_length(Bytes field) {
    // A copy, since decrypting and opening work in place and `field` is read-only.
    std::array<uint8_t, 2 + Aead::kTagSize> storage;
    const std::span<uint8_t> text = std::span(storage).first(field.size());
    std::ranges::copy(field, text.begin());
    if (feedback_) feedback_->decrypt(text);
    const auto [padding, mask] = lengths_.draw();
    const size_t size = TRY(lengths_.read(mask, text));
    // The size includes the padding; a smaller one would make the subtraction in take() wrap
    // around.
    if (size < padding) return fail(ErrorKind::InvalidData, "bad length chunk");
    return Next{size, padding};
}

Result<std::optional<ChunkReader::Chunk>> ChunkReader::take(Bytes wire) {
    const size_t field = lengths_.field_size();
    if (wire.size() < field) return std::nullopt;
    // Reading a length moves the number stream and the ciphers on, so it must happen once for each
    // chunk, however often take() is called before the rest is there.
    if (!next_) next_ = TRY(read_length(wire.first(field)));
    const auto [size, padding] = *next_;
    if (wire.size() < field + size) return std::nullopt;
    next_.reset();

    Buffer payload = TRY(open(wire.subspan(field, size - padding)));
    if (feedback_) {  // it goes on behind the padding
        // Padding is below 64, so it fits. Its plain text is dropped; decrypting it just brings
        // the cipher to the next length.
        std::array<uint8_t, 64> rest;
        std::ranges::copy(wire.subspan(field + size - padding, padding), rest.begin());
        feedback_->decrypt(std::span(rest).first(padding));
    }
    return Chunk{field + size, std::move(payload)};
}

Result<Buffer> ChunkReader::open(Bytes chunk) {
    constexpr size_t kHeadRoom = Buffer::kDatagramHeadRoom;
    if (seal_) {
        // A chunk of exactly 16 bytes is a tag over nothing: the empty payload that means the end.
        if (chunk.size() < Aead::kTagSize) return fail(ErrorKind::InvalidData, "bad chunk");
        Buffer payload = Buffer::take(chunk.size() - Aead::kTagSize, kHeadRoom);
        const auto text = payload.free_space().first(chunk.size() - Aead::kTagSize);
        if (!seal_->open_into(text, chunk))
            return fail(ErrorKind::InvalidData, "vmess chunk authentication failed");
        payload.fill(text.size());
        return payload;
    }
    Buffer payload = Buffer::copy_of(chunk, kHeadRoom);
    if (feedback_) {
        // The checksum was encrypted along with the payload, so both are decrypted before it can
        // be compared.
        feedback_->decrypt(payload.mutable_data());
        if (payload.size() < kChecksumSize) return fail(ErrorKind::InvalidData, "bad chunk");
        const uint32_t checksum = big_endian<uint32_t>(payload.data().first(kChecksumSize));
        payload.consume(kChecksumSize);
        if (checksum != fnv1a(payload.data()))
            return fail(ErrorKind::InvalidData, "vmess: invalid chunk checksum");
    }
    return payload;
}

}  // namespace torvale::vmess
