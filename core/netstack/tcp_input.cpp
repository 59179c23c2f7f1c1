#include <algorithm>

#include "netstack/tcp_connection.h"

namespace torvale::netstack {
namespace {

constexpr Time kTimeWait = 5 * kSecond;
constexpr Time kAnswerDelay = 25 * kMillisecond;
constexpr uint32_t kLeastPayload = 48;
constexpr uint32_t kPayloadUnlessTold = 536;

}  // namespace

TcpConnection::TcpConnection(TcpStack& stack, const TcpEnds& ends, size_t mtu,
                             Congestion congestion, uint32_t first, const TcpSegment* syn,
                             uint8_t dscp, Time now)
    : stack_(&stack),
      ends_(ends),
      state_(syn ? State::SynReceived : State::SynSent),
      dscp_(dscp),
      mtu_(static_cast<uint16_t>(std::min<size_t>(mtu, 65535))),
      stamp_offset_(first << 13 | first >> 19),
      sender_(first, CongestionControl::make(
                         congestion,
                         std::max<uint32_t>(kLeastPayload, mtu_ - ip_header_size(ends.own.ip) - 20),
                         first | 1, now)),
      heard_at_(now),
      sent_at_(now) {
    if (syn) negotiate(*syn);
    sender_.timeout_at = now + (syn ? kSecond / 2 : kSecond);
}

void TcpConnection::negotiate(const TcpSegment& syn) {
    scales_ = syn.window_shift.has_value();
    sacks_ = syn.takes_sacks;
    stamps_ = syn.timestamps.has_value();
    if (scales_) peer_shift_ = *syn.window_shift;
    if (stamps_) peer_stamp_ = syn.timestamps->value;
    receiver_.start(syn.sequence + 1, scales_ ? TcpReceiver::kWindowShift : 0);
    const uint32_t most = std::max<uint32_t>(
        kLeastPayload,
        std::min<uint32_t>(sender_.segment_size(), syn.most_payload.value_or(kPayloadUnlessTold)));
    sender_.set_segment_size(most - (stamps_ ? 12 : 0));
}

bool TcpConnection::is_new_start(const TcpSegment& syn) const {
    if (state_ == State::Closed) return true;
    if (state_ != State::TimeWait) return false;
    return is_before(receiver_.next(), syn.sequence) ||
           (stamps_ && syn.timestamps && is_before(peer_stamp_, syn.timestamps->value));
}

void TcpConnection::receive(const TcpSegment& segment, Time now) {
    if (state_ == State::Closed) return;
    stack_->schedule(*this);
    if (state_ == State::SynSent) return receive_answer(segment, now);
    if (state_ == State::TimeWait) {
        if (segment.has(TcpSegment::Rst)) return close({});
        ack_due_ |= segment.has(TcpSegment::Fin);
        return;
    }
    const bool is_repeated_syn =
        state_ == State::SynReceived && segment.opens() && segment.sequence + 1 == receiver_.next();
    if (is_repeated_syn) {
        syn_due_ = true;
        return;
    }
    const bool resets = segment.has(TcpSegment::Rst);
    if (!segment.payload.empty() && !segment.has(TcpSegment::Syn) && !resets)
        receiver_.note_duplicate(segment);
    const bool is_stale = stamps_ && segment.timestamps &&
                          is_before(segment.timestamps->value, peer_stamp_) && !resets;
    if (is_stale || !receiver_.accepts(segment.sequence, segment.length())) {
        ack_due_ |= !resets;
        return;
    }
    heard_at_ = now;
    if (resets) {
        // Only who knows the exact number may end the connection (RFC 5961).
        if (segment.sequence == receiver_.next())
            close(state_ == State::SynReceived ? ErrorKind::ConnectionRefused
                                               : ErrorKind::ConnectionReset);
        else
            ack_due_ = true;
        return;
    }
    if (stamps_ && segment.timestamps &&
        !is_before(receiver_.last_acknowledged(), segment.sequence))
        peer_stamp_ = segment.timestamps->value;
    if (segment.has(TcpSegment::Syn)) {
        ack_due_ = true;
        return;
    }
    if (!segment.has(TcpSegment::Ack)) return;
    if (state_ == State::SynReceived && !accept_handshake(segment, now)) return;
    if (is_before(sender_.next(), segment.acknowledgement)) {
        ack_due_ = true;
        return;
    }
    if (!is_before(segment.acknowledgement, sender_.oldest())) acknowledge(segment, now);
    if (is_open_to_data()) receive_data(segment, now);
}

void TcpConnection::receive_answer(const TcpSegment& segment, Time now) {
    if (!segment.has(TcpSegment::Ack)) return;
    const bool is_ours = is_before(sender_.first(), segment.acknowledgement) &&
                         !is_before(sender_.next(), segment.acknowledgement);
    if (!is_ours) {
        if (!segment.has(TcpSegment::Rst))
            stack_->send_reset(ends_, segment.acknowledgement, {}, true);
        return;
    }
    if (segment.has(TcpSegment::Rst)) return close(ErrorKind::ConnectionRefused);
    if (!segment.has(TcpSegment::Syn)) return;
    negotiate(segment);
    establish(now);
    sender_.opened(sacks_, segment.window, segment.sequence);
    ack_due_ = true;
}

bool TcpConnection::accept_handshake(const TcpSegment& segment, Time now) {
    if (!is_before(sender_.first(), segment.acknowledgement)) {
        reset(ErrorKind::ConnectionReset);
        return false;
    }
    if (segment.acknowledgement != sender_.first() + 1) {
        ack_due_ = true;
        return false;
    }
    establish(now);
    sender_.opened(sacks_, segment.window << peer_shift_, segment.sequence);
    stack_->established(*this);
    return true;
}

void TcpConnection::establish(Time now) {
    if (sender_.timeouts == 0) sender_.measured_handshake(now - sent_at_, now);
    state_ = State::Established;
    syn_due_ = false;
    heard_at_ = now;
    keep_alive_at_ = now + kLongestSilence;
    if (watcher_) watcher_->can_write();
}

void TcpConnection::acknowledge(const TcpSegment& segment, Time now) {
    const uint32_t oldest = sender_.oldest();
    sender_.on_ack(segment, uint32_t{segment.window} << peer_shift_, now);
    arm_timers(now);
    // A peer that reads slowly still gets all that was written before its user
    // left.
    if (close_at_ != kNever && sender_.oldest() != oldest) close_at_ = now + kLongestGoodbye;
    if (!fin_at_ || !is_before(*fin_at_, sender_.oldest())) return;
    if (state_ == State::LastAck) {
        close({});
    } else if (state_ == State::Closing) {
        state_ = State::TimeWait;
        close_at_ = now + kTimeWait;
    } else if (state_ == State::FinWait1) {
        state_ = State::FinWait2;
        if (user_left_ && close_at_ == kNever) close_at_ = now + kLongestGoodbye;
    }
}

void TcpConnection::receive_data(const TcpSegment& segment, Time now) {
    const bool has_new_data =
        !segment.payload.empty() &&
        is_before(receiver_.next(),
                  segment.sequence + static_cast<uint32_t>(segment.payload.size()));
    if (user_left_ && has_new_data && may_ignore_ == 0) return reset(ErrorKind::ConnectionReset);
    const size_t held = receiver_.bytes().size();
    const auto due = receiver_.receive(segment, sender_.segment_size(),
                                       sender_.round_trip().mean_or(100 * kMillisecond), now);
    if (due == TcpReceiver::Due::Now) {
        ack_due_ = true;
    } else if (due == TcpReceiver::Due::Soon) {
        ack_due_soon_ = true;
        if (ack_at_ == kNever) ack_at_ = now + kAnswerDelay;
    }
    const bool ended = receiver_.take_end();
    if (ended) receive_end(now);
    if (watcher_ && (ended || receiver_.bytes().size() > held)) watcher_->can_read();
}

void TcpConnection::receive_end(Time now) {
    ack_due_ = true;
    receiver_.open_window(sender_.segment_size());
    if (state_ == State::Established) {
        state_ = State::CloseWait;
    } else if (state_ == State::FinWait1) {
        state_ = State::Closing;
    } else {
        state_ = State::TimeWait;
        close_at_ = now + kTimeWait;
    }
}

void TcpConnection::close(std::optional<ErrorKind> why) {
    state_ = State::Closed;
    if (!failure_) failure_ = why;
    sender_.timeout_at = sender_.probe_at = sender_.reordering_over_at = kNever;
    ack_at_ = pause_ends_at_ = window_probe_at_ = close_at_ = keep_alive_at_ = tidy_at_ = kNever;
    if (!watcher_) return;
    watcher_->can_read();
    watcher_->can_write();
}

void TcpConnection::reset(ErrorKind why) {
    if (state_ > State::SynSent && state_ < State::Closed)
        stack_->send_reset(ends_, sender_.next(), receiver_.next(), false);
    close(why);
    stack_->schedule(*this);
}

void TcpConnection::leave_stack() {
    if (state_ != State::Closed) close(ErrorKind::ConnectionReset);
    stack_ = nullptr;
}

void TcpConnection::path_refuses(ErrorKind why, uint32_t sequence) {
    if (state_ != State::SynSent || sequence != sender_.first()) return;
    close(why);
    stack_->schedule(*this);
}

void TcpConnection::path_is_narrower(size_t mtu, uint32_t sequence) {
    const bool is_ours =
        !is_before(sequence, sender_.oldest()) && is_before(sequence, sender_.next());
    if (!is_synchronized() || !is_ours) return;
    const size_t least = ends_.own.ip.is_v4() ? 576 : 1280;
    mtu = std::max(mtu, least);
    if (mtu >= mtu_) return;
    mtu_ = static_cast<uint16_t>(mtu);
    const auto most =
        static_cast<uint32_t>(mtu - ip_header_size(ends_.own.ip) - 20 - (stamps_ ? 12 : 0));
    sender_.set_segment_size(std::min(sender_.segment_size(), most));
    sender_.give_up_longer_than(sender_.segment_size());
    stack_->schedule(*this);
}

}  // namespace torvale::netstack
