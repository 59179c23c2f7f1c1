#include "netstack/icmp.h"

#include <algorithm>
#include <array>

#include "base/big_endian.h"
#include "netstack/checksum.h"

namespace torvale::netstack {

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

}  // namespace torvale::netstack
