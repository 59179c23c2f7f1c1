#include "transport/websocket_frame.h"

#include <algorithm>

#include "base/big_endian.h"
#include "base/random.h"

namespace torvale::websocket {
namespace {

constexpr uint8_t kFinal = 0x80;
constexpr uint8_t kMasked = 0x80;
constexpr uint8_t kLength16 = 126;
constexpr uint8_t kLength64 = 127;

}  // namespace

Result<std::optional<FrameHeader>> read_frame_header(Bytes bytes) {
    if (bytes.size() < 2) return std::nullopt;
    const uint8_t short_length = bytes[1] & 0x7f;
    const size_t length_size = short_length == kLength16 ? 2 : short_length == kLength64 ? 8 : 0;
    const bool is_masked = bytes[1] & kMasked;
    FrameHeader header{.opcode = Opcode(bytes[0] & 0x0f)};
    header.size = 2 + length_size + (is_masked ? 4 : 0);
    if (bytes.size() < header.size) return std::nullopt;

    header.length =
        length_size ? big_endian<uint64_t>(bytes.subspan(2, length_size)) : short_length;
    if (length_size == 8 && bytes[2] & 0x80)
        return fail(ErrorKind::InvalidData, "frame length has the high bit set");
    if (header.is_control() && header.length > kLongestControl)
        return fail(ErrorKind::InvalidData, "oversized control frame");
    if (is_masked) {
        header.mask.emplace();
        std::ranges::copy(bytes.subspan(header.size - 4, 4), header.mask->begin());
    }
    return header;
}

void apply_mask(const MaskKey& key, uint64_t offset, std::span<uint8_t> bytes) {
    std::array<uint8_t, 64> turned;  // so many bytes at a time are a few operations
    for (size_t i = 0; i < turned.size(); ++i)
        turned[i] = key[(offset + i) % key.size()];
    for (; bytes.size() >= turned.size(); bytes = bytes.subspan(turned.size()))
        for (size_t i = 0; i < turned.size(); ++i)
            bytes[i] ^= turned[i];
    for (size_t i = 0; i < bytes.size(); ++i)
        bytes[i] ^= turned[i];
}

Buffer make_frame(Opcode opcode, Buffer payload, Role role) {
    const size_t length = payload.size();
    std::array<uint8_t, kLongestHeader> header{uint8_t(kFinal | uint8_t(opcode))};
    size_t size = 2;
    if (length <= kLongestControl) {
        header[1] = uint8_t(length);
    } else {
        const size_t length_size = length <= 0xffff ? 2 : 8;
        header[1] = length_size == 2 ? kLength16 : kLength64;
        write_big_endian(length, std::span(header).subspan(size, length_size));
        size += length_size;
    }
    if (role == Role::Client) {
        MaskKey key;
        fill_random(key);
        header[1] |= kMasked;
        std::ranges::copy(key, header.begin() + size);
        size += key.size();
        apply_mask(key, 0, payload.mutable_data());
    }
    auto room = payload.prepend(size);
    if (room.empty()) {
        payload = Buffer::copy_of(payload.data(), size);
        room = payload.prepend(size);
    }
    std::copy_n(header.begin(), size, room.begin());
    return payload;
}

}  // namespace torvale::websocket
