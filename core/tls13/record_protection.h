#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "base/bytes.h"
#include "base/error.h"
#include "crypto/aead.h"
#include "crypto/hash.h"

namespace torvale {

enum class TlsSide : uint8_t { Client, Server };

enum class RecordType : uint8_t {
    ChangeCipherSpec = 20,
    Alert = 21,
    Handshake = 22,
    ApplicationData = 23,
};

// The outside of a record, which is the same in all versions of TLS.
struct RecordHead {
    static constexpr size_t kSize = 5;
    static constexpr size_t kLargestContent = 16384;  // before it is sealed
    static constexpr size_t kMostProtected = kLargestContent + 2048;

    // Fails for bytes that don't begin a record.
    static Result<RecordHead> read(std::span<const uint8_t, kSize> bytes);
    static std::array<uint8_t, kSize> write(RecordType type, size_t length);

    size_t record_size() const { return kSize + length; }

    RecordType type;
    uint16_t length;
};

// A whole record that means nothing in TLS 1.3, but that old devices on the way expect.
inline constexpr std::array<uint8_t, 6> kChangeCipherSpec = {20, 3, 3, 0, 1, 1};

// A way of protecting records that two ends can agree on.
struct RecordSuite {
    uint16_t version;  // as hellos write it: 0x0303 or 0x0304
    uint16_t code;
    Aead::Kind aead;
    Hash hash;  // that keys are derived with

    bool is_tls13() const { return version == 0x0304; }
    size_t iv_size() const;  // of what the keys of a session hold

    static const RecordSuite* find(uint16_t version, uint16_t code);  // null: none that we know
};

// Seals or opens the records of one direction, each with the number that belongs to it.
class RecordProtection {
  public:
    // With a traffic secret of TLS 1.3, or the keys of a session of TLS 1.2. `number` is that of
    // the next record.
    RecordProtection(const RecordSuite& suite, Bytes secret, uint64_t number = 0);
    RecordProtection(const RecordSuite& suite, Bytes key, Bytes iv, uint64_t number);

    const RecordSuite& suite() const { return *suite_; }

    // The size of the whole record.
    size_t sealed_size(size_t content, size_t padding = 0) const;
    void seal(RecordType type, Bytes content, std::span<uint8_t> record);  // pads what is too long
    std::vector<uint8_t> seal(RecordType type, Bytes content);

    struct Opened {
        RecordType type;
        size_t size;
    };
    // Writes what the record holds to `out`, which needs room for all that stands behind its head.
    Result<Opened> open(Bytes record, std::span<uint8_t> out);

    // Whether the next record needs another key. TLS 1.3 has one: both ends take it at the same
    // record.
    bool is_used_up() const;
    void renew();

  private:
    using Nonce = std::array<uint8_t, 12>;
    Nonce nonce() const;
    void derive_keys();

    const RecordSuite* suite_;
    Digest secret_;
    Aead aead_;
    Nonce iv_{};
    uint64_t number_;
};

}  // namespace torvale
