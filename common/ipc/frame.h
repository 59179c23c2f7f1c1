#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <variant>

#include "base/bytes.h"
#include "base/error.h"

// What the core and the GUI say to each other: frames on a byte stream, the proof that both know
// the session token, and JSON-RPC messages with their records. Bytes in, bytes out.
namespace torvale::ipc {

inline constexpr size_t kLargestToCore = 64 << 20;
inline constexpr size_t kLargestFromCore = 1 << 30;

// The four bytes before a message: its length, lowest byte first.
Result<std::array<uint8_t, 4>> frame_header(size_t length, size_t limit);

// One of the handshake's messages with its header before it.
template <size_t Size>
std::array<uint8_t, 4 + Size> frame_of(const std::array<uint8_t, Size>& message) {
    std::array<uint8_t, 4 + Size> frame;
    const auto header = *frame_header(Size, Size);
    std::ranges::copy(message, std::ranges::copy(header, frame.begin()).out);
    return frame;
}

// Finds the messages in a stream of bytes. One that is too long is passed over without costing
// memory, and the next one is found where it begins.
class FrameReader {
  public:
    struct TooLong {
        size_t length;
    };
    using Frame = std::variant<std::string, TooLong>;

    explicit FrameReader(size_t limit) : limit_(limit) {}

    // Takes bytes off the front of `bytes` until a message is complete; nothing: all are taken.
    std::optional<Frame> read(Bytes& bytes);

    // Whether the stream may end here. Within a header it may.
    bool is_between_frames() const { return header_size_ < 4; }

  private:
    const size_t limit_;
    size_t header_size_ = 0;  // of its four bytes
    uint32_t length_ = 0;
    size_t missing_ = 0;
    std::string message_;
};

}  // namespace torvale::ipc
