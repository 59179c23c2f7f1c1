/*
 * Writes and reads the heads that open a VMess connection: the client's request and the server's
 * answer. Both forms of request wrap the plain text of write_plain(). The sealed form sends an
 * encrypted proof of the time, a sealed length, random connection bytes and the sealed text, with
 * keys derived from the user's key, the proof and those bytes. The old form sends an HMAC of the
 * time and encrypts the text with a start made from that time. Answers are tied to the request
 * through the answer key.
 */
#include "proxy/vmess/head.h"

#include <zlib.h>

#include <algorithm>
#include <utility>

#include "base/addr_codec.h"
#include "base/big_endian.h"
#include "base/random.h"
#include "crypto/aead.h"
#include "crypto/hash.h"
#include "proxy/vmess/fnv.h"

namespace torvale::vmess {
namespace {

constexpr uint8_t kVersion = 1;

// What stands in front of the destination, and behind the padding.
constexpr size_t kFixedSize = 38, kChecksumSize = 4;

constexpr size_t kSealedLength = 2 + Aead::kTagSize, kConnectionSize = 8;

using Wire = std::vector<uint8_t>;

// `bytes` must not point into `wire`, whose storage may move as it grows.
void add(Wire& wire, Bytes bytes) {
    wire.insert(wire.end(), bytes.begin(), bytes.end());
}

template <class Number>
std::array<uint8_t, sizeof(Number)> big_endian_bytes(Number number) {
    std::array<uint8_t, sizeof number> bytes;
    write_big_endian(number, bytes);
    return bytes;
}

std::array<uint8_t, 8> written_time(Time time) {
    const auto seconds = std::chrono::floor<std::chrono::seconds>(time.time_since_epoch()).count();
    // A clock before 1970 counts as 0; cast to unsigned, a negative number would become a huge
    // time.
    return big_endian_bytes(uint64_t(std::max<int64_t>(seconds, 0)));
}

// Covers the 8 bytes of time and the 4 random ones of a proof.
uint32_t checksum_of(std::span<const uint8_t, 12> proof) {
    return uint32_t(crc32(0, proof.data(), proof.size()));
}

// Each thing that is sealed in a head has a key and a nonce of its own.
class Seal {
  public:
    Seal(const Secret<16>& key, const Secret<16>& nonce)
        : cipher_(Aead::Kind::Aes128Gcm, key), nonce_(nonce) {}

    void add_sealed(Bytes text, Bytes associated, Wire& wire) const {
        const size_t begin = wire.size();
        add(wire, text);
        wire.resize(wire.size() + Aead::kTagSize);
        // Seals in place: the text has been copied to the end of `wire`, with room for the tag
        // behind it.
        cipher_.seal(nonce(), associated, std::span(wire).subspan(begin));
    }
    std::optional<Wire> open(Bytes sealed, Bytes associated) const {
        // Opened in a copy, so the caller's bytes stay as they were if the tag does not match.
        Wire text(sealed.begin(), sealed.end());
        if (!cipher_.open(nonce(), associated, text)) return {};
        text.resize(text.size() - Aead::kTagSize);
        return text;
    }

  private:
    // Sixteen bytes are derived, of which the cipher takes the first twelve.
    Bytes nonce() const { return Bytes(nonce_).first(12); }

