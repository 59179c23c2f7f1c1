/*
 * Seals and opens single TLS records in place, for TLS 1.3 and for the AEAD suites of TLS 1.2. A
 * suite from the table decides on key size, nonce layout and hash. TLS 1.3 derives its key and IV
 * from a traffic secret, while TLS 1.2 is given both. The record number enters each nonce and goes
 * up after each success, so the two ends must handle the same records in the same order. `renew`
 * replaces the secret and starts again from zero.
 */
#include "tls13/record_protection.h"

#include <algorithm>
#include <cassert>
#include <limits>

#include "base/big_endian.h"
#include "crypto/hkdf.h"

namespace torvale {
namespace {

// Of the 12 nonce bytes these 8 travel in the record, which leaves 4 to the IV of the session.
constexpr size_t kExplicitNonce = 8;
constexpr uint64_t kRecordsOfAesGcm = 1 << 24;

constexpr RecordSuite kSuites[] = {
    {0x0304, 0x1301, Aead::Kind::Aes128Gcm, Hash::Sha256},
    {0x0304, 0x1302, Aead::Kind::Aes256Gcm, Hash::Sha384},
    {0x0304, 0x1303, Aead::Kind::ChaCha20Poly1305, Hash::Sha256},
    {0x0303, 0xc02b, Aead::Kind::Aes128Gcm, Hash::Sha256},
    {0x0303, 0xc02f, Aead::Kind::Aes128Gcm, Hash::Sha256},
    {0x0303, 0x009c, Aead::Kind::Aes128Gcm, Hash::Sha256},
    {0x0303, 0xc02c, Aead::Kind::Aes256Gcm, Hash::Sha384},
    {0x0303, 0xc030, Aead::Kind::Aes256Gcm, Hash::Sha384},
    {0x0303, 0x009d, Aead::Kind::Aes256Gcm, Hash::Sha384},
    {0x0303, 0xcca8, Aead::Kind::ChaCha20Poly1305, Hash::Sha256},
    {0x0303, 0xcca9, Aead::Kind::ChaCha20Poly1305, Hash::Sha256},
};

// Asserts that the secret fits into a `Digest`. The length is kept because `renew` derives a
// secret of the same size.
Digest copy_of(Bytes secret) {
    Digest copy;
    assert(secret.size() <= copy.bytes.size());
    std::ranges::copy(secret, copy.bytes.begin());
    copy.length = unsigned(secret.size());
    return copy;
}

Aead aead_of(const RecordSuite& suite, Bytes secret) {
    Secret<32> key;
    const auto used = std::span(key).first(Aead::key_size(suite.aead));
    hkdf_expand_label(suite.hash, secret, "key", {}, used);
    return Aead(suite.aead, used);
}

// What TLS 1.2 authenticates with the content.
std::array<uint8_t, 13> associated_data(uint64_t number, RecordType type, size_t size) {
    std::array<uint8_t, 13> data;
    write_big_endian(number, std::span(data).first(8));
    // The 8 bytes of the number and the 5 of the head make 13. The size here is that of the
    // content, without nonce and tag.
    std::ranges::copy(RecordHead::write(type, size), data.begin() + 8);
    return data;
}

}  // namespace

Result<RecordHead> RecordHead::read(std::span<const uint8_t, kSize> bytes) {
    const auto length = big_endian<uint16_t>(bytes.last(2));
    // Type 24 passes although `RecordType` has no name for it, so whoever switches on the type
    // needs a default. The minor version in `bytes[2]` is not looked at. A length of 18432 is the
    // largest accepted.
    if (bytes[0] < 20 || bytes[0] > 24 || bytes[1] != 3 || length > kMostProtected)
        return fail(ErrorKind::InvalidData, "not a tls record");
    return RecordHead{RecordType(bytes[0]), length};
}

std::array<uint8_t, RecordHead::kSize> RecordHead::write(RecordType type, size_t length) {
    // Both versions of TLS get 3, 3 here. The length goes out in two bytes: 300 becomes 1, 44.
    return {uint8_t(type), 3, 3, uint8_t(length >> 8), uint8_t(length)};
}

size_t RecordSuite::iv_size() const {
    return is_tls13() || aead == Aead::Kind::ChaCha20Poly1305 ? 12 : 12 - kExplicitNonce;
}

// What it returns points into a constant table, so protections can keep the pointer for as long as
// they live.
const RecordSuite* RecordSuite::find(uint16_t version, uint16_t code) {
    const auto found = std::ranges::find_if(kSuites, [&](const RecordSuite& suite) {
        return suite.version == version && suite.code == code;
    });
    return found == std::end(kSuites) ? nullptr : found;
}

RecordProtection::RecordProtection(const RecordSuite& suite, Bytes secret, uint64_t number)
    : suite_(&suite), secret_(copy_of(secret)), aead_(aead_of(suite, secret)), number_(number) {
    assert(suite.is_tls13());
    hkdf_expand_label(suite.hash, secret_, "iv", {}, iv_);
}

// `secret_` stays empty here, which is why `renew` asserts TLS 1.3. An IV of 4 bytes leaves the
// other 8 of `iv_` zero.
RecordProtection::RecordProtection(const RecordSuite& suite, Bytes key, Bytes iv, uint64_t number)
    : suite_(&suite), aead_(suite.aead, key), number_(number) {
    assert(!suite.is_tls13() && iv.size() == suite.iv_size());
    std::ranges::copy(iv, iv_.begin());
}

// AES-GCM of TLS 1.2 sends the second part along, for which the number serves. It is the same here
// because the fixed part is zero there.
RecordProtection::Nonce RecordProtection::nonce() const {
    Nonce nonce = iv_;
    // The number is laid big-endian over the last 8 bytes: 258, or 0x0102, changes the last byte
    // by 2 and the one before it by 1.
    for (size_t i = 0; i < 8; ++i)
        nonce[nonce.size() - 1 - i] ^= uint8_t(number_ >> (8 * i));
    return nonce;
}

// Five bytes of content take 5 + 5 + 1 + 16 = 27 in TLS 1.3, where one byte holds the real type,
// and 5 + 8 + 5 + 16 = 34 with AES-GCM of TLS 1.2.
size_t RecordProtection::sealed_size(size_t content, size_t padding) const {
    const size_t head = RecordHead::kSize + (12 - suite_->iv_size());
    return head + content + (suite_->is_tls13() ? 1 + padding : 0) + Aead::kTagSize;
}

void RecordProtection::seal(RecordType type, Bytes content, std::span<uint8_t> record) {
    assert(record.size() >= sealed_size(content.size()));
    const Nonce nonce = this->nonce();
    const auto head = record.first<RecordHead::kSize>();
    auto body = record.subspan(head.size());
    if (suite_->is_tls13()) {
        // The head is written before sealing because it is authenticated too. It names application
        // data whatever the content is; the real type goes behind the content.
        std::ranges::copy(RecordHead::write(RecordType::ApplicationData, body.size()),
                          head.begin());
        const auto padding = std::ranges::copy(content, body.begin()).out;
        *padding = uint8_t(type);
        std::fill(padding + 1, body.end() - Aead::kTagSize, 0);
        aead_.seal(nonce, head, body);
    } else {
        std::ranges::copy(RecordHead::write(type, body.size()), head.begin());
        const size_t sent = nonce.size() - suite_->iv_size();
        std::ranges::copy(std::span(nonce).last(sent), body.begin());
        body = body.subspan(sent);
        std::ranges::copy(content, body.begin());
        aead_.seal(nonce, associated_data(number_, type, content.size()), body);
    }
    // Two records under one key must not share a nonce, so the number moves on with each one
    // sealed.
    ++number_;
}

std::vector<uint8_t> RecordProtection::seal(RecordType type, Bytes content) {
    std::vector<uint8_t> record(sealed_size(content.size()));
    seal(type, content, record);
    return record;
}

// `record` must be one whole record, head included. The number advances once the tag has proved
// right, so a forged record doesn't put it out of step.
Result<RecordProtection::Opened> RecordProtection::open(Bytes record, std::span<uint8_t> out) {
    const Bytes head = record.first(RecordHead::kSize);
    const auto type = RecordType(head[0]);
    Bytes body = record.subspan(head.size());
    const size_t sent = 12 - suite_->iv_size();
    // Without this check the subtraction of the tag size below could wrap around. AES-GCM of TLS
    // 1.2 needs at least 8 + 16 = 24 bytes.
    if (body.size() < sent + Aead::kTagSize)
        return fail(ErrorKind::InvalidData, "tls: record too short");
    Nonce nonce = this->nonce();
    // Takes the explicit nonce from the record rather than from our number. For the other suites
    // `sent` is 0 and nothing changes.
    std::ranges::copy(body.first(sent), nonce.end() - sent);
    body = body.subspan(sent);
    const auto content = out.first(body.size() - Aead::kTagSize);
    const bool is_genuine =
        suite_->is_tls13()
            ? aead_.open_into(content, nonce, head, body)
            : aead_.open_into(content, nonce, associated_data(number_, type, content.size()), body);
    if (!is_genuine) return fail(ErrorKind::InvalidData, "tls: record does not decrypt");
    ++number_;
    if (!suite_->is_tls13()) return Opened{type, content.size()};

    size_t size = content.size();
    // Strips the padding from the end up to the first byte that isn't zero, which is the type.
    // From `a`, 23, 0, 0 the size drops from 4 to 2, which gives type 23 and one byte of content.
    while (size > 0 && content[size - 1] == 0)
        --size;
    if (size == 0) return fail(ErrorKind::InvalidData, "tls: record without a type");
    return Opened{RecordType(content[size - 1]), size - 1};
}

bool RecordProtection::is_used_up() const {
    return suite_->aead != Aead::Kind::ChaCha20Poly1305 && number_ >= kRecordsOfAesGcm;
}

// The next secret is derived from the current one, and assigning a new protection also replaces
// key and IV and sets the number back to 0. Both ends must do so at the same record.
void RecordProtection::renew() {
    assert(suite_->is_tls13());
    Digest next;
    next.length = secret_.length;
    hkdf_expand_label(suite_->hash, secret_, "traffic upd", {},
                      std::span(next.bytes).first(next.length));
    *this = RecordProtection(*suite_, next);
}

}  // namespace torvale
