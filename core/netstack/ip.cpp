#include "netstack/ip.h"

#include <algorithm>

#include "base/big_endian.h"
#include "netstack/checksum.h"

namespace torvale::netstack {
namespace {

constexpr uint8_t kIpv6Fragment = 44;

bool is_usable_v4(Bytes source, Bytes destination) {
    const auto is_multicast = [](Bytes address) { return address[0] >> 4 == 14; };
    const uint32_t to = big_endian<uint32_t>(destination);
    return big_endian<uint32_t>(source) != 0 && to != 0 && !is_multicast(source) &&
           !is_multicast(destination) && to >> 16 != 0xA9FE && destination[0] != 127 &&
           to != 0xFFFFFFFF;
}

bool is_usable_v6(Bytes source, Bytes destination) {
    static constexpr uint8_t kMapped[12] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF};
    static constexpr uint8_t kLoopback[16] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1};
    const auto is_unspecified = [](Bytes address) {
        return std::ranges::all_of(address, [](uint8_t byte) { return byte == 0; });
    };
    const auto is_mapped = [](Bytes address) {
        return std::ranges::equal(address.first(12), kMapped);
    };
    const bool is_link_local = destination[0] == 0xFE && (destination[1] & 0xC0) == 0x80;
    return source[0] != 0xFF && destination[0] != 0xFF && !is_unspecified(source) &&
           !is_unspecified(destination) && !is_link_local &&
           !std::ranges::equal(destination, kLoopback) && !is_mapped(source) &&
           !is_mapped(destination);
}

std::variant<Unusable, IpPacket, IpFragment> read_v4(Bytes packet) {
    if (packet.size() < 20) return Unusable::Malformed;
    const size_t length = big_endian<uint16_t>(packet.subspan(2, 2));
    const size_t header_size = (packet[0] & 15) * size_t{4};
    if (packet.size() < length || header_size < 20 || header_size > length)
        return Unusable::Malformed;
    packet = packet.first(length);
    const Bytes header = packet.first(header_size);
    Checksum sum;
    sum.add(header);
    if (sum.folded() != 0xFFFF) return Unusable::BadChecksum;
    const Bytes source = header.subspan(12, 4);
    const Bytes destination = header.subspan(16, 4);
    if (!is_usable_v4(source, destination)) return Unusable::BadAddress;

    const uint8_t protocol = header[9];
    const Bytes payload = packet.subspan(header_size);
    const uint16_t place = big_endian<uint16_t>(header.subspan(6, 2));
    if (place & 0x3FFF)
        return IpFragment{protocol,
                          (place & 0x2000) != 0,
                          IpAddress::from_bytes(source),
                          IpAddress::from_bytes(destination),
                          big_endian<uint16_t>(header.subspan(4, 2)),
                          (place & 0x1FFF) * size_t{8},
                          header,
                          payload};
    if (protocol != kTcp && protocol != kUdp && protocol != kIcmp) return Unusable::UnknownProtocol;
    return IpPacket{protocol,
                    static_cast<uint8_t>(header[1] >> 2),
                    IpAddress::from_bytes(source),
                    IpAddress::from_bytes(destination),
                    packet,
                    payload};
}

std::variant<Unusable, IpPacket, IpFragment> read_v6(Bytes packet) {
    if (packet.size() < 40) return Unusable::Malformed;
    const size_t length = big_endian<uint16_t>(packet.subspan(4, 2));
    if (packet.size() < 40 + length) return Unusable::Malformed;
    packet = packet.first(40 + length);
    const Bytes source = packet.subspan(8, 16);
    const Bytes destination = packet.subspan(24, 16);
    if (!is_usable_v6(source, destination)) return Unusable::BadAddress;

    const uint8_t next = packet[6];
    if (next == kIpv6Fragment) {
        if (length < 8) return Unusable::Malformed;
        const uint16_t place = big_endian<uint16_t>(packet.subspan(42, 2));
        return IpFragment{packet[40],
                          (place & 1) != 0,
                          IpAddress::from_bytes(source),
                          IpAddress::from_bytes(destination),
                          big_endian<uint32_t>(packet.subspan(44, 4)),
                          place & size_t{0xFFF8},
                          packet.first(40),
                          packet.subspan(48)};
    }
    if (next != kTcp && next != kUdp && next != kIcmpV6) return Unusable::UnknownProtocol;
    return IpPacket{next,
                    static_cast<uint8_t>((packet[0] & 15) << 2 | packet[1] >> 6),
                    IpAddress::from_bytes(source),
                    IpAddress::from_bytes(destination),
                    packet,
                    packet.subspan(40)};
}

}  // namespace

std::variant<Unusable, IpPacket, IpFragment> read_ip(Bytes packet) {
    const int version = packet.empty() ? 0 : packet[0] >> 4;
    if (version == 4) return read_v4(packet);
    if (version == 6) return read_v6(packet);
    return Unusable::Malformed;
}

void write_ip_header(std::span<uint8_t> out, const IpAddress& source, const IpAddress& destination,
                     uint8_t protocol, size_t payload_size) {
    constexpr uint8_t kHops = 64;
    std::ranges::fill(out.first(ip_header_size(source)), 0);
    if (source.is_v4()) {
        out[0] = 0x45;
        write_big_endian(20 + payload_size, out.subspan(2, 2));
        out[6] = 0x40;  // don't fragment
        out[8] = kHops;
        out[9] = protocol;
        std::ranges::copy(source.octets(), out.begin() + 12);
        std::ranges::copy(destination.octets(), out.begin() + 16);
        Checksum sum;
        sum.add(out.first(20));
        write_big_endian(sum.value(), out.subspan(10, 2));
    } else {
        out[0] = 0x60;
        write_big_endian(payload_size, out.subspan(4, 2));
        out[6] = protocol;
        out[7] = kHops;
        std::ranges::copy(source.octets(), out.begin() + 8);
        std::ranges::copy(destination.octets(), out.begin() + 24);
    }
}

}  // namespace torvale::netstack
