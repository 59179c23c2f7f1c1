#pragma once

#include <cstdint>
#include <optional>

#include "base/address.h"
#include "mux/session.h"
#include "net/buffer.h"
#include "net/stream_reader.h"

namespace torvale {

// What a client sends at the head of a connection that is to carry many streams, which the server
// doesn't answer.
struct MuxSessionRequest {
    MuxProtocol protocol = MuxProtocol::H2Mux;
    bool padding = false;  // as a `PaddedStream` does it, from here on

    Buffer write() const;
    static Task<Result<MuxSessionRequest>> read(StreamReader* reader);
};

// And at the head of each stream in it.
struct MuxStreamRequest {
    enum class Carries : uint8_t { Bytes, Datagrams, AddressedDatagrams };

    Carries carries = Carries::Bytes;
    Address destination;

    Result<Buffer> write() const;
    static Task<Result<MuxStreamRequest>> read(StreamReader* reader);
};

// The server's answer to that: one byte, or why it refuses. How long it is; absent while the bytes
// end before it does.
Result<std::optional<size_t>> read_mux_answer(Bytes bytes);
inline constexpr uint8_t kMuxAccepted[] = {0};

// A number as both write it before a text: seven bits at a time, the lowest first.
struct SmallNumber {
    uint64_t value;
    size_t length;  // how many bytes it took

    static Result<std::optional<SmallNumber>> read(Bytes bytes);
};

}  // namespace torvale
