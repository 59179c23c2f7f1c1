#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "base/bytes.h"
#include "base/error.h"

namespace torvale::openvpn {

// What the first byte of a packet says, above the number of its key.
enum class Opcode : uint8_t {
    HardResetServerOld = 2,  // of servers that know only the first key method
    SoftReset = 3,
    Control = 4,
    Ack = 5,
    Data = 6,
    HardResetClient = 7,
    HardResetServer = 8,
    DataWithPeer = 9,
    HardResetClientWithKey = 10,
};

constexpr Opcode opcode_of(uint8_t first_byte) {
    return Opcode(first_byte >> 3);
}
constexpr uint8_t key_id_of(uint8_t first_byte) {
    return first_byte & 7;
}
constexpr uint8_t first_byte_of(Opcode opcode, uint8_t key_id) {
    return uint8_t(uint8_t(opcode) << 3 | key_id);
}

using SessionId = std::array<uint8_t, 8>;

// What both sides say beside the data: resets, pieces of the TLS session, and what has arrived of
// these.
struct ControlPacket {
    static constexpr size_t kMostAcks = 8;
    static constexpr size_t kHeaderSize = 9;  // first byte and sender's session: never encrypted

    Opcode opcode = Opcode::Control;
    uint8_t key_id = 0;
    SessionId session{};
    std::vector<uint32_t> acks;
    SessionId receiver{};  // its session; only with acks
    uint32_t number = 0;   // absent in mere acknowledgements, as is the next
    std::vector<uint8_t> payload;

    std::array<uint8_t, kHeaderSize> header() const;
    std::vector<uint8_t> body() const;

    // Absent for anything that is no such packet.
    static std::optional<ControlPacket> parse(Bytes header, Bytes body);
};

}  // namespace torvale::openvpn
