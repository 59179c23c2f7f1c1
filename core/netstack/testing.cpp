#include "netstack/testing.h"
#include "netstack/tcp_segment.h"

#include <algorithm>
#include <stdexcept>

namespace torvale::netstack::testing {

bool End::send(const OutPacket& packet) {
    if (room == 0) return false;
    if (room != SIZE_MAX) --room;
    ++sent;
    wire_.carry(other, packet);
    return true;
}

void End::has_work() {
    wire_.has_work_ = true;
}

void Wire::carry(End* to, const OutPacket& packet) {
    const auto happens = [this](double chance) {
        return std::uniform_real_distribution(0.0, 1.0)(random_) < chance;
    };
    Packet carried{to, {}, packet.offload};
    for (const Bytes piece : packet.pieces)
        carried.bytes.insert(carried.bytes.end(), piece.begin(), piece.end());
    if (carried.bytes.size() != packet.size) throw std::logic_error("a packet of another size");
    if (packet.protocol == kTcp && (carried.bytes[packet.ip_header_size + 13] & TcpSegment::Rst))
        ++to->other->resets;
    if (to->other->watch) to->other->watch(carried.bytes);

    auto arrival = now + weather.delay;
    if (weather.bytes_per_second > 0) {
        auto& free_at = line_free_at_[to == &near];
        free_at = std::max(free_at, now);
        const auto waiting = std::chrono::duration<double>(free_at - now).count();
        if (waiting * weather.bytes_per_second > double(weather.most_waiting)) return;
        free_at += std::chrono::duration_cast<Clock::duration>(
            std::chrono::duration<double>(double(packet.size) / weather.bytes_per_second));
        arrival = free_at + weather.delay;
    }
    if (happens(weather.loss)) return;
    if (happens(weather.late)) arrival += weather.delay / 2;
    if (happens(weather.damage))
        carried.bytes[random_() % carried.bytes.size()] ^=
            static_cast<uint8_t>(1 + random_() % 255);
    if (happens(weather.twice)) under_way_.emplace(arrival + weather.delay / 3, carried);
    under_way_.emplace(arrival, std::move(carried));
}

bool Wire::run(std::chrono::microseconds most, const std::function<bool()>& users) {
    const auto end = now + most;
    for (;;) {
        auto next = end;
        for (End* side : {&near, &far})
            if (const auto due = side->stack.serve(now)) next = std::min(next, *due);
        has_work_ = false;
        if (users()) return true;
        if (has_work_) continue;
        if (!under_way_.empty()) next = std::min(next, under_way_.begin()->first);
        if (next >= end) {
            now = end;
            return false;
        }
        now = std::max(now, next);
        while (!under_way_.empty() && under_way_.begin()->first <= now) {
            const auto packet = under_way_.extract(under_way_.begin());
            auto& [to, bytes, offload] = packet.mapped();
            to->stack.receive(bytes, offload, now);
        }
    }
}

std::pair<TcpSocket, TcpSocket> Wire::connect(uint16_t port) {
    const SocketAddress source{kNear.ip, port};
    TcpSocket socket = near.stack.connect(source, kFar, now, settings_.congestion).value();
    const size_t before = far.accepted_sockets.size();
    const bool connected = run(std::chrono::minutes(1), [&] {
        return socket.is_connected().value() && far.accepted_sockets.size() > before;
    });
    if (!connected) throw std::runtime_error("no connection");
    TcpSocket other = std::move(far.accepted_sockets.back());
    far.accepted_sockets.pop_back();
    return {std::move(socket), std::move(other)};
}

}  // namespace torvale::netstack::testing
