#include "tailnet-node/segments.h"

#include <algorithm>

#include "base/big_endian.h"
#include "netstack/checksum.h"
#include "netstack/ip.h"
#include "tailnet-node/sealing.h"

namespace torvale::tailnet {
namespace {

constexpr size_t kTcpHeader = 20;
constexpr uint8_t kFin = 0x01;
constexpr uint8_t kPush = 0x08;
constexpr uint8_t kWindowReduced = 0x80;

void write_ip_size(std::span<uint8_t> packet, bool is_v4) {
    if (!is_v4) return write_big_endian(packet.size() - 40, packet.subspan(4, 2));
    const auto header = packet.first(size_t{4} * (packet[0] & 15));
    write_big_endian(packet.size(), header.subspan(2, 2));
    write_big_endian(0, header.subspan(10, 2));
    netstack::Checksum sum;
    sum.add(header);
    write_big_endian(sum.value(), header.subspan(10, 2));
}

}  // namespace

void cut_segments(Bytes packet, size_t segment_size, std::vector<Buffer>& out) {
    const auto read = netstack::read_ip(packet);
    const auto* whole = std::get_if<netstack::IpPacket>(&read);
    if (!whole || whole->protocol != netstack::kTcp || whole->payload.size() < kTcpHeader) return;
    const size_t ip_header = size_t(whole->payload.data() - packet.data());
    const size_t tcp_header = size_t{4} * (whole->payload[12] >> 4);
    if (tcp_header < kTcpHeader || tcp_header > whole->payload.size()) return;
    const Bytes headers = packet.first(ip_header + tcp_header);
    const Bytes payload = whole->payload.subspan(tcp_header);
    const auto sequence = big_endian<uint32_t>(whole->payload.subspan(4, 4));

    size_t done = 0;
    do {
        const size_t size = std::min(segment_size, payload.size() - done);
        Buffer segment = Buffer::take(headers.size() + size, Seal::kHeadSize, Seal::kTagSize);
        std::ranges::copy(headers, segment.append(headers.size()).begin());
        std::ranges::copy(payload.subspan(done, size), segment.append(size).begin());
        const auto bytes = segment.mutable_data();
        write_ip_size(bytes, whole->source.is_v4());

        const auto tcp = bytes.subspan(ip_header);
        write_big_endian(uint32_t(sequence + done), tcp.subspan(4, 4));
        if (done > 0) tcp[13] &= uint8_t(~kWindowReduced);
        done += size;
        if (done < payload.size()) tcp[13] = tcp[13] & uint8_t(~(kFin | kPush));
        write_big_endian(0, tcp.subspan(16, 2));
        netstack::Checksum sum;
        sum.add_pseudo_header(whole->source, whole->destination, netstack::kTcp, tcp.size());
        sum.add(tcp);
        write_big_endian(sum.value(), tcp.subspan(16, 2));
        out.push_back(std::move(segment));
    } while (done < payload.size());
}

}  // namespace torvale::tailnet
