#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

#include "base/bytes.h"

namespace torvale::wireguard {

// The four messages of the protocol. On the wire each begins with its number as `type_of` has it,
// in four bytes, the lowest first, unless a disguise puts another one there.
enum class MessageKind : uint8_t { Initiation, Response, Cookie, Data };

constexpr uint32_t type_of(MessageKind kind) {
    return uint32_t(kind) + 1;
}

// Of data messages, the least.
constexpr std::array<size_t, 4> kMessageSizes{148, 92, 64, 32};

constexpr size_t size_of(MessageKind kind) {
    return kMessageSizes[size_t(kind)];
}

// Handshake messages end with two marks, of 16 bytes each.
constexpr size_t kMarkSize = 16;

// What stands before the sealed packet of a data message: type, the receiver's number for the keys,
// and the packet's number.
constexpr size_t kDataHeaderSize = 16;

// Numbers have their lowest byte first.
inline uint32_t number_at(Bytes message, size_t place) {
    uint32_t number;
    std::memcpy(&number, message.subspan(place, sizeof number).data(), sizeof number);
    return number;
}
inline void write_number(uint32_t number, std::span<uint8_t> message, size_t place) {
    std::memcpy(message.subspan(place, sizeof number).data(), &number, sizeof number);
}

}  // namespace torvale::wireguard
