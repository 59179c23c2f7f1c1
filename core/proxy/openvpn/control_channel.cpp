#include "proxy/openvpn/control_channel.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/random.h"

namespace torvale::openvpn {
namespace {

constexpr auto kRepeatAfter = std::chrono::seconds(1);
constexpr size_t kLongestPayload = 1100;
constexpr size_t kMostEarly = 12;
constexpr size_t kMostUnread = 1024 * 1024;
constexpr size_t kAcksBesideData = 4;
constexpr size_t kMostAcksDue = 64;  // sound servers wait for far fewer

SessionId draw_session() {
    SessionId id;
    fill_random(id);
    return id;
}

constexpr uint8_t next_key(uint8_t key_id) {
    return key_id == 7 ? 1 : key_id + 1;
}

}  // namespace

ControlChannel::ControlChannel(const WrapKeys& keys, bool repeats)
    : wrap_(keys),
      repeats_(repeats),
      has_own_key_([&] {
          const auto* hiding = std::get_if<HidingKeys>(&keys);
          return hiding && !hiding->wrapped_key.empty();
      }()),
      own_(draw_session()) {}

void ControlChannel::open(Clock::time_point now) {
    send_reliably(has_own_key_ ? Opcode::HardResetClientWithKey : Opcode::HardResetClient, {}, now);
}

void ControlChannel::send(Bytes records, Clock::time_point now) {
    while (!records.empty()) {
        const Bytes piece = records.first(std::min(records.size(), kLongestPayload));
        send_reliably(Opcode::Control, piece, now);
        records = records.subspan(piece.size());
    }
}

ControlPacket ControlChannel::make(Opcode opcode, std::vector<uint32_t> acks) const {
    return {.opcode = opcode,
            .key_id = key_id_,
            .session = own_,
            .acks = std::move(acks),
            .receiver = server_session()};
}

void ControlChannel::send_reliably(Opcode opcode, Bytes payload, Clock::time_point now) {
    ControlPacket packet = make(opcode, take_acks(kAcksBesideData));
    packet.number = next_to_send_++;
    packet.payload.assign(payload.begin(), payload.end());
    put_out(packet);
    if (!repeats_) return;
    if (!repeat_at_) repeat_at_ = now + kRepeatAfter;
    unacknowledged_.emplace(packet.number, std::move(packet));
}

void ControlChannel::put_out(const ControlPacket& packet) {
    auto wrapped = wrap_.wrap(packet);
    if (wrapped)
        packets_.push_back(std::move(*wrapped));
    else
        failure_ = std::move(wrapped).error();
}

void ControlChannel::serve(Clock::time_point now) {
    if (!repeat_at_ || now < *repeat_at_) return;
    repeat_at_.reset();
    if (unacknowledged_.empty()) return;
    repeat_at_ = now + kRepeatAfter;
    const auto acks = take_acks(kAcksBesideData);
    for (const auto& [number, packet] : unacknowledged_) {
        ControlPacket copy = packet;
        copy.acks = acks;
        copy.receiver = server_session();
        put_out(copy);
    }
}

Result<std::vector<Buffer>> ControlChannel::take_packets() {
    while (!acks_.empty())
        put_out(make(Opcode::Ack,
                     take_acks(has_own_key_ ? ControlPacket::kMostAcks : kAcksBesideData)));
    if (failure_) return fail(*failure_);
    return std::exchange(packets_, {});
}

// -- Acknowledgements --

void ControlChannel::add_ack(uint32_t number) {
    if (acks_.size() < kMostAcksDue && std::ranges::find(acks_, number) == acks_.end())
        acks_.push_back(number);
}

// New ones, and behind them those that were sent last.
std::vector<uint32_t> ControlChannel::take_acks(size_t most) {
    const auto count = ptrdiff_t(std::min(most, acks_.size()));
    const std::vector<uint32_t> fresh(acks_.begin(), acks_.begin() + count);
    acks_.erase(acks_.begin(), acks_.begin() + count);
    std::erase_if(recent_acks_,
                  [&](uint32_t number) { return std::ranges::find(fresh, number) != fresh.end(); });
    recent_acks_.insert(recent_acks_.begin(), fresh.begin(), fresh.end());
    recent_acks_.resize(std::min(recent_acks_.size(), ControlPacket::kMostAcks));
    return {recent_acks_.begin(),
            recent_acks_.begin() + ptrdiff_t(std::min(most, recent_acks_.size()))};
}

// -- What comes --

bool ControlChannel::accepts(const ControlPacket& packet, Clock::time_point now) {
    if (packet.session == SessionId() || (!packet.acks.empty() && packet.receiver != own_))
        return false;
    if (!server_) {
        const bool opens =
            packet.opcode == Opcode::HardResetServer || packet.opcode == Opcode::HardResetServerOld;
        if (!opens || packet.key_id != key_id_ || packet.number != 0) return false;
        server_ = packet.session;
        return true;
    }
    if (packet.session != *server_) return false;
    if (packet.opcode == Opcode::SoftReset && packet.key_id == next_key(key_id_) &&
        packet.number == 0) {
        if (!renewal_) renewal_ = {packet.key_id, now};
        return false;
    }
    return packet.key_id == key_id_;
}

void ControlChannel::receive(Bytes wrapped, Clock::time_point now) {
    auto packet = wrap_.unwrap(wrapped, now);
    if (!packet || !accepts(*packet, now)) return;
    for (const uint32_t ack : packet->acks)
        unacknowledged_.erase(ack);
    if (unacknowledged_.empty()) repeat_at_.reset();
    if (packet->opcode == Opcode::Ack) return;

    const auto distance = int32_t(packet->number - next_to_come_);
    if (distance > 0 && !early_.contains(packet->number)) {
        if (size_t(distance) >= kMostEarly || early_.size() >= kMostEarly) return;
        add_ack(packet->number);
        early_.emplace(packet->number, std::move(*packet));
        return;
    }
    add_ack(packet->number);
    if (distance != 0) return;
    deliver(*packet);
    for (++next_to_come_; !early_.empty() && early_.begin()->first == next_to_come_;
         ++next_to_come_) {
        deliver(early_.begin()->second);
        early_.erase(early_.begin());
    }
}

void ControlChannel::deliver(const ControlPacket& packet) {
    if (packet.opcode == Opcode::HardResetServerOld)
        failure_ = Error(ErrorKind::Unsupported,
                         "openvpn server replied with unsupported key method 1 reset");
    if (packet.opcode != Opcode::Control) return;
    if (records_.size() + packet.payload.size() > kMostUnread)
        failure_ = Error(ErrorKind::Other, "OpenVPN control text is too long");
    else
        records_.insert(records_.end(), packet.payload.begin(), packet.payload.end());
}

// -- The next key --

void ControlChannel::begin_renewal(Clock::time_point now) {
    key_id_ = std::exchange(renewal_, {})->key_id;
    next_to_send_ = 0;
    unacknowledged_.clear();
    repeat_at_.reset();
    next_to_come_ = 1;  // behind the packet that asked for it
    early_.clear();
    records_.clear();
    recent_acks_.clear();
    acks_ = {0};
    send_reliably(Opcode::SoftReset, {}, now);
}

}  // namespace torvale::openvpn
