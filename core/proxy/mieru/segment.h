#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "net/buffer.h"
#include "proxy/mieru/low_entropy.h"

namespace torvale::mieru {

enum class SegmentType : uint8_t {
    OpenRequest = 2,
    OpenResponse,
    CloseRequest,
    CloseResponse,
    DataToServer,
    DataToClient,
    AckToServer,
    AckToClient,
    LowEntropyToServer,
    LowEntropyToClient,
};

// What stands before each payload, for one of the sessions that share a link.
struct SegmentHead {
    static constexpr size_t kSize = 32;
    static constexpr uint16_t kMostWindow = 4096;

    SegmentType type{};
    uint32_t session = 0;
    uint32_t number = 0;  // in the order of the session's segments
    uint16_t size = 0;    // of the payload, in the form that it has on the wire
    uint8_t behind = 0;   // bytes of padding

    // Segments that open or close a session don't have these.
    uint32_t next_wanted = 0;  // by the sender: it has all before
    uint16_t window = kMostWindow;
    uint8_t pieces_left = 0;  // of the same write
    uint8_t before = 0;       // bytes of padding between this head and the payload
    LowEntropy low_entropy;   // for the types that are named after it

    bool is_of_session() const { return type <= SegmentType::CloseResponse; }
    bool has_low_entropy() const { return type >= SegmentType::LowEntropyToServer; }

    uint32_t minute = 0;  // of its sending, for those that come in

    void write(std::span<uint8_t, kSize> out) const;
    static Result<SegmentHead> read(std::span<const uint8_t, kSize> bytes);

    // Fails for what somebody may have recorded and sent again. The peer's clock may be one minute
    // off.
    Result<> check_time() const;
};

struct Segment {
    SegmentHead head;
    Buffer payload;
};

// What tells the two ends of a link apart.
struct Role {
    SegmentType open, data, ack;                 // what this end sends
    SegmentType peer_open, peer_data, peer_ack;  // what it gets

    bool is_server() const { return open == SegmentType::OpenResponse; }

    static constexpr SegmentType in_low_entropy(SegmentType data) {
        return SegmentType(uint8_t(data) + 4);
    }
};
inline constexpr Role kClientRole{SegmentType::OpenRequest,  SegmentType::DataToServer,
                                  SegmentType::AckToServer,  SegmentType::OpenResponse,
                                  SegmentType::DataToClient, SegmentType::AckToClient};
inline constexpr Role kServerRole{SegmentType::OpenResponse, SegmentType::DataToClient,
                                  SegmentType::AckToClient,  SegmentType::OpenRequest,
                                  SegmentType::DataToServer, SegmentType::AckToServer};

// More than this doesn't go along with the segment that opens a session.
inline constexpr size_t kMostAtOpening = 1024;

}  // namespace torvale::mieru