    const Aead cipher_;
    const Secret<16> nonce_;
};

// Of the client's head: its length, and itself.
Seal length_seal(const Secret<16>& user_key, Bytes proof, Bytes connection) {
    // The proof and the connection bytes enter each key, so two heads of one user do not share
    // keys.
    return {derive_key(user_key, "VMess Header AEAD Key_Length", {proof, connection}),
            derive_key(user_key, "VMess Header AEAD Nonce_Length", {proof, connection})};
}
Seal request_seal(const Secret<16>& user_key, Bytes proof, Bytes connection) {
    return {derive_key(user_key, "VMess Header AEAD Key", {proof, connection}),
            derive_key(user_key, "VMess Header AEAD Nonce", {proof, connection})};
}

// The same for the server's answer.
Seal answer_length_seal(const Key& key) {
    // The key is derived from one half of the answer key and the nonce from the other, its start.
    return {derive_key(key.key, "AEAD Resp Header Len Key"),
            derive_key(key.start, "AEAD Resp Header Len IV")};
}
Seal answer_seal(const Key& key) {
    return {derive_key(key.key, "AEAD Resp Header Key"),
            derive_key(key.start, "AEAD Resp Header IV")};
}

// The fixed part is 38 bytes: version, start and key of 16 each, echo, options, padding with
// cipher, a zero and the command. Destination, padding and checksum follow.
Result<Wire> write_plain(const Request& request) {
    const Body& body = request.body;
    // From 0 to 15, because it shares a byte with the cipher: padding 5 with a cipher of value 3
    // is written as 0x53.
    const size_t padding = random_below(16);
    Wire wire{kVersion};
    add(wire, body.key.start);
    add(wire, body.key.key);
    add(wire,
        std::array{request.echo, body.options.bits, uint8_t(padding << 4 | uint8_t(body.cipher)),
                   uint8_t{0}, uint8_t(request.command)});
    if (request.destination) TRY(kVmessAddrCodec.append(*request.destination, wire));
    wire.resize(wire.size() + padding);
    fill_random(std::span(wire).last(padding));
    // Hashes all that is in front of it, padding included, so it has to be added last.
    add(wire, big_endian_bytes(fnv1a(wire)));
    return wire;
}

Result<Request> read_plain(Bytes text) {
    // At least 42 bytes, which makes each fixed position below valid to read.
    if (text.size() < kFixedSize + kChecksumSize || text[0] != kVersion)
        return fail(ErrorKind::InvalidData);
    Request request;
    Body& body = request.body;
    std::ranges::copy(text.subspan(1, 16), body.key.start.begin());
    std::ranges::copy(text.subspan(17, 16), body.key.key.begin());
    request.echo = text[33];
    body.options.bits = text[34];
    body.cipher = Cipher(text[35] & 15);
    request.command = Command(text[37]);
    using enum Cipher;
    // A cast takes any number, so values that are not known ciphers are turned away here, and
    // unknown commands further down.
    if (body.cipher != AesFeedback && body.cipher != AesGcm && body.cipher != ChaCha20 &&
        body.cipher != None)
        return fail(ErrorKind::InvalidData);
    // Frames come without a destination, which stays absent; the two other commands must have one.
    if (request.command == Command::Frames) return request;
    if (request.command != Command::Connect && request.command != Command::Datagrams)
        return fail(ErrorKind::InvalidData);
    auto destination = TRY(kVmessAddrCodec.decode(text.subspan(kFixedSize)));
    if (!destination) return fail(ErrorKind::InvalidData);
    request.destination = std::move(destination->address);
    return request;
}

}  // namespace

AesBlockDecipher proof_cipher(const Secret<16>& user_key) {
    return AesBlockDecipher(derive_key(user_key, "AES Auth ID Encryption"));
}

std::optional<Time> read_proof(const AesBlockDecipher& cipher, Proof proof) {
    // `proof` is a copy, so the caller still has the encrypted form, which the seals of the head
    // are derived from.
    cipher.decrypt(proof);
    const std::span<const uint8_t, 16> text = proof;
    // Under another user's key the block decrypts to noise, and the checksum fails but for one
    // chance in about four billion. A match therefore also tells whose proof it is. Whether the
    // time is recent is left to the caller.
    if (checksum_of(text.first<12>()) != big_endian<uint32_t>(text.last(4))) return {};
    // 2^33 seconds are about 8.59e18 nanoseconds, still below the 9.22e18 that a signed 64-bit
    // count can hold.
    constexpr uint64_t kLatest = uint64_t{1} << 33;  // beyond any clock, but still a time
    return Time(std::chrono::seconds(std::min(big_endian<uint64_t>(text.first(8)), kLatest)));
}

Result<Wire> write_request(const Request& request, const Uuid& user, Time now) {
    const Secret<16> key = user_key(user);
    const Wire text = TRY(write_plain(request));

    // One AES block: 8 bytes of time, 4 random ones and 4 of checksum over those 12.
    Proof proof;
    std::ranges::copy(written_time(now), proof.begin());
    fill_random(std::span(proof).subspan(8, 4));
    write_big_endian(checksum_of(std::span(proof).first<12>()), std::span(proof).last(4));
    // Encrypts in place. From here on `proof` is what goes on the wire, and the seals below must
    // use this form, as the reader sees no other.
    AesBlockCipher(derive_key(key, "AES Auth ID Encryption")).encrypt(proof);
    std::array<uint8_t, kConnectionSize> connection;
    fill_random(connection);

    Wire wire(proof.begin(), proof.end());
    length_seal(key, proof, connection)
        .add_sealed(big_endian_bytes(uint16_t(text.size())), proof, wire);
    // Sent in the clear, since the reader needs these bytes to derive the keys for the length in
    // front of them and the text behind.
    add(wire, connection);
    request_seal(key, proof, connection).add_sealed(text, proof, wire);
    return wire;
}

Result<Wire> write_old_request(const Request& request, const Uuid& user, Time now) {
    // Taken once, because the HMAC and the cipher's start must come from the same second. The time
    // itself is not sent, so the other end has to find it by trying.
    const auto time = written_time(now);
    Hasher hasher(Hash::Md5);
    // The start is the MD5 of the 8 bytes of time repeated four times, 32 bytes in all.
    for (int i = 0; i < 4; ++i)
        hasher.add(time);
    const Digest start = hasher.finish();
    Wire text = TRY(write_plain(request));
    AesFeedbackCipher(user_key(user), Bytes(start).first<16>()).encrypt(text);

    Wire wire;
    add(wire, hmac_of(Hash::Md5, old_user_key(user), time));
    add(wire, text);
    return wire;
}

// `user_key` has to belong to the sender already: the proof is used here as it stands, without
// being decrypted or its time checked. Both pointers must stay valid until the task is done.
Task<Result<Request>> read_request(StreamReader* reader, const Secret<16>* user_key) {
    // 16 + 18 + 8 = 42 bytes, enough to learn how long the rest is.
    constexpr size_t kProof = sizeof(Proof), kHead = kProof + kSealedLength + kConnectionSize;
    Bytes head = CO_TRY(co_await reader->need(kHead));
    const auto length = length_seal(*user_key, head.first(kProof),
                                    head.subspan(kHead - kConnectionSize, kConnectionSize))
                            .open(head.subspan(kProof, kSealedLength), head.first(kProof));
    if (!length) co_return fail(ErrorKind::PermissionDenied);
    // The sealed number counts the text without its tag: 60 means that 76 bytes follow.
    const size_t size = big_endian<uint16_t>(*length) + Aead::kTagSize;
    // Nothing was consumed, so this asks from the first byte again. The view is taken anew, as the
    // old one may not outlast the wait.
    head = CO_TRY(co_await reader->need(kHead + size));
    const auto text = request_seal(*user_key, head.first(kProof),
                                   head.subspan(kHead - kConnectionSize, kConnectionSize))
                          .open(head.subspan(kHead, size), head.first(kProof));
    if (!text) co_return fail(ErrorKind::PermissionDenied);
    // Consumed only once both seals have opened; after a refusal the reader still holds the whole
    // head.
    reader->consume(kHead + size);
    co_return read_plain(*text);
}

Wire write_answer(const Request& request) {
    const uint8_t text[] = {request.echo, request.body.options.bits, 0, 0};
    const Key key = answer_key(request.body.key, false);
    Wire wire;
    answer_length_seal(key).add_sealed(big_endian_bytes(uint16_t(sizeof text)), {}, wire);
    answer_seal(key).add_sealed(text, {}, wire);
    return wire;
}

// Returns how many bytes the answer takes, or nothing while it is incomplete. Each seal is made
// afresh with a fixed nonce, so calling again with more bytes does no harm. The 4 bytes of
// write_answer() take 18 + 4 + 16 = 38.
Result<std::optional<size_t>> read_answer(const Key& answer_key, Bytes bytes) {
    constexpr std::string_view kRefusal = "vmess header authentication failed";
    if (bytes.size() < kSealedLength) return std::nullopt;
    const auto length = answer_length_seal(answer_key).open(bytes.first(kSealedLength), {});
    if (!length) return fail(ErrorKind::InvalidData, std::string(kRefusal));
    const size_t size = kSealedLength + big_endian<uint16_t>(*length) + Aead::kTagSize;
    if (bytes.size() < size) return std::nullopt;
    if (!answer_seal(answer_key).open(bytes.first(size).subspan(kSealedLength), {}))
        return fail(ErrorKind::InvalidData, std::string(kRefusal));
    return size;
}

Result<std::optional<size_t>> read_old_answer(uint8_t echo, Bytes bytes,
                                              AesFeedbackCipher& cipher) {
    constexpr size_t kShortest = 4;
    if (bytes.size() < kShortest) return std::nullopt;
    Wire answer(bytes.begin(), bytes.begin() + kShortest);
    // Decrypts with a throwaway copy of the cipher. The real one must not move yet, since the
    // answer may be incomplete and the next call starts from its first byte again.
    AesFeedbackCipher(cipher).decrypt(answer);
    if (answer[0] != echo) return fail(ErrorKind::InvalidData, "bad response header");
    // The fourth byte says how much follows the first four: 10 makes 14 bytes in all.
    const size_t size = kShortest + answer[3];
    if (bytes.size() < size) return std::nullopt;
    answer.assign(bytes.begin(), bytes.begin() + ptrdiff_t(size));
    // Now the real cipher goes over the whole answer, once, which leaves it ready for the first
    // chunk behind it.
    cipher.decrypt(answer);
    return size;
}

}  // namespace torvale::vmess
