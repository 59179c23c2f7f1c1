#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "base/bytes.h"
#include "netstack/ip.h"

namespace torvale::netstack {

// A packet that leaves the stack. It lies in pieces, so that a device can
// gather them without another copy; the first one holds all headers.
struct OutPacket {
    // One more than the datagrams that the kernel makes of a packet.
    static constexpr size_t kMostPieces = 65;

    std::span<const Bytes> pieces;
    size_t size;  // of all pieces
    uint8_t protocol;
    uint8_t ip_header_size;
    uint8_t header_size;  // of IP and transport together
    Offload offload;
};

// Where a stack's packets go: a network device or a tunnel.
class Link {
  public:
    virtual ~Link() = default;

    // Takes the packet or copies it before it returns. False: there is no room.
    // The stack keeps what it wanted to send and tries again when it is served
    // next, so serve it when there is.
    virtual bool send(const OutPacket& packet) = 0;
};

// What a link takes off the stack's hands.
struct LinkAbilities {
    bool checksums = false;
    bool tcp_segments = false;  // cuts large TCP packets; implies checksums
    bool udp_segments = false;  // the same for runs of equally long datagrams
};

// The header before each packet of a device that offloads (`IFF_VNET_HDR`), in
// this machine's byte order.
inline constexpr size_t kVirtioHeaderSize = 10;
Offload read_virtio_header(std::span<const uint8_t, kVirtioHeaderSize> header);
std::array<uint8_t, kVirtioHeaderSize> virtio_header(const OutPacket& packet);

}  // namespace torvale::netstack
