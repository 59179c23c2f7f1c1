#include "netstack/tcp_sender.h"

#include <algorithm>

namespace torvale::netstack {

size_t TcpSender::room() const {
    const size_t unsent_bytes = bytes_.size() - std::min<size_t>(next_ - held_from_, bytes_.size());
    const size_t held = std::min(bytes_.size(), kMostHeld);
    return std::min(kMostHeld - held, kMostUnsent - std::min(unsent_bytes, kMostUnsent));
}

uint32_t TcpSender::unsent() const {
    const uint32_t end = held_from_ + static_cast<uint32_t>(bytes_.size());
    return is_before(next_, end) ? end - next_ : 0;
}

void TcpSender::opened(bool sacks, uint32_t window, uint32_t set_by) {
    sacks_ = sacks;
    window_ = window;
    window_set_by_ = set_by;
    oldest_ = first_ + 1;
    next_ = later(next_, oldest_);
    timeout_at = kNever;
    doublings = timeouts = 0;
}

uint32_t TcpSender::window_from(uint32_t sequence) const {
    const uint32_t edge = oldest_ + window_;
    return is_before(sequence, edge) ? edge - sequence : 0;
}

uint32_t TcpSender::in_flight() const {
    const uint32_t gone = sacked_bytes_ + lost_bytes_;
    const uint32_t all = next_ - oldest_;
    return (all > gone ? all - gone : 0) + resent_bytes_;
}

bool TcpSender::update_window(const TcpSegment& segment, uint32_t window) {
    const bool is_newer = is_before(oldest_, segment.acknowledgement) ||
                          is_before(window_set_by_, segment.sequence) ||
                          (window_set_by_ == segment.sequence && (window > window_ || window == 0));
    if (!is_newer) return false;
    if (window_ == 0 && window > 0) doublings = 0;
    window_set_by_ = segment.sequence;
    return std::exchange(window_, window) != window;
}

bool TcpSender::on_ack(const TcpSegment& segment, uint32_t window, Time now) {
    const uint32_t up_to = segment.acknowledgement;
    const uint32_t in_flight_before = in_flight();
    const uint64_t ever_lost_before = ever_lost_;
    const bool changed_window = update_window(segment, window);

    Finding finding{.highest_before = highest_sacked_};
    if (sacks_) read_sacks(segment, finding, now);
    const bool advanced = is_before(oldest_, up_to);
    if (advanced) {
        drop_acknowledged(up_to, finding, now);
        doublings = timeouts = repeats_ = 0;
    } else if (segment.length() == 0 && !changed_window && !is_all_acknowledged()) {
        ++repeats_;
    }
    std::optional<Time> round_trip;
    if (finding.clean_sent_at) {
        round_trip = now - *finding.clean_sent_at;
        way_.add(*round_trip, now);
    }

    if (probe_ != Probe::None && !is_before(up_to, probe_end_)) {
        // The repeated segment was needed: the tail had been lost.
        if (probe_ == Probe::Repeated && !finding.has_duplicate && recovery_ == Recovery::None) {
            control_->on_loss();
            if (!control_->paces()) control_->window = control_->threshold;
        }
        probe_ = Probe::None;
    }
    if (sacks_)
        find_lost(now);
    else
        find_lost_by_repeats(advanced);
    if (recovery_ == Recovery::None && lost_bytes_ > 0) begin_recovery(in_flight_before);
    follow_recovery(finding.delivered);

    const auto& c = *control_;
    const uint32_t most = most_in_flight_;
    const bool was_limited =
        is_limited || (c.window < c.threshold ? 2 * uint64_t{most} >= c.window
                                              : uint64_t{most} + c.segment_size >= c.window);
    control_->on_ack({.now = now,
                      .delivered = finding.delivered,
                      .lost_before = ever_lost_before,
                      .lost = ever_lost_,
                      .in_flight_before = in_flight_before,
                      .in_flight = in_flight(),
                      .was_limited = was_limited,
                      .is_recovering = recovery_ == Recovery::Fast,
                      .has_timed_out = recovery_ == Recovery::AfterTimeout,
                      .may_be_late = finding.segments == 1 && !finding.has_sacks &&
                                     !finding.has_resent && finding.delivered < c.segment_size,
                      .round_trip = round_trip,
                      .newest = finding.newest ? &*finding.newest : nullptr,
                      .newest_sent_at = finding.newest_sent_at},
                     way_);
    most_in_flight_ = in_flight();
    is_limited = false;

    if (is_all_acknowledged()) {
        timeout_at = probe_at = reordering_over_at = kNever;
    } else if (advanced) {
        arm_timeout(now);
        probe_at = kNever;
        arm_probe(now);
    }
    return advanced || finding.delivered > 0;
}

void TcpSender::read_sacks(const TcpSegment& segment, Finding& finding, Time now) {
    const uint32_t up_to = segment.acknowledgement;
    const std::span ranges = std::span(segment.sacks).first(segment.sack_count);
    for (size_t i = 0; i < ranges.size(); ++i) {
        auto [begin, end] = ranges[i];
        if (!is_before(begin, end)) continue;
        // The first range may report what came twice (RFC 2883).
        const bool lies_in_second = ranges.size() > 1 && !is_before(begin, ranges[1].begin) &&
                                    !is_before(ranges[1].end, end);
        if (i == 0 && (!is_before(up_to, end) || lies_in_second)) {
            finding.has_duplicate = true;
            if (!patience_raised_at_ || !is_before(oldest_, *patience_raised_at_)) {
                patience_ = std::min(patience_ + 1, 255u);
                patience_raised_at_ = next_;
                patience_lasts_ = 16;
            }
            continue;
        }
        begin = later(begin, up_to);
        if (is_before(next_, end) || !is_before(begin, end)) continue;
        finding.has_sacks = true;
        size_t place = segments_.count_while(
            [begin](const SentSegment& s) { return !is_before(begin, s.end); });
        for (; place < segments_.size() && !is_before(end, segments_[place].end); ++place) {
            SentSegment& sent = segments_[place];
            if (sent.is_sacked || is_before(sent.begin, begin)) continue;
            learn(sent, finding, now);
            forget(sent, sent.size());
            sent.is_sacked = true;
            sent.is_lost = sent.is_resent = false;
            sacked_bytes_ += sent.size();
        }
        highest_sacked_ = later(highest_sacked_, end);
    }
}

void TcpSender::drop_acknowledged(uint32_t up_to, Finding& finding, Time now) {
    while (!segments_.empty() && !is_before(up_to, segments_.front().end)) {
        const SentSegment& sent = segments_.front();
        if (!sent.is_sacked) learn(sent, finding, now);
        forget(sent, sent.size());
        segments_.pop_front();
    }
    if (!segments_.empty() && is_before(segments_.front().begin, up_to)) {
        SentSegment& sent = segments_.front();
        const uint32_t size = up_to - sent.begin;
        if (!sent.is_sacked) finding.delivered += size;
        forget(sent, size);
        sent.begin = up_to;
    }
    const uint32_t held = std::min(up_to - held_from_, static_cast<uint32_t>(bytes_.size()));
    bytes_.consume(held);
    held_from_ += held;
    oldest_ = up_to;
    highest_sacked_ = later(highest_sacked_, up_to);
}

void TcpSender::learn(const SentSegment& sent, Finding& finding, Time now) {
    finding.delivered += sent.size();
    ++finding.segments;
    finding.has_resent |= sent.was_resent;
    if (!sent.was_resent)
        finding.clean_sent_at = std::max(finding.clean_sent_at.value_or(0), sent.sent_at);
    if (!finding.newest || sent.sent_at > finding.newest_sent_at ||
        (sent.sent_at == finding.newest_sent_at && is_before(finding.newest_end, sent.end))) {
        finding.newest = sent.mark;
        finding.newest_sent_at = sent.sent_at;
        finding.newest_end = sent.end;
    }
    if (!sent.was_resent && is_before(sent.end, finding.highest_before)) sees_reordering_ = true;
    // An answer this quick was to the first copy and says nothing about the
    // second.
    const Time took = now - sent.sent_at;
    if (sent.was_resent && way_.is_known() && took < way_.least()) return;
    const bool is_later = !has_latest_ || sent.sent_at > latest_sent_at_ ||
                          (sent.sent_at == latest_sent_at_ && is_before(latest_end_, sent.end));
    if (!is_later) return;
    has_latest_ = true;
    latest_sent_at_ = sent.sent_at;
    latest_end_ = sent.end;
    latest_took_ = took;
}

// Takes the segment's first bytes out of the sums.
void TcpSender::forget(const SentSegment& sent, uint32_t size) {
    if (sent.is_sacked) {
        sacked_bytes_ -= size;
        return;
    }
    if (sent.is_lost) lost_bytes_ -= size;
    if (sent.is_resent) resent_bytes_ -= size;
}

void TcpSender::give_up(SentSegment& sent) {
    if (std::exchange(sent.is_resent, false)) resent_bytes_ -= sent.size();
    if (std::exchange(sent.is_lost, true)) return;
    lost_bytes_ += sent.size();
    ever_lost_ += sent.size();
}

void TcpSender::find_lost(Time now) {
    reordering_over_at = kNever;
    const bool is_in_order = recovery_ == Recovery::None && !sacked_bytes_ && !resent_bytes_;
    if (!has_latest_ || is_in_order) return;
    Time patience = 0;
    if (sees_reordering_ ||
        (recovery_ == Recovery::None && sacked_bytes_ / std::max(segment_size(), 1u) < 3)) {
        const Time mean = way_.mean_or(100 * kMillisecond);
        patience = std::min(std::min(way_.least(), mean) * patience_ / 4, mean);
    }
    Time shortest_wait = kNever;
    for (size_t i = 0; i < segments_.size(); ++i) {
        SentSegment& sent = segments_[i];
        const bool left_before =
            sent.sent_at < latest_sent_at_ ||
            (sent.sent_at == latest_sent_at_ && is_before(sent.end, latest_end_));
        if (!left_before && !sent.was_resent) break;  // nor did any that follows
        if (!left_before || sent.is_sacked || (sent.is_lost && !sent.is_resent)) continue;
        const Time lost_at = sent.sent_at + latest_took_ + patience;
        if (now >= lost_at)
            give_up(sent);
        else
            shortest_wait = std::min(shortest_wait, lost_at - now);
    }
    if (shortest_wait != kNever) reordering_over_at = now + std::max(shortest_wait, kMillisecond);
}

void TcpSender::find_lost_by_repeats(bool advanced) {
    const bool has_third = repeats_ == 3 && recovery_ == Recovery::None;
    const bool is_partial =
        advanced && recovery_ == Recovery::Fast && is_before(oldest_, recovered_at_);
    if (!segments_.empty() && (has_third || is_partial)) give_up(segments_.front());
}

void TcpSender::begin_recovery(uint32_t flight) {
    recovery_ = Recovery::Fast;
    recovered_at_ = next_;
    recovery_in_flight_ = std::max(segment_size(), flight);
    recovery_delivered_ = recovery_sent_ = 0;
    control_->on_loss();
    probe_ = Probe::None;
    probe_at = kNever;
}

void TcpSender::follow_recovery(uint32_t delivered) {
    const bool is_over = !is_before(oldest_, recovered_at_);
    if (recovery_ == Recovery::AfterTimeout && is_over) recovery_ = Recovery::None;
    if (recovery_ != Recovery::Fast) return;
    if (!is_over) {
        recovery_delivered_ += delivered;
        if (!control_->paces()) set_recovery_window(delivered);
        return;
    }
    if (!control_->paces()) control_->window = std::max(control_->threshold, segment_size());
    if (patience_lasts_ <= 1) patience_ = 1;
    if (patience_lasts_ > 0) --patience_lasts_;
    recovery_ = Recovery::None;
}

// Lets as much leave as arrives, scaled down to the new window (RFC 6937).
void TcpSender::set_recovery_window(uint32_t delivered) {
    const int64_t flight = in_flight();
    const int64_t threshold = control_->threshold;
    const int64_t segment = segment_size();
    int64_t allowed;
    if (flight > threshold)
        allowed =
            (recovery_delivered_ * threshold + recovery_in_flight_ - 1) / recovery_in_flight_ -
            recovery_sent_;
    else
        allowed = std::min(
            threshold - flight,
            std::max<int64_t>({int64_t{recovery_delivered_} - recovery_sent_, 0, delivered}) +
                segment);
    allowed = std::max(allowed, recovery_sent_ == 0 ? segment : 0);
    control_->window = static_cast<uint32_t>(flight + allowed);
}

void TcpSender::sent(uint32_t size, bool has_fin, uint32_t piece, Time now) {
    const uint32_t pieces = std::max((size + piece - 1) / piece, 1u);
    const SendMark mark = control_->on_sent(size, pieces, in_flight(), now);
    for (uint32_t i = 0; i < pieces; ++i) {
        const bool is_last = i + 1 == pieces;
        const uint32_t begin = next_;
        next_ += std::min(piece, size) + (is_last && has_fin);
        size -= std::min(piece, size);
        segments_.push_back({.begin = begin,
                             .end = next_,
                             .has_fin = is_last && has_fin,
                             .sent_at = now,
                             .mark = mark});
        if (recovery_ == Recovery::Fast) recovery_sent_ += next_ - begin;
    }
    most_in_flight_ = std::max(most_in_flight_, in_flight());
    if (timeout_at == kNever) arm_timeout(now);
}

void TcpSender::resent(size_t place, uint32_t size, Time now) {
    if (size < segments_[place].size()) {
        SentSegment rest = segments_[place];
        rest.begin += size;
        segments_[place].end = rest.begin;
        segments_[place].has_fin = false;
        segments_.insert(place + 1, rest);
    }
    SentSegment& sent = segments_[place];
    sent.is_resent = sent.was_resent = true;
    sent.mark = control_->on_sent(size, 1, in_flight(), now);
    sent.sent_at = now;
    resent_bytes_ += size;
    if (recovery_ == Recovery::Fast) recovery_sent_ += size;
    most_in_flight_ = std::max(most_in_flight_, in_flight());
}

std::optional<size_t> TcpSender::next_lost() const {
    if (lost_bytes_ == resent_bytes_) return {};
    for (size_t i = 0; i < segments_.size(); ++i)
        if (segments_[i].is_lost && !segments_[i].is_resent && !segments_[i].is_sacked) return i;
    return {};
}

void TcpSender::set_segment_size(uint32_t size) {
    control_->set_segment_size(size);
}

void TcpSender::give_up_longer_than(uint32_t size) {
    const uint32_t flight = in_flight();
    for (size_t i = 0; i < segments_.size(); ++i) {
        SentSegment& sent = segments_[i];
        if (!sent.is_sacked && !sent.is_lost && sent.size() - sent.has_fin > size) give_up(sent);
    }
    if (recovery_ == Recovery::None && lost_bytes_ > 0) begin_recovery(flight);
}

void TcpSender::on_timeout(Time now) {
    for (size_t i = 0; i < segments_.size(); ++i)
        if (!segments_[i].is_sacked) give_up(segments_[i]);
    control_->on_timeout(std::exchange(recovery_, Recovery::AfterTimeout) ==
                         Recovery::AfterTimeout);
    recovered_at_ = next_;
    probe_ = Probe::None;
    probe_at = reordering_over_at = kNever;
    arm_timeout(now);
}

void TcpSender::on_reordering_over(Time now) {
    const uint32_t flight = in_flight();
    find_lost(now);
    if (recovery_ != Recovery::None || lost_bytes_ == 0) return;
    begin_recovery(flight);
    if (!control_->paces()) set_recovery_window(0);
}

void TcpSender::arm_probe(Time now) {
    if (probe_at != kNever || !sacks_ || recovery_ != Recovery::None || probe_ != Probe::None ||
        is_all_acknowledged())
        return;
    Time wait = way_.is_known() ? std::max(2 * way_.mean(), 50 * kMillisecond) : kSecond;
    // A peer with little to acknowledge takes its time.
    if (next_ - oldest_ <= 2 * segment_size()) wait += 200 * kMillisecond;
    if (now + wait < timeout_at) probe_at = now + wait;
}

std::optional<size_t> TcpSender::segment_to_probe() const {
    for (size_t i = segments_.size(); i-- > 0;)
        if (!segments_[i].is_sacked) return i;
    return {};
}

void TcpSender::probed(bool with_new_data, uint32_t end) {
    probe_ = with_new_data ? Probe::NewData : Probe::Repeated;
    probe_end_ = end;
    if (with_new_data) return;
    const size_t place =
        segments_.count_while([end](const SentSegment& sent) { return is_before(sent.end, end); });
    segments_[place].was_resent = true;
}

}  // namespace torvale::netstack
