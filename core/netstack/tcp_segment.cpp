#include "netstack/tcp_segment.h"

#include <algorithm>

#include "base/big_endian.h"

namespace torvale::netstack {
namespace {

enum Option : uint8_t {
    End = 0,
    Nothing = 1,
    MostPayload = 2,
    WindowShift = 3,
    TakesSacks = 4,
    Sacks = 5,
    Timestamps = 8,
};

constexpr uint8_t kMostShift = 14;

void read_option(uint8_t kind, Bytes value, TcpSegment& segment) {
    if (kind == MostPayload && value.size() == 2)
        segment.most_payload = big_endian<uint16_t>(value);
    if (kind == WindowShift && value.size() == 1)
        segment.window_shift = std::min(value[0], kMostShift);
    if (kind == TakesSacks && value.empty()) segment.takes_sacks = true;
    if (kind == Timestamps && value.size() == 8)
        segment.timestamps = {big_endian<uint32_t>(value.first(4)),
                              big_endian<uint32_t>(value.last(4))};
    if (kind != Sacks) return;
    segment.sack_count = static_cast<uint8_t>(std::min(value.size() / 8, segment.sacks.size()));
    for (size_t i = 0; i < segment.sack_count; ++i)
        segment.sacks[i] = {big_endian<uint32_t>(value.subspan(8 * i, 4)),
                            big_endian<uint32_t>(value.subspan(8 * i + 4, 4))};
}

}  // namespace

std::optional<TcpSegment> TcpSegment::read(Bytes message) {
    if (message.size() < 20) return {};
    const size_t header_size = (message[12] >> 4) * size_t{4};
    if (header_size < 20 || header_size > message.size()) return {};
    TcpSegment segment{
        .source_port = big_endian<uint16_t>(message.first(2)),
        .destination_port = big_endian<uint16_t>(message.subspan(2, 2)),
        .sequence = big_endian<uint32_t>(message.subspan(4, 4)),
        .acknowledgement = big_endian<uint32_t>(message.subspan(8, 4)),
        .flags = static_cast<uint8_t>(message[13] & 0x3F),
        .window = big_endian<uint16_t>(message.subspan(14, 2)),
        .payload = message.subspan(header_size),
    };
    Bytes options = message.subspan(20, header_size - 20);
    while (!options.empty() && options[0] != End) {
        if (options[0] == Nothing) {
            options = options.subspan(1);
            continue;
        }
        if (options.size() < 2 || options[1] < 2 || options[1] > options.size()) break;
        read_option(options[0], options.subspan(2, options[1] - size_t{2}), segment);
        options = options.subspan(options[1]);
    }
    return segment;
}

size_t TcpSegment::header_size() const {
    return 20 + (most_payload ? 4 : 0) + (takes_sacks ? 4 : 0) + (timestamps ? 12 : 0) +
           (window_shift ? 4 : 0) + (sack_count ? 4 + size_t{8} * sack_count : 0);
}

size_t TcpSegment::write_header(std::span<uint8_t, kMostHeader> out) const {
    size_t size = 0;
    const auto put = [&](uint32_t number) {
        write_big_endian(number, out.subspan(size, 4));
        size += 4;
    };
    put(uint32_t{source_port} << 16 | destination_port);
    put(sequence);
    put(acknowledgement);
    put(static_cast<uint32_t>(header_size() / 4) << 28 | uint32_t{flags} << 16 | window);
    put(0);
    if (most_payload) put(0x02040000 | *most_payload);
    if (takes_sacks) put(0x01010402);
    if (timestamps) {
        put(0x0101080A);
        put(timestamps->value);
        put(timestamps->echo);
    }
    if (window_shift) put(0x01030300 | *window_shift);
    if (sack_count) put(0x01010500 | (2 + 8 * sack_count));
    for (size_t i = 0; i < sack_count; ++i) {
        put(sacks[i].begin);
        put(sacks[i].end);
    }
    return size;
}

}  // namespace torvale::netstack
