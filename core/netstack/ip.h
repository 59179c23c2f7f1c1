#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <variant>

#include "base/address.h"
#include "base/bytes.h"

namespace torvale::netstack {

inline constexpr uint8_t kIcmp = 1;
inline constexpr uint8_t kTcp = 6;
inline constexpr uint8_t kUdp = 17;
inline constexpr uint8_t kIcmpV6 = 58;

// What a device does for a packet on its way out, and has done for one that
// came in.
struct Offload {
    // In: the device vouches for the transport's checksum, or nobody has computed
    // one yet. Out: the field holds the sum of the pseudo-header, and the device
    // completes it.
    bool checksum = false;

    // The packet stands for many that have this much payload each, the last one
    // maybe less. 0: it is just one.
    uint16_t segment_size = 0;
};

struct IpPacket {
    uint8_t protocol;  // one of the four above
    uint8_t dscp;
    IpAddress source;
    IpAddress destination;
    Bytes whole;
    Bytes payload;  // what follows the IP header
};

struct IpFragment {
    uint8_t protocol;
    bool more_follow;
    IpAddress source;
    IpAddress destination;
    uint32_t id;
    size_t offset;
    Bytes header;
    Bytes data;
};

enum class Unusable : uint8_t { Malformed, BadChecksum, UnknownProtocol, BadAddress };

// Reads one packet as it came from the link. It points into `packet`.
std::variant<Unusable, IpPacket, IpFragment> read_ip(Bytes packet);

constexpr size_t ip_header_size(IpAddress::Family family) {
    return family == IpAddress::Family::V4 ? 20 : 40;
}
constexpr size_t ip_header_size(const IpAddress& address) {
    return ip_header_size(address.family);
}

// Writes the header of a packet with this much payload at the start of `out`,
// which must have room for it. Both addresses are of one family.
void write_ip_header(std::span<uint8_t> out, const IpAddress& source, const IpAddress& destination,
                     uint8_t protocol, size_t payload_size);

// The largest payload that a packet's length field can tell.
constexpr size_t most_ip_payload(const IpAddress& address) {
    return address.is_v4() ? 65535 - 20 : 65535;
}

}  // namespace torvale::netstack
