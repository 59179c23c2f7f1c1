#include "netstack/icmp.h"

#include <algorithm>
#include <array>

#include "base/big_endian.h"
#include "netstack/checksum.h"

namespace torvale::netstack {
namespace {

// The kind of error that ends a connection attempt; absent for messages that
// aren't errors.
std::optional<ErrorKind> complaint_kind(bool is_v4, uint8_t type, uint8_t code) {
    using enum ErrorKind;
    const bool is_unreachable = type == (is_v4 ? 3 : 1);
    if (is_unreachable) {
        if (code == (is_v4 ? 3 : 4)) return ConnectionRefused;
        if (is_v4 ? code == 9 || code == 10 : code == 1) return PermissionDenied;
        return is_v4 && code == 2 ? Other : Unreachable;
    }
    if (type == (is_v4 ? 11 : 3)) return Unreachable;  // it went too far
    if (type == (is_v4 ? 12 : 4)) return Other;        // its header was not understood
    return {};
}

}  // namespace

bool is_echo_request(const IpPacket& packet) {
    const bool is_v4 = packet.protocol == kIcmp;
    return (is_v4 || packet.protocol == kIcmpV6) && packet.payload.size() >= 8 &&
           packet.payload[0] == (is_v4 ? 8 : 128) && packet.payload[1] == 0;
}

bool has_right_icmp_checksum(const IpPacket& packet) {
    Checksum sum;
    if (packet.protocol == kIcmpV6)
        sum.add_pseudo_header(packet.source, packet.destination, kIcmpV6, packet.payload.size());
    sum.add(packet.payload);
    return sum.folded() == 0xFFFF;
}

bool answer_echo(const IpPacket& request, Link& link) {
    if (!is_echo_request(request) || !has_right_icmp_checksum(request)) return false;
    const size_t ip_size = ip_header_size(request.source);
    std::array<uint8_t, 44> buffer;
    const std::span header = std::span(buffer).first(ip_size + 4);
    write_ip_header(header, request.destination, request.source, request.protocol,
                    request.payload.size());
    const std::span icmp = header.subspan(ip_size);
    std::ranges::fill(icmp, 0);
    icmp[0] = request.protocol == kIcmpV6 ? 129 : 0;
    const Bytes rest = request.payload.subspan(icmp.size());
    Checksum sum;
    if (request.protocol == kIcmpV6)
        sum.add_pseudo_header(request.destination, request.source, kIcmpV6, request.payload.size());
    sum.add(icmp);
    sum.add(rest);
    write_big_endian(sum.value(), icmp.subspan(2, 2));
    const std::array<Bytes, 2> pieces{header, rest};
    return link.send({pieces,
                      header.size() + rest.size(),
                      request.protocol,
                      static_cast<uint8_t>(ip_size),
                      static_cast<uint8_t>(header.size()),
                      {}});
}

std::optional<TcpComplaint> read_tcp_complaint(const IpPacket& packet) {
    const bool is_v4 = packet.protocol == kIcmp;
    if (packet.payload.size() < 8 + (is_v4 ? size_t{28} : size_t{48})) return {};
    const uint8_t type = packet.payload[0];
    const uint8_t code = packet.payload[1];
    const Bytes quoted = packet.payload.subspan(8);
    const size_t ip_size = is_v4 ? (quoted[0] & 15) * size_t{4} : 40;
    const bool is_tcp = quoted[0] >> 4 == (is_v4 ? 4 : 6) && quoted[is_v4 ? 9 : 6] == kTcp;
    if (!is_tcp || ip_size < 20 || quoted.size() < ip_size + 8) return {};

    TcpComplaint complaint;
    if (is_v4 ? type == 3 && code == 4 : type == 2)
        complaint.mtu = big_endian<uint32_t>(packet.payload.subspan(is_v4 ? 6 : 4, is_v4 ? 2 : 4));
    else if (const auto kind = complaint_kind(is_v4, type, code))
        complaint.kind = *kind;
    else
        return {};
    const size_t address_size = is_v4 ? 4 : 16;
    const Bytes addresses = quoted.subspan(is_v4 ? 12 : 8, 2 * address_size);
    const Bytes tcp = quoted.subspan(ip_size);
    complaint.source = {IpAddress::from_bytes(addresses.first(address_size)),
                        big_endian<uint16_t>(tcp.first(2))};
    complaint.destination = {IpAddress::from_bytes(addresses.last(address_size)),
                             big_endian<uint16_t>(tcp.subspan(2, 2))};
    complaint.sequence = big_endian<uint32_t>(tcp.subspan(4, 4));
    return complaint;
}

}  // namespace torvale::netstack
