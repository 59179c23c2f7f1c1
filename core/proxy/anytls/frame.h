#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "base/big_endian.h"
#include "base/bytes.h"

// Of what a session consists in both directions, once the client has proved itself.
namespace torvale::anytls {

enum class Command : uint8_t {
    Waste,
    Open,  // a stream
    Data,
    End,  // of a stream, in both directions
    Settings,
    Alert,  // ends the session
    PaddingScheme,
    Opened,  // or, with a text, refused
    Ping,
    Pong,
    ServerSettings,
};

inline constexpr size_t kFrameHeader = 7;
inline constexpr size_t kLongestPayload = 0xffff;

struct FrameHead {
    Command command;
    uint32_t stream;  // 0: the whole session
    uint16_t length;

    static FrameHead read(std::span<const uint8_t, kFrameHeader> bytes) {
        return {Command(bytes[0]), big_endian<uint32_t>(bytes.subspan(1, 4)),
                big_endian<uint16_t>(bytes.last(2))};
    }

    void write(std::span<uint8_t, kFrameHeader> out) const {
        out[0] = uint8_t(command);
        write_big_endian(stream, out.subspan(1, 4));
        write_big_endian(length, out.last(2));
    }
};

// Adds as many frames as the payload takes: at least one.
inline void add_frames(Command command, uint32_t stream, Bytes payload, std::vector<uint8_t>& out) {
    do {
        const Bytes piece = payload.first(std::min(payload.size(), kLongestPayload));
        payload = payload.subspan(piece.size());
        out.resize(out.size() + kFrameHeader);
        FrameHead{command, stream, uint16_t(piece.size())}.write(
            std::span(out).last<kFrameHeader>());
        out.insert(out.end(), piece.begin(), piece.end());
    } while (!payload.empty());
}

}  // namespace torvale::anytls
