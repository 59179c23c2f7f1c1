#include "proxy/openvpn/control_packet.h"

#include <algorithm>

#include "base/big_endian.h"

namespace torvale::openvpn {
namespace {

void append_number(std::vector<uint8_t>& out, uint32_t number) {
    out.resize(out.size() + sizeof number);
    write_big_endian(number, std::span(out).last(sizeof number));
}

bool is_control(Opcode opcode) {
    const auto number = uint8_t(opcode);
    return number >= 1 && number <= 11 && opcode != Opcode::Data && opcode != Opcode::DataWithPeer;
}

}  // namespace

std::array<uint8_t, ControlPacket::kHeaderSize> ControlPacket::header() const {
    std::array<uint8_t, kHeaderSize> header{first_byte_of(opcode, key_id)};
    std::ranges::copy(session, header.begin() + 1);
    return header;
}

std::vector<uint8_t> ControlPacket::body() const {
    std::vector<uint8_t> body{uint8_t(acks.size())};
    for (const uint32_t ack : acks)
        append_number(body, ack);
    if (!acks.empty()) body.insert(body.end(), receiver.begin(), receiver.end());
    if (opcode == Opcode::Ack) return body;
    append_number(body, number);
    body.insert(body.end(), payload.begin(), payload.end());
    return body;
}

std::optional<ControlPacket> ControlPacket::parse(Bytes header, Bytes body) {
    ControlPacket packet{.opcode = opcode_of(header[0]), .key_id = key_id_of(header[0])};
    if (!is_control(packet.opcode) || body.empty() || body[0] > kMostAcks) return {};
    std::ranges::copy(header.subspan(1, packet.session.size()), packet.session.begin());
    const size_t acks = body[0];
    body = body.subspan(1);
    if (acks) {
        if (body.size() < 4 * acks + packet.receiver.size()) return {};
        for (size_t i = 0; i < acks; ++i)
            packet.acks.push_back(big_endian<uint32_t>(body.subspan(4 * i, 4)));
        body = body.subspan(4 * acks);
        std::ranges::copy(body.first(packet.receiver.size()), packet.receiver.begin());
        body = body.subspan(packet.receiver.size());
    }
    if (packet.opcode == Opcode::Ack) {
        if (!body.empty()) return {};
        return packet;
    }
    if (body.size() < 4) return {};
    packet.number = big_endian<uint32_t>(body.first(4));
    packet.payload.assign(body.begin() + 4, body.end());
    return packet;
}

}  // namespace torvale::openvpn
