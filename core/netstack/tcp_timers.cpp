#include <algorithm>

#include "netstack/tcp_connection.h"

namespace torvale::netstack {
namespace {

constexpr uint32_t kMostTimeouts = 7;
constexpr uint32_t kMostSyns = 6;
constexpr uint32_t kMostSynAcks = 5;
constexpr Time kBetweenSilentProbes = 75 * kSecond;
constexpr uint8_t kMostSilentProbes = 8;

}  // namespace

Time TcpConnection::next_deadline() const {
    return std::min({sender_.timeout_at, sender_.probe_at, sender_.reordering_over_at, ack_at_,
                     pause_ends_at_, window_probe_at_, close_at_, keep_alive_at_, tidy_at_});
}

bool TcpConnection::serve(Time now) {
    if (state_ != State::Closed) serve_user(now);
    if (next_deadline() <= now) run_timers(now);
    const bool had_room = output(now);
    arm_timers(now);
    // Busy queues keep their memory, so that packets need no allocations; idle ones give it back.
    const bool has_memory = sender_.has_memory() || receiver_.has_memory();
    if (has_memory && tidy_at_ == kNever && state_ != State::Closed) tidy_at_ = now + kSecond;
    // Not for every little room: a writer shall have something to do when it
    // wakes.
    if (user_waits_ && sender_.room() >= TcpSender::kMostUnsent / 4 &&
        state_ >= State::Established) {
        user_waits_ = false;
        if (watcher_) watcher_->can_write();
    }
    return had_room;
}

void TcpConnection::serve_user(Time now) {
    if (user_left_) {
        const size_t unread = receiver_.bytes().size();
        const bool misses_bytes =
            unread > may_ignore_ || (may_ignore_ == 0 && receiver_.has_gaps());
        if (misses_bytes || state_ <= State::SynReceived) return reset(ErrorKind::ConnectionReset);
        may_ignore_ -= unread;
        while (!receiver_.bytes().empty())
            (void)receiver_.take();
        if (state_ != State::TimeWait && close_at_ == kNever) close_at_ = now + kLongestGoodbye;
    }
    if (!is_synchronized() || state_ == State::TimeWait || !receiver_.has_news()) return;
    receiver_.open_window(sender_.segment_size());
    ack_due_ |= receiver_.window_grew() || ack_due_soon_;
}

void TcpConnection::run_timers(Time now) {
    const auto is_due = [now](Time& timer) {
        if (timer > now) return false;
        timer = kNever;
        return true;
    };
    if (is_due(close_at_)) {
        if (state_ == State::TimeWait) return close({});
        return reset(ErrorKind::TimedOut);
    }
    (void)is_due(pause_ends_at_);
    if (is_due(tidy_at_)) {
        sender_.release_memory();
        receiver_.release_memory();
    }
    if (is_due(ack_at_)) ack_due_ |= ack_due_soon_;
    if (is_due(keep_alive_at_)) keep_alive(now);
    if (state_ == State::Closed) return;
    if (is_due(window_probe_at_)) {
        if (send(TcpSegment::Ack, sender_.oldest() - 1, 0, 0, now)) ++sender_.doublings;
        arm_timers(now);
    }
    if (is_due(sender_.reordering_over_at)) sender_.on_reordering_over(now);
    if (is_due(sender_.probe_at)) probe_tail(now);
    if (is_due(sender_.timeout_at)) time_out(now);
}

void TcpConnection::keep_alive(Time now) {
    if (now + kMillisecond - heard_at_ < kLongestSilence) {
        silent_probes_ = 0;
        keep_alive_at_ = heard_at_ + kLongestSilence;
    } else if (!sender_.is_all_acknowledged()) {
        keep_alive_at_ = now + kLongestSilence;
    } else if (silent_probes_ > kMostSilentProbes) {
        reset(ErrorKind::TimedOut);
    } else {
        ++silent_probes_;
        (void)send(TcpSegment::Ack, sender_.oldest() - 1, 0, 0, now);
        keep_alive_at_ = now + kBetweenSilentProbes;
    }
}

// Asks for an answer before the timeout does, as the last segments have none
// behind them that would show their loss.
void TcpConnection::probe_tail(Time now) {
    if (sender_.is_all_acknowledged()) return;
    const uint32_t size = most_in_one_packet(
        std::min({sender_.unsent(), sender_.window_from(sender_.next()), most_payload()}));
    if (size > 0) {
        if (!send(TcpSegment::Ack, sender_.next(), size, 0, now)) return;
        sender_.sent(size, false, size, now);
        sender_.arm_timeout(now);
        sender_.probed(true, sender_.next());
    } else if (const auto place = sender_.segment_to_probe()) {
        (void)resend(*place, true, now);
    }
}

void TcpConnection::time_out(Time now) {
    ++sender_.timeouts;
    ++sender_.doublings;
    if (state_ <= State::SynReceived) {
        const bool asks = state_ == State::SynSent;
        if (sender_.timeouts >= (asks ? kMostSyns : kMostSynAcks))
            return close(ErrorKind::TimedOut);
        syn_due_ = true;
        sender_.timeout_at = now + ((asks ? kSecond : kSecond / 2) << sender_.timeouts);
    } else if (!sender_.is_all_acknowledged()) {
        if (sender_.timeouts > kMostTimeouts) return reset(ErrorKind::TimedOut);
        sender_.on_timeout(now);
    }
}

void TcpConnection::arm_timers(Time now) {
    if (!is_synchronized()) return;
    const auto probe_window = [&] {
        if (window_probe_at_ == kNever)
            window_probe_at_ = now + sender_.round_trip().timeout(sender_.doublings);
    };
    if (sender_.is_all_acknowledged()) {
        const bool has_more = sender_.unsent() > 0 || is_fin_due();
        if (has_more && sender_.window() == 0)
            probe_window();
        else
            window_probe_at_ = kNever;
    } else if (sender_.window() > 0) {
        window_probe_at_ = kNever;
        if (sender_.timeout_at != kNever) return;
        sender_.arm_timeout(now);
        sender_.probe_at = kNever;
        sender_.arm_probe(now);
    } else {
        sender_.timeout_at = sender_.probe_at = kNever;
        probe_window();
    }
}

}  // namespace torvale::netstack
