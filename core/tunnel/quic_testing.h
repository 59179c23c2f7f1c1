#pragma once

#include <algorithm>
#include <array>
#include <string>
#include <string_view>
#include <vector>

#include "base/hex.h"
#include "crypto/aead.h"
#include "crypto/aes.h"

// The first packets of a QUIC client, for tests; not part of the program.
namespace torvale::testing {

// What the standards give as the client's keys for the connection id 8394c8f03e515708.
struct QuicVersion {
    std::string number;
    int initial_type;
    const char* key;
    const char* iv;
    const char* header_key;
};
inline const QuicVersion kQuicVersions[] = {
    {std::string("\0\0\0\1", 4), 0, "1f369613dd76d5467730efcbe3b1a22d", "fa044b2f42a3fd3b46fb255c",
     "9f50449e04a0e810283a1e9933adedd2"},
    {std::string("\xff\0\0\x1d", 4), 0, "175257a31eb09dea9366d8bb79ad80ba",
     "6b26114b9cba2b63a9e8dd4f", "9ddd12c994c0698b89374a9c077a3077"},
    {"\x6b\x33\x43\xcf", 1, "8b1a0bc121284290a29e0971b5cd045d", "91f73e2351d8fa91660e909f",
     "45b95e15235d6f45a6b19cbcb0294ba9"},
};

inline std::string quic_number(size_t number) {  // always of four bytes
    return {char(0x80 | number >> 24), char(number >> 16), char(number >> 8), char(number)};
}

inline std::string crypto_frame(size_t offset, std::string_view data) {
    return "\6" + quic_number(offset) + quic_number(data.size()) + std::string(data);
}

// An Initial packet as a client sends it.
inline std::string quic_packet(const QuicVersion& version, std::string frames, uint8_t number = 0,
                               const std::string& id = "\x83\x94\xc8\xf0\x3e\x51\x57\x08") {
    frames.resize(std::max<size_t>(frames.size(), 20));  // padding
    std::string header = char(0xc1 | version.initial_type << 4) + version.number + char(id.size()) +
                         id + std::string(2, 0) + quic_number(2 + frames.size() + Aead::kTagSize) +
                         char(0) + char(number);
    auto nonce = *from_hex(version.iv);
    nonce.back() ^= number;
    std::vector<uint8_t> sealed(frames.begin(), frames.end());
    sealed.resize(frames.size() + Aead::kTagSize);
    Aead(Aead::Kind::Aes128Gcm, *from_hex(version.key)).seal(nonce, as_bytes(header), sealed);

    std::array<uint8_t, 16> mask;
    std::copy_n(sealed.begin() + 2, mask.size(), mask.begin());
    AesBlockCipher(*from_hex(version.header_key)).encrypt(mask);
    header[0] ^= char(mask[0] & 0x0f);
    header[header.size() - 2] ^= char(mask[1]);
    header[header.size() - 1] ^= char(mask[2]);
    return header + std::string(as_text(sealed));
}

}  // namespace torvale::testing
