/*
 * Seals and opens a session's data packets under up to two keys, so that traffic goes on while a
 * new key takes over. Once the time given to begin_renewal has passed, both directions stop until
 * renew brings the next key. After renew, sending stays on the older key until a packet opens
 * under the newer one or a deadline passes, while open picks the key by the id in the packet's
 * first byte.
 */
#include "proxy/openvpn/data_channel.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "log/log.h"
#include "proxy/openvpn/lzo.h"

namespace torvale::openvpn {
namespace {

constexpr uint8_t kNotCompressed = 0xFA;
constexpr uint8_t kCompressed = 0x66;
constexpr size_t kLongestPacket = 65535;

constexpr std::array<uint8_t, 16> kPing{0x2a, 0x18, 0x7b, 0xf3, 0x64, 0x1e, 0xb4, 0xcb,
                                        0x07, 0xed, 0x2d, 0x0a, 0x98, 0x1f, 0xc7, 0x48};

}  // namespace

Bytes DataChannel::ping() {
    return kPing;
}

void DataChannel::renew(std::unique_ptr<DataKey> key, Clock::time_point asked,
                        Clock::time_point until) {
    constexpr auto kServersTake = std::chrono::seconds(60);  // to begin with the new one
    previous_ = std::exchange(current_, std::move(key));
    is_confirmed_ = false;
    silent_from_.reset();
    take_previous_until_ = until;
    // For a key asked for at 0 s with an end at 3600 s, sending leaves the old key at 60 s at the
    // latest; with an end at 30 s, at 30 s.
    send_previous_until_ = std::min(until, asked + kServersTake);
}

DataKey* DataChannel::key_to_send(Clock::time_point now) const {
    if (silent_from_ && now > *silent_from_) return nullptr;
    const bool is_early = previous_ && !is_confirmed_ && now <= send_previous_until_;
    return (is_early ? previous_ : current_).get();
}

Result<bool> DataChannel::seal(Buffer& packet, Clock::time_point now) {
    DataKey* key = key_to_send(now);
    if (!key) return false;
    if (has_compression_) packet.prepend(1)[0] = kNotCompressed;
    TRY(key->seal(packet));
    return true;
}

std::optional<Bytes> DataChannel::open(std::span<uint8_t> packet, Clock::time_point now) {
    if (!current_ || (silent_from_ && now > *silent_from_)) return {};
    const uint8_t id = key_id_of(packet[0]);
    const bool is_current = id == current_->id();
    const bool is_previous = previous_ && id == previous_->id() && now <= take_previous_until_;
    if (!is_current && !is_previous) return {};
    const auto opened = (is_current ? current_ : previous_)->open(packet);
    if (!opened) return {};
    // Set only after the packet has opened, so a forged one that bears the new id can't move
    // sending to the new key.
    is_confirmed_ |= is_current;
    Bytes payload = *opened;
    if (has_compression_) {
        if (payload.empty()) return payload;
        const uint8_t form = payload[0];
        payload = payload.subspan(1);
        if (form == kCompressed) {
            auto expanded = decompress_lzo(payload, kLongestPacket);
            // Empty rather than absent: the packet was genuine, so it still shows that the server
            // is there.
            if (!expanded) return Bytes();
            // The payload is only a view, so the expanded bytes need an owner that outlives this
            // call.
            expanded_ = std::move(*expanded);
            payload = expanded_;
        } else if (form != kNotCompressed) {
            return Bytes();
        }
    } else if (!payload.empty() && payload[0] == kNotCompressed &&
               !std::exchange(has_warned_, true)) {
        log_warning("the OpenVPN server uses compression framing; set comp-lzo");
    }
    if (std::ranges::equal(payload, kPing)) return Bytes();
    return payload;
}

}  // namespace torvale::openvpn
