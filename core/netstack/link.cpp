#include "netstack/link.h"

#include <bit>
#include <cstring>

namespace torvale::netstack {

namespace {

// As <linux/virtio_net.h> has it, which no C++ compiler reads.
struct VirtioHeader {
    uint8_t flags;
    uint8_t segments;
    uint16_t header_size;
    uint16_t segment_size;
    uint16_t checksum_start;
    uint16_t checksum_offset;
};
static_assert(sizeof(VirtioHeader) == kVirtioHeaderSize);

constexpr uint8_t kNeedsChecksum = 1;
constexpr uint8_t kHasRightChecksum = 2;

constexpr uint8_t kTcpV4Segments = 1;
constexpr uint8_t kTcpV6Segments = 4;
constexpr uint8_t kUdpSegments = 5;

}  // namespace

Offload read_virtio_header(std::span<const uint8_t, kVirtioHeaderSize> bytes) {
    VirtioHeader header;
    std::memcpy(&header, bytes.data(), bytes.size());
    return {(header.flags & (kNeedsChecksum | kHasRightChecksum)) != 0,
            header.segments ? header.segment_size : uint16_t{0}};
}

std::array<uint8_t, kVirtioHeaderSize> virtio_header(const OutPacket& packet) {
    VirtioHeader header{};
    if (packet.offload.checksum) {
        header.flags = kNeedsChecksum;
        header.checksum_start = packet.ip_header_size;
        header.checksum_offset = packet.protocol == kTcp ? 16 : 6;
    }
    if (packet.offload.segment_size) {
        header.segments = packet.protocol == kUdp       ? kUdpSegments
                          : packet.ip_header_size == 20 ? kTcpV4Segments
                                                        : kTcpV6Segments;
        header.segment_size = packet.offload.segment_size;
        header.header_size = packet.header_size;
    }
    return std::bit_cast<std::array<uint8_t, kVirtioHeaderSize>>(header);
}

}  // namespace torvale::netstack
