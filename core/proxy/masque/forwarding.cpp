#include "proxy/masque/forwarding.h"

#include <algorithm>

#include "base/big_endian.h"
#include "netstack/checksum.h"
#include "netstack/ip.h"

namespace torvale::masque {
namespace {

bool is_v4(Bytes packet) {
    return packet.size() >= 20 && packet[0] >> 4 == 4;
}
bool is_v6(Bytes packet) {
    return packet.size() >= 40 && packet[0] >> 4 == 6;
}

}  // namespace

bool count_hop(std::span<uint8_t> packet) {
    if (is_v6(packet)) {
        if (packet[7] <= 1) return false;
        --packet[7];
        return true;
    }
    if (!is_v4(packet) || packet[8] <= 1) return false;
    const size_t header = (packet[0] & 15) * size_t{4};
    if (header < 20 || header > packet.size()) return false;
    --packet[8];
    const auto sum = packet.subspan(10, 2);
    write_big_endian(0, sum);
    netstack::Checksum checksum;
    checksum.add(packet.first(header));
    write_big_endian(checksum.value(), sum);
    return true;
}

std::vector<uint8_t> too_long(Bytes packet, size_t mtu) {
    constexpr size_t kMessage = 8;  // before the quoted packet
    constexpr size_t kLongest = 1280;
    if (!is_v4(packet) && !is_v6(packet)) return {};
    const bool is_old = is_v4(packet);
    const size_t ip_size = is_old ? 20 : 40;
    const size_t quoted = std::min(
        packet.size(), is_old ? (packet[0] & 15) * size_t{4} + 8 : kLongest - ip_size - kMessage);
    const Bytes addresses = packet.subspan(is_old ? 12 : 8);
    const size_t address = is_old ? 4 : 16;
    const IpAddress sender = IpAddress::from_bytes(addresses.first(address));
    const IpAddress receiver = IpAddress::from_bytes(addresses.subspan(address, address));
    const uint8_t protocol = is_old ? netstack::kIcmp : netstack::kIcmpV6;

    std::vector<uint8_t> answer(ip_size + kMessage + quoted);
    netstack::write_ip_header(answer, receiver, sender, protocol, kMessage + quoted);
    const auto message = std::span(answer).subspan(ip_size);
    message[0] = is_old ? 3 : 2;
    message[1] = is_old ? 4 : 0;
    if (is_old)
        write_big_endian(std::min<size_t>(mtu, UINT16_MAX), message.subspan(6, 2));
    else
        write_big_endian(std::min<size_t>(mtu, UINT32_MAX), message.subspan(4, 4));
    std::ranges::copy(packet.first(quoted), message.begin() + kMessage);
    netstack::Checksum checksum;
    if (!is_old) checksum.add_pseudo_header(receiver, sender, protocol, message.size());
    checksum.add(message);
    write_big_endian(checksum.value(), message.subspan(2, 2));
    return answer;
}

}  // namespace torvale::masque
