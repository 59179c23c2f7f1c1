#include "netstack/udp.h"

#include <algorithm>
#include <array>

#include "base/big_endian.h"
#include "netstack/checksum.h"
#include "netstack/fragments.h"

namespace torvale::netstack {
namespace {

constexpr size_t kHeaderSize = 8;
constexpr size_t kMostTogether = OutPacket::kMostPieces - 1;

}  // namespace

void UdpPacket::append_to(DatagramBatch& batch, const Address& peer) const {
    Bytes left = payload;
    do {
        const size_t size =
            segment_size ? std::min<size_t>(segment_size, left.size()) : left.size();
        batch.push_back({Buffer::copy_of(left.first(size), Buffer::kDatagramHeadRoom), peer});
        left = left.subspan(size);
    } while (!left.empty());
}

std::variant<Unusable, UdpPacket> read_udp(const IpPacket& packet, Offload offload) {
    const Bytes message = packet.payload;
    if (message.size() < kHeaderSize) return Unusable::Malformed;
    // The kernel leaves the length of a large packet open.
    const size_t length =
        offload.segment_size ? message.size() : big_endian<uint16_t>(message.subspan(4, 2));
    if (length < kHeaderSize || length > message.size()) return Unusable::Malformed;
    const bool has_checksum = message[6] != 0 || message[7] != 0 || !packet.source.is_v4();
    if (has_checksum && !offload.checksum) {
        Checksum sum;
        sum.add_pseudo_header(packet.source, packet.destination, kUdp, length);
        sum.add(message.first(length));
        if (sum.folded() != 0xFFFF) return Unusable::BadChecksum;
    }
    return UdpPacket{{packet.source, big_endian<uint16_t>(message.first(2))},
                     {packet.destination, big_endian<uint16_t>(message.subspan(2, 2))},
                     packet.dscp,
                     message.first(length).subspan(kHeaderSize),
                     offload.segment_size};
}

size_t UdpSender::send(const SocketAddress& source, const SocketAddress& destination,
                       std::span<const Datagram> datagrams) {
    const size_t most = most_ip_payload(source.ip) - kHeaderSize;
    size_t sent = 0;
    while (sent < datagrams.size()) {
        const size_t count = run_length(datagrams.subspan(sent), most);
        const bool fits = datagrams[sent].data.size() <= most;
        if (fits && !send_run(source, destination, datagrams.subspan(sent, count))) break;
        sent += count;
    }
    return sent;
}

// Equally long ones, of which the last may be shorter, can leave as one packet.
size_t UdpSender::run_length(std::span<const Datagram> datagrams, size_t most) const {
    const size_t size = datagrams[0].data.size();
    if (!abilities_.udp_segments || size == 0 || size + kHeaderSize + 40 > mtu_) return 1;
    size_t count = 1;
    size_t total = size;
    while (count < std::min(datagrams.size(), kMostTogether)) {
        const size_t next = datagrams[count].data.size();
        if (next == 0 || next > size || total + next > most) break;
        total += next;
        ++count;
        if (next < size) break;
    }
    return count;
}

bool UdpSender::send_run(const SocketAddress& source, const SocketAddress& destination,
                         std::span<const Datagram> run) {
    std::array<Bytes, OutPacket::kMostPieces> pieces;
    size_t payload = 0;
    for (size_t i = 0; i < run.size(); ++i) {
        pieces[1 + i] = run[i].data.data();
        payload += pieces[1 + i].size();
    }
    const size_t ip_size = ip_header_size(source.ip);
    const size_t size = ip_size + kHeaderSize + payload;
    const bool is_whole = run.size() > 1 || size <= mtu_;

    std::array<uint8_t, 48> buffer;
    const std::span header = std::span(buffer).first(ip_size + kHeaderSize);
    write_ip_header(header, source.ip, destination.ip, kUdp, kHeaderSize + payload);
    const std::span udp = header.subspan(ip_size);
    write_big_endian(source.port, udp.first(2));
    write_big_endian(destination.port, udp.subspan(2, 2));
    write_big_endian(kHeaderSize + payload, udp.subspan(4, 2));
    write_big_endian(0, udp.subspan(6, 2));
    pieces[0] = header;

    const bool offloads = is_whole && abilities_.checksums;
    Checksum sum;
    sum.add_pseudo_header(source.ip, destination.ip, kUdp, kHeaderSize + payload);
    if (!offloads) {
        sum.add(udp);
        for (const Bytes piece : std::span(pieces).subspan(1, run.size()))
            sum.add(piece);
    }
    const uint16_t value = offloads ? sum.folded() : sum.value();
    write_big_endian(value == 0 ? uint16_t{0xFFFF} : value, udp.subspan(6, 2));

    if (is_whole) {
        const auto segment = static_cast<uint16_t>(run.size() > 1 ? pieces[1].size() : 0);
        return link_.send({std::span(pieces).first(1 + run.size()),
                           size,
                           kUdp,
                           static_cast<uint8_t>(ip_size),
                           static_cast<uint8_t>(header.size()),
                           {offloads, segment}});
    }
    std::vector<uint8_t> whole(header.begin(), header.end());
    whole.insert(whole.end(), pieces[1].begin(), pieces[1].end());
    return send_in_fragments(whole, mtu_, ++last_id_, link_);
}

}  // namespace torvale::netstack
