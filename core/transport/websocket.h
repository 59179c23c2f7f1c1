#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "async/sync.h"
#include "net/stream.h"
#include "net/stream_reader.h"
#include "transport/websocket_frame.h"

namespace torvale::websocket {

// What a server answers to the client's key, so that both know whom they talk to.
std::string accept_key(std::string_view client_key);

// The bytes inside the data frames of an open WebSocket. It answers pings and the peer's close by
// itself, while it reads. What is written becomes one frame each, text or binary.
class WebSocketStream final : public LayeredStream {
  public:
    WebSocketStream(std::unique_ptr<Stream> below, Role role, Opcode data = Opcode::Binary);

    Task<Result<Buffer>> read() override;
    Task<Result<>> write(Bytes data) override;
    Task<Result<>> write_buffer(Buffer buffer) override;
    Task<Result<>> shutdown() override;  // says goodbye, without waiting for the answer
    bool ends_both_ways() const override { return true; }

    FrameHint frame_hint() const override { return {.head_room = kLongestHeader}; }

  private:
    Task<Result<>> next_frame();
    Task<Result<>> take_control();
    Buffer take_data(size_t available);
    Task<Result<>> reply(Opcode opcode, Buffer payload);
    Task<Result<>> send(Opcode opcode, Buffer payload);

    const Role role_;
    const Opcode data_;
    StreamReader reader_;
    FrameHeader frame_;        // that is being read
    uint64_t left_ = 0;        // of its payload
    bool is_over_ = false;     // the peer has closed
    bool said_close_ = false;  // we have
    Mutex writing_;            // the reader writes too
    bool is_broken_ = false;   // a write is under way, or was cut maybe in the middle of a frame
    std::optional<Buffer> reply_;  // the latest, which leaves behind it
};

}  // namespace torvale::websocket
