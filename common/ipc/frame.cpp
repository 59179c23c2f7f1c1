/*
 * Writes the length header of a message and puts messages together again from pieces of any size.
 * The reader keeps its place in its members between calls.
 */
#include "ipc/frame.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

namespace torvale::ipc {
namespace {

// Shortens the caller's view by what it returns, which is how read() tells its caller what is
// left.
Bytes take(Bytes& bytes, size_t most) {
    const Bytes front = bytes.first(std::min(most, bytes.size()));
    bytes = bytes.subspan(front.size());
    return front;
}

}  // namespace

Result<std::array<uint8_t, 4>> frame_header(size_t length, size_t limit) {
    if (length > UINT32_MAX) return fail(ErrorKind::InvalidInput, "message does not fit a frame");
    if (length > limit)
        return fail(ErrorKind::InvalidInput, fmt::format("message exceeds {} bytes", limit));
    std::array<uint8_t, 4> header;
    for (size_t i = 0; i < header.size(); ++i)
        header[i] = uint8_t(length >> 8 * i);
    return header;
}

std::optional<FrameReader::Frame> FrameReader::read(Bytes& bytes) {
    if (header_size_ < 4) {
        for (const uint8_t byte : take(bytes, 4 - header_size_))
            length_ |= uint32_t(byte) << 8 * header_size_++;
        if (header_size_ < 4) return {};
        missing_ = length_;
        // Only for a length within the limit, so a header alone cannot claim more memory than
        // that.
        if (length_ <= limit_) message_.reserve(length_);
    }
    const Bytes part = take(bytes, missing_);
    missing_ -= part.size();
    if (length_ <= limit_) message_ += as_text(part);
    // A message of length 0 passes here at once and is returned as an empty string.
    if (missing_ > 0) return {};

    header_size_ = 0;
    const uint32_t length = std::exchange(length_, 0);
    if (length > limit_) return TooLong{length};
    return std::exchange(message_, {});
}

}  // namespace torvale::ipc
