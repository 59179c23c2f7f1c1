#include "transport/grpc_stream.h"

#include <algorithm>
#include <array>
#include <optional>
#include <utility>

#include "base/big_endian.h"

namespace torvale {
namespace {

constexpr size_t kPrefix = 5;          // whether it is compressed, and the message's length
constexpr uint8_t kPayloadKey = 0x0a;  // field 1, bytes
constexpr size_t kLongestNumber = 9;

struct Header {
    uint64_t payload = 0;
    uint64_t rest = 0;  // of the message, behind the payload
    size_t size = 0;
};

// Nothing when `bytes` don't hold the whole header yet.
Result<std::optional<Header>> read_header(Bytes bytes) {
    if (bytes.size() < kPrefix) return std::nullopt;
    if (bytes[0] != 0) return fail(ErrorKind::InvalidData, "compressed gRPC message");
    const uint64_t length = big_endian<uint32_t>(bytes.subspan(1, 4));
    if (length == 0) return Header{.size = kPrefix};
    if (bytes.size() == kPrefix) return std::nullopt;
    if (bytes[kPrefix] != kPayloadKey)
        return fail(ErrorKind::InvalidData, "unexpected protobuf tag in gRPC message");
    uint64_t payload = 0;
    for (size_t i = 0;; ++i) {
        const size_t at = kPrefix + 1 + i;
        if (1 + i >= length)
            return fail(ErrorKind::InvalidData, "gRPC message ends inside its length");
        if (i == kLongestNumber) return fail(ErrorKind::InvalidData, "invalid length");
        if (at >= bytes.size()) return std::nullopt;
        payload |= uint64_t(bytes[at] & 0x7f) << (7 * i);
        if (bytes[at] & 0x80) continue;
        const uint64_t left = length - 2 - i;
        if (payload > left) return fail(ErrorKind::InvalidData, "invalid length");
        return Header{payload, left - payload, at + 1};
    }
}

}  // namespace

Task<Result<bool>> GrpcStream::next_message() {
    Bytes bytes = reader_.buffered();
    for (;;) {
        if (const auto header = CO_TRY(read_header(bytes))) {
            reader_.consume(header->size);
            payload_ = header->payload;
            skipped_ = header->rest;
            co_return true;
        }
        auto more = co_await reader_.more();
        if (!more && more.error().kind == ErrorKind::UnexpectedEof && reader_.buffered().empty())
            co_return false;
        bytes = CO_TRY(std::move(more));
    }
}

Task<Result<Buffer>> GrpcStream::read() {
    for (;;) {
        uint64_t& left = payload_ > 0 ? payload_ : skipped_;
        if (left == 0) {
            if (!CO_TRY(co_await next_message())) co_return Buffer();
            continue;
        }
        Buffer data = CO_TRY(co_await reader_.read(size_t(std::min<uint64_t>(left, SIZE_MAX))));
        if (data.empty()) co_return fail(ErrorKind::UnexpectedEof);
        left -= data.size();
        if (&left == &payload_) co_return data;
    }
}

Task<Result<>> GrpcStream::write(Bytes data) {
    co_return co_await write_buffer(Buffer::copy_of(data, kLongestHeader));
}

Task<Result<>> GrpcStream::write_buffer(Buffer buffer) {
    if (buffer.empty()) co_return Result<>{};
    std::array<uint8_t, kLongestHeader> header{};
    size_t size = kPrefix;
    header[size++] = kPayloadKey;
    for (size_t left = buffer.size(); size == kPrefix + 1 || left > 0; left >>= 7)
        header[size++] = uint8_t(left & 0x7f) | (left > 0x7f ? 0x80 : 0);
    write_big_endian(buffer.size() + size - kPrefix, std::span(header).subspan(1, 4));
    auto room = buffer.prepend(size);
    if (room.empty()) {
        buffer = Buffer::copy_of(buffer.data(), size);
        room = buffer.prepend(size);
    }
    std::copy_n(header.begin(), size, room.begin());
    co_return co_await below_->write_buffer(std::move(buffer));
}

}  // namespace torvale
