#include "proxy/mieru/delivery.h"

#include <algorithm>
#include <utility>

#include "base/random.h"
#include "log/log.h"

namespace torvale::mieru {
namespace {

using namespace std::chrono_literals;

constexpr auto kLongestUnheard = 60s;
constexpr auto kAckDelay = 1ms;
constexpr unsigned kLossAcks = 3;  // that want the same segment say that it is lost
constexpr unsigned kMostTimesSent = 20;
constexpr size_t kMostHeld = SegmentHead::kMostWindow;
constexpr size_t kMostOnWay = kMostHeld - 1;
constexpr size_t kMostHeldInNeed = 16;

Clock::duration draw_silence() {
    return 4s + std::chrono::milliseconds(random_below(2001));
}

}  // namespace

Delivery::Delivery(const Settings& settings, Inbox& inbox, Clock::time_point now)
    : settings_(settings),
      inbox_(inbox),
      round_trip_(settings.round_trip),
      heard_(now),
      progress_(now),
      spoken_(now),
      longest_silence_(draw_silence()) {}

bool Delivery::has_room() const {
    constexpr size_t kMostWaiting = 1024;
    const size_t write = Buffer::kStreamRead / settings_.most_in_low_entropy + 1;
    return outgoing_.size() - on_way_ + write < kMostWaiting;
}

void Delivery::write(Bytes data) {
    if (!settings_.role.is_server() && !std::exchange(is_begun_, true)) {
        const bool goes_along = data.size() <= kMostAtOpening && !settings_.has_low_entropy;
        add(true, goes_along ? data : Bytes());
        if (goes_along) return;
    }
    add(false, data);
}

void Delivery::add(bool is_opening, Bytes payload) {
    const bool in_low_entropy = !is_opening && settings_.has_low_entropy &&
                                (!settings_.role.is_server() || peer_has_low_entropy_);
    const size_t most = in_low_entropy ? settings_.most_in_low_entropy : settings_.most_in_segment;
    size_t pieces = is_opening ? 1 : (payload.size() + most - 1) / most;
    while (pieces-- > 0) {
        const Bytes piece = payload.first(std::min(most, payload.size()));
        outgoing_.push_back({is_opening, in_low_entropy, uint8_t(pieces), Buffer::copy_of(piece)});
        payload = payload.subspan(piece.size());
    }
}

void Delivery::end() {
    if (state_ != State::Open) return;
    state_ = is_begun_ ? State::Ending : State::Over;
    progress_ = heard_;
    inbox_.end();
}

void Delivery::break_off() {
    is_cut_ |= is_open();
    end();
}

// Where the link's sessions keep too much, each one goes on with little.
size_t Delivery::most_held() const {
    return inbox_.stock().is_full() ? kMostHeldInNeed : kMostHeld;
}

uint16_t Delivery::window() const {
    const size_t most = most_held();
    return uint16_t(most - std::min(most, early_.size() + inbox_.size()));
}

bool Delivery::has_new_room() const {
    return told_window_ < most_held() / 4 && window() > most_held() / 2;
}

void Delivery::take(const SegmentHead& head, Buffer payload, Clock::time_point now) {
    if (is_over()) return;
    heard_ = now;
    if (head.type == SegmentType::CloseRequest || head.type == SegmentType::CloseResponse)
        return take_close(head);
    if (head.type == settings_.role.peer_open) {
        if (settings_.role.is_server() && !std::exchange(is_begun_, true)) add(true, {});
        is_established_ = true;
        return take_in_order(head.number, std::move(payload), now);
    }
    is_established_ = true;  // a server says so first, but that may have got lost
    if (head.has_low_entropy()) peer_has_low_entropy_ = true;
    take_ack(head, now);
    if (head.type != settings_.role.peer_ack) take_in_order(head.number, std::move(payload), now);
}

void Delivery::take_ack(const SegmentHead& head, Clock::time_point now) {
    peer_window_ = head.window;
    Clock::time_point sent{};
    bool is_repeated = false;
    for (; on_way_ > 0 && first_ < head.next_wanted; ++first_, --on_way_) {
        const Outgoing& segment = outgoing_.front();
        if (segment.sent >= sent) {
            sent = segment.sent;
            is_repeated = segment.times_sent > 1;
        }
        congestion_.on_ack(now);
        outgoing_.pop_front();
    }
    const bool is_news = sent != Clock::time_point();
    if (is_news) {
        // The one that was sent last has brought the answer; others may have waited for it.
        round_trip_.add(now - sent, is_repeated);
        progress_ = now;
        lost_ = 0;
    }
    if (on_way_ == 0 || first_ != head.next_wanted) return;
    Outgoing& wanted = outgoing_.front();
    if (wanted.times_sent > 1) return;
    if (is_news && is_recovering()) {
        // What was lost together with another one shows as soon as that one has arrived. Where all
        // that was sent again was missing, more of those behind it will be.
        lost_ = first_ == sent_again_to_ ? 2 * sent_again_ : 1;
    } else if (head.type == settings_.role.peer_ack && ++wanted.repeated_acks == kLossAcks) {
        lost_ = 1;
    }
}

void Delivery::take_in_order(uint32_t number, Buffer payload, Clock::time_point now) {
    if (!ack_due_) ack_due_ = now + kAckDelay;
    if (number < next_wanted_) ++acks_owed_;  // the peer hasn't heard that it came
    // Those that came early can't leave before this one has come.
    const bool has_room = window() > 0 || (number == next_wanted_ && inbox_.size() == 0);
    if (number < next_wanted_ || !has_room) return;
    if (number > next_wanted_) {
        early_.try_emplace(number, std::move(payload), &inbox_.stock());
        // The peer need not wait until it can be sure that one is missing.
        if (gap_acks_ < kLossAcks) {
            ++gap_acks_;
            ++acks_owed_;
        }
        return;
    }
    gap_acks_ = 0;
    if (!early_.empty()) acks_owed_ = std::max(acks_owed_, 1u);  // the peer may go on to the next
    inbox_.add(std::move(payload));
    for (++next_wanted_; !early_.empty() && early_.begin()->first == next_wanted_; ++next_wanted_)
        inbox_.add(early_.extract(early_.begin()).mapped().take());
}

void Delivery::take_close(const SegmentHead& head) {
    owes_close_answer_ = head.type == SegmentType::CloseRequest;
    // The end has the number of the segment that would come next.
    if (head.number > next_wanted_)
        finish(Error(ErrorKind::ConnectionReset, "mieru connection closed"));
    else
        finish({});
}

void Delivery::finish(std::optional<Error> error) {
    if (error)
        log_debug("mieru: udp session failed err={} id={}", error->text(), settings_.session);
    counts_ = counts();
    is_cut_ |= error || !outgoing_.empty();
    state_ = State::Over;
    outgoing_.clear();
    on_way_ = 0;
    if (error)
        inbox_.fail(std::move(*error));
    else
        inbox_.end();
}

Delivery::Counts Delivery::counts() const {
    Counts counts = counts_;
    counts.window = congestion_.window();
    return counts;
}

SegmentHead Delivery::head(SegmentType type, uint32_t number) const {
    return {.type = type,
            .session = settings_.session,
            .number = number,
            .next_wanted = next_wanted_,
            .window = window()};
}

void Delivery::send_due(Clock::time_point now, const Send& send) {
    if (!is_over() && is_begun_ && now - heard_ > kLongestUnheard)
        finish(Error(ErrorKind::TimedOut));
    if (!is_over()) send_again(now, send);
    if (!is_over()) {
        send_new(now, send);
        send_acks(now, send);
        send_closes(now, send);
    }
    if (std::exchange(owes_close_answer_, false))
        send(head(SegmentType::CloseResponse, next_number()), {}, false);
}

void Delivery::send(Outgoing& segment, uint32_t number, Clock::time_point now, const Send& send) {
    ++segment.times_sent;
    segment.sent = spoken_ = now;
    told_window_ = window();
    const Role& role = settings_.role;
    SegmentHead about = head(segment.is_opening ? role.open : role.data, number);
    about.pieces_left = segment.pieces_left;
    send(about, segment.payload.data(), segment.in_low_entropy);
}

// Acknowledgements tell of the first missing segment only: those behind it have their turn when it
// has arrived.
void Delivery::send_again(Clock::time_point now, const Send& send) {
    if (on_way_ == 0) return;
    if (lost_ == 0 && now < timeout_of_first()) return;
    const bool is_silent = lost_ == 0 && !is_answered_soon();
    if (outgoing_.front().times_sent >= kMostTimesSent)
        return finish(Error(ErrorKind::TimedOut, "too many retransmissions"));
    if (is_silent)
        congestion_.on_silence();
    else if (!is_recovering())
        congestion_.on_loss(now);
    if (is_silent || !is_recovering()) recovered_at_ = first_ + uint32_t(on_way_);
    sent_again_ = std::min({std::max(lost_, 1u), congestion_.window(), uint32_t(on_way_)});
    sent_again_to_ = first_ + sent_again_;
    lost_ = 0;
    (is_silent ? counts_.timeouts : counts_.early) += sent_again_;
    for (uint32_t i = 0; i < sent_again_; ++i)
        this->send(outgoing_[i], first_ + i, now, send);
}

// While the peer is there and only misses some, it answers a repetition at once, or never: then
// that one was lost too.
bool Delivery::is_answered_soon() const {
    const unsigned times = outgoing_.front().times_sent;
    return is_recovering() && times > 1 && times < 10;
}

Clock::time_point Delivery::timeout_of_first() const {
    const Outgoing& first = outgoing_.front();
    if (is_answered_soon()) return first.sent + round_trip_.longest_usual(first.times_sent - 2u);
    return std::max(first.sent, progress_) + round_trip_.patience(first.times_sent);
}

void Delivery::send_new(Clock::time_point now, const Send& send) {
    // While one is missing, those behind it that have arrived are on their way no longer. How many
    // they are shows in the room that they take.
    const size_t held = is_recovering() ? kMostHeld - std::min<size_t>(peer_window_, kMostHeld) : 0;
    const size_t most = std::min({congestion_.window() + held, size_t{peer_window_}, kMostOnWay});
    while (on_way_ < outgoing_.size() && on_way_ < most) {
        Outgoing& next = outgoing_[on_way_];
        if (!is_established_ && !next.is_opening) break;
        ++counts_.sent;
        this->send(next, first_ + uint32_t(on_way_++), now, send);
    }
}

void Delivery::send_acks(Clock::time_point now, const Send& send) {
    if (!is_established_) return;
    if ((ack_due_ && now >= *ack_due_) || now - spoken_ > longest_silence_ || has_new_room())
        acks_owed_ = std::max(acks_owed_, 1u);
    if (acks_owed_ == 0) return;
    ack_due_.reset();
    spoken_ = now;
    longest_silence_ = draw_silence();
    told_window_ = window();
    const uint32_t last = std::max(next_number(), 1u) - 1;
    for (; acks_owed_ > 0; --acks_owed_)
        send(head(settings_.role.ack, last), {}, false);
}

void Delivery::send_closes(Clock::time_point now, const Send& send) {
    if (state_ == State::Ending && (outgoing_.empty() || now - progress_ > kLongestUnheard)) {
        state_ = State::Closing;
        next_close_ = now;
    }
    if (state_ != State::Closing || now < next_close_) return;
    send(head(SegmentType::CloseRequest, next_number() + is_cut_), {}, false);
    // Should it get lost, the peer would take long to find out.
    constexpr Clock::duration kPauses[] = {100ms, 200ms};
    if (closes_ == std::size(kPauses)) return finish({});
    next_close_ = now + kPauses[closes_++];
}

Clock::time_point Delivery::due() const {
    Clock::time_point due = Clock::time_point::max();
    const auto add = [&due](Clock::time_point other) { due = std::min(due, other); };
    if (on_way_ > 0) add(timeout_of_first());
    if (is_established_) {
        add(spoken_ + longest_silence_ + 1ms);
        if (ack_due_) add(*ack_due_);
    }
    if (is_begun_) add(heard_ + kLongestUnheard + 1ms);
    if (state_ == State::Ending) add(progress_ + kLongestUnheard + 1ms);
    if (state_ == State::Closing) add(next_close_);
    return due;
}

}  // namespace torvale::mieru
