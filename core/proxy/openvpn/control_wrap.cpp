#include "proxy/openvpn/control_wrap.h"

#include <algorithm>
#include <chrono>

#include "base/big_endian.h"
#include "crypto/aes.h"

namespace torvale::openvpn {
namespace {

constexpr size_t kHeader = ControlPacket::kHeaderSize;
constexpr size_t kStamp = 8;  // number and time
constexpr size_t kMark = 32;  // before hidden packets

Buffer join(std::initializer_list<Bytes> pieces) {
    size_t size = 0;
    for (const Bytes piece : pieces)
        size += piece.size();
    Buffer whole = Buffer::take(size, Buffer::kDatagramHeadRoom);
    for (const Bytes piece : pieces)
        std::ranges::copy(piece, whole.append(piece.size()).begin());
    return whole;
}

void apply_cipher(const Secret<32>& key, Bytes mark, std::span<uint8_t> body) {
    AesCounterCipher(key, mark.first<16>()).apply(body);
}

}  // namespace

void TimedReplayWindow::expire(Clock::time_point now) {
    static constexpr auto kLongest = std::chrono::seconds(15);
    const auto is_old = [now](const Slot& slot) {
        return slot.is_expired || (slot.came && *slot.came + kLongest < now);
    };
    for (auto slot = std::ranges::find_if(slots_, is_old); slot != slots_.end(); ++slot)
        slot->is_expired = true;
}

bool TimedReplayWindow::take(uint32_t number, uint32_t time, Clock::time_point now) {
    if (number == 0 || (highest_ && time < time_)) return false;
    if (highest_ == 0 || time > time_) {
        slots_ = {};
        highest_ = number;
        time_ = time;
    } else {
        expire(now);
        if (number > highest_) {
            const size_t distance = std::min<size_t>(number - highest_, kWidth);
            std::shift_right(slots_.begin(), slots_.end(), ptrdiff_t(distance));
            std::fill_n(slots_.begin(), distance, Slot());
            highest_ = number;
        }
    }
    const size_t place = highest_ - number;
    if (place >= kWidth || slots_[place].is_expired || slots_[place].came) return false;
    slots_[place].came = now;
    return true;
}

Result<Buffer> ControlWrap::wrap(const ControlPacket& packet) {
    const auto header = packet.header();
    std::vector<uint8_t> body = packet.body();
    if (std::holds_alternative<std::monostate>(keys_)) return join({header, body});

    if (last_number_ == UINT32_MAX)
        return fail(ErrorKind::Other, "openvpn control packet id exhausted; new session required");
    if (!time_) {
        const auto now = Clock::wall().time_since_epoch();
        const auto seconds = std::chrono::floor<std::chrono::seconds>(now).count();
        time_ = uint32_t(std::clamp<int64_t>(seconds, 0, UINT32_MAX));
    }
    std::array<uint8_t, kStamp> stamp;
    write_big_endian(++last_number_, std::span(stamp).first(4));
    write_big_endian(*time_, std::span(stamp).last(4));
    if (const auto* signing = std::get_if<SigningKeys>(&keys_)) {
        const Digest mark =
            Hmac(signing->hash, signing->outgoing).add(stamp).add(header).add(body).finish();
        return join({header, mark, stamp, body});
    }
    const auto& hiding = std::get<HidingKeys>(keys_);
    const Digest mark =
        Hmac(Hash::Sha256, hiding.outgoing_mark).add(header).add(stamp).add(body).finish();
    apply_cipher(hiding.outgoing_cipher, mark, body);
    const bool shows_key = packet.opcode == Opcode::HardResetClientWithKey && packet.number == 0;
    return join({header, stamp, mark, body, shows_key ? Bytes(hiding.wrapped_key) : Bytes()});
}

std::optional<ControlPacket> ControlWrap::unwrap(Bytes packet, Clock::time_point now) {
    if (packet.size() < kHeader) return {};
    const Bytes header = packet.first(kHeader);
    packet = packet.subspan(kHeader);
    if (std::holds_alternative<std::monostate>(keys_)) return ControlPacket::parse(header, packet);

    Bytes stamp;
    std::optional<ControlPacket> opened;
    if (const auto* signing = std::get_if<SigningKeys>(&keys_)) {
        const size_t size = signing->incoming.size();
        if (packet.size() < size + kStamp) return {};
        const Bytes mark = packet.first(size);
        stamp = packet.subspan(size, kStamp);
        const Bytes body = packet.subspan(size + kStamp);
        const Digest expected =
            Hmac(signing->hash, signing->incoming).add(stamp).add(header).add(body).finish();
        if (!is_equal_secret(mark, expected)) return {};
        opened = ControlPacket::parse(header, body);
    } else {
        const auto& hiding = std::get<HidingKeys>(keys_);
        if (packet.size() < kStamp + kMark) return {};
        stamp = packet.first(kStamp);
        const Bytes mark = packet.subspan(kStamp, kMark);
        const Bytes hidden = packet.subspan(kStamp + kMark);
        std::vector<uint8_t> body(hidden.begin(), hidden.end());
        apply_cipher(hiding.incoming_cipher, mark, body);
        const Digest expected =
            Hmac(Hash::Sha256, hiding.incoming_mark).add(header).add(stamp).add(body).finish();
        if (!is_equal_secret(mark, expected)) return {};
        opened = ControlPacket::parse(header, body);
    }
    if (!opened ||
        !seen_.take(big_endian<uint32_t>(stamp.first(4)), big_endian<uint32_t>(stamp.last(4)), now))
        return {};
    return opened;
}

}  // namespace torvale::openvpn
