#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "base/bytes.h"
#include "base/error.h"
#include "net/buffer.h"

// The frames of WebSocket (RFC 6455), as bytes.
namespace torvale::websocket {

enum class Role : uint8_t { Client, Server };  // what a client sends is masked

enum class Opcode : uint8_t {
    Continuation = 0,
    Text = 1,
    Binary = 2,
    Close = 8,
    Ping = 9,
    Pong = 10,
};

using MaskKey = std::array<uint8_t, 4>;

struct FrameHeader {
    Opcode opcode = Opcode::Binary;  // may hold numbers that have no name
    uint64_t length = 0;             // of the payload
    std::optional<MaskKey> mask;
    size_t size = 0;  // of the header itself

    bool is_data() const { return opcode <= Opcode::Binary; }
    bool is_control() const { return opcode >= Opcode::Close && opcode <= Opcode::Pong; }
};

constexpr size_t kLongestHeader = 14;
constexpr size_t kLongestControl = 125;

// Nothing when `bytes` don't hold the whole header yet: it is at least two bytes long, and those
// tell the rest.
Result<std::optional<FrameHeader>> read_frame_header(Bytes bytes);

// Masks or unmasks; `offset` is the place of the first byte within the payload.
void apply_mask(const MaskKey& key, uint64_t offset, std::span<uint8_t> bytes);

// Makes one frame of what the buffer holds, in place while it has room for a header.
Buffer make_frame(Opcode opcode, Buffer payload, Role role);

}  // namespace torvale::websocket
