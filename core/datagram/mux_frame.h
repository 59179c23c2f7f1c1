#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "base/address.h"
#include "base/bytes.h"
#include "base/error.h"

namespace torvale {

// A frame of the mux command, by which VLESS and VMess carry several connections and flows of
// datagrams in one stream. Both ends use the same form.
struct MuxFrame {
    enum class Status : uint8_t { New = 1, Keep, End, KeepAlive };
    enum class Carries : uint8_t { Unsaid, Bytes, Datagrams };

    uint16_t session = 0;
    Status status = Status::Keep;
    bool has_failed = false;  // the session, at the end that says so
    Carries carries = Carries::Unsaid;
    std::optional<Address> address;  // of the session, or of this datagram
    Bytes flow_id;                   // empty, or 8 bytes behind the address; not read
    std::optional<Bytes> data;

    Result<> append_to(std::vector<uint8_t>& frames) const;
};

struct ReadMuxFrame {
    MuxFrame frame;  // its data are a part of the bytes
    size_t length;
};

enum class MuxEnd : uint8_t { Node, Plugin, Listener };

// The frame at the front of the bytes; absent while they end before it does. `end` is the one that
// reads, which the texts of errors tell.
Result<std::optional<ReadMuxFrame>> read_mux_frame(Bytes bytes, MuxEnd end = MuxEnd::Node);

}  // namespace torvale
