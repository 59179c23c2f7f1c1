#include "netstack/tcp_receiver.h"

#include <algorithm>

namespace torvale::netstack {
namespace {

constexpr size_t kMostIslands = 32;

// A connection that has just begun is in slow start at the other end, which
// needs every answer.
constexpr uint64_t kAnsweredAtOnce = 256 * 1024;

}  // namespace

void TcpReceiver::start(uint32_t next, uint8_t window_shift) {
    shift_ = window_shift;
    window_ = std::min(window_, 0xFFFFu << shift_);
    next_ = last_acknowledged_ = next;
    edge_ = announced_ = next + window_;
}

bool TcpReceiver::accepts(uint32_t sequence, uint32_t length) const {
    const uint32_t edge = later(next_, edge_);
    if (length == 0) return !is_before(sequence, next_) && !is_before(edge, sequence);
    return edge != next_ && is_before(sequence, edge) && is_before(next_, sequence + length);
}

void TcpReceiver::note_duplicate(const TcpSegment& segment) {
    const uint32_t begin = segment.sequence;
    const uint32_t end = begin + static_cast<uint32_t>(segment.payload.size());
    if (is_before(begin, next_)) {
        duplicate_ = {begin, earlier(end, next_)};
        return;
    }
    for (const Island& island : islands_)
        if (is_before(begin, island.end()) && is_before(island.begin, end)) {
            duplicate_ = {later(begin, island.begin), earlier(end, island.end())};
            return;
        }
}

TcpReceiver::Due TcpReceiver::receive(const TcpSegment& segment, uint32_t segment_size,
                                      Time round_trip, Time now) {
    Due due = Due::Nothing;
    uint32_t begin = segment.sequence;
    Bytes data = segment.payload;
    bool has_end = segment.has(TcpSegment::Fin);
    const uint32_t end = begin + static_cast<uint32_t>(data.size());
    if (is_before(begin, next_) && !data.empty()) {
        data = data.subspan(std::min<size_t>(data.size(), next_ - begin));
        begin = next_;
        due = Due::Now;
    }
    if (!data.empty() && is_before(edge_, end)) {
        data = data.first(is_before(begin, edge_) ? edge_ - begin : 0);
        has_end = false;
    }
    if (has_end && !is_before(end, next_) && !is_before(later(next_, edge_), end)) end_at_ = end;
    if (data.empty()) return due;

    if (begin != next_) {
        keep_apart(begin, data);
        return Due::Now;
    }
    const auto size = static_cast<uint32_t>(data.size());
    if (segment.storage)
        bytes_.append(data, *segment.storage, room_);
    else
        bytes_.append(data, room_);
    append(size, now);
    if (!islands_.empty()) {
        join_islands(now);
        due = Due::Now;
    }
    const bool is_much = next_ - last_acknowledged_ >= std::min(2 * segment_size, window_ / 2);
    if (total_ < kAnsweredAtOnce || is_much)
        due = Due::Now;
    else if (due == Due::Nothing)
        due = Due::Soon;
    tune_window(round_trip, now);
    open_window(segment_size);
    return due;
}

void TcpReceiver::append(uint32_t size, Time now) {
    next_ += size;
    total_ += size;
    if (!measures_) {
        measures_ = true;
        measured_until_ = next_ + window_;
        measured_since_ = now;
    } else if (!is_before(next_, measured_until_)) {
        const Time sample = std::max<Time>(now - measured_since_, 1);
        round_trip_ = round_trip_ ? (sample + 7 * round_trip_) / 8 : sample;
        measures_ = false;
    }
}

void TcpReceiver::join_islands(Time now) {
    while (!islands_.empty() && !is_before(next_, islands_.front().begin)) {
        Island island = std::move(islands_.front());
        islands_.erase(islands_.begin());
        if (!is_before(next_, island.end())) continue;
        island.bytes.consume(next_ - island.begin);
        const auto size = static_cast<uint32_t>(island.bytes.size());
        bytes_.append(std::move(island.bytes));
        append(size, now);
    }
}

// Joins the bytes with the islands that they touch. Bytes that are there
// already stay.
void TcpReceiver::keep_apart(uint32_t begin, Bytes data) {
    const uint32_t end = begin + static_cast<uint32_t>(data.size());
    const auto first = std::ranges::find_if(
        islands_, [&](const Island& island) { return !is_before(island.end(), begin); });
    const auto last = std::find_if(
        first, islands_.end(), [&](const Island& island) { return is_before(end, island.begin); });
    if (first == last) {
        if (islands_.size() == kMostIslands) return;
        last_kept_ = begin;
        islands_.insert(first, {begin, {}})->bytes.append(data, room_);
        return;
    }
    last_kept_ = begin;
    Island joined{earlier(begin, first->begin), {}};
    for (auto island = first; island != last; ++island) {
        if (is_before(joined.end(), island->begin))
            joined.bytes.append(data.subspan(joined.end() - begin, island->begin - joined.end()),
                                room_);
        if (joined.bytes.empty())
            joined.bytes = std::move(island->bytes);
        else
            joined.bytes.append(std::move(island->bytes));
    }
    if (is_before(joined.end(), end)) joined.bytes.append(data.last(end - joined.end()), room_);
    *first = std::move(joined);
    islands_.erase(first + 1, last);
}

// Gives a reader that keeps up twice the room that it used during the last
// round trip.
void TcpReceiver::tune_window(Time round_trip, Time now) {
    if (now - tuned_ < (round_trip_ ? round_trip_ : round_trip)) return;
    const uint64_t taken = taken_ - taken_when_tuned_;
    taken_when_tuned_ = taken_;
    tuned_ = now;
    if (taken <= most_taken_) return;
    most_taken_ = taken;
    const uint64_t most = std::min(kMostWindow, 0xFFFFu << shift_);
    window_ = std::max(window_, static_cast<uint32_t>(std::min(2 * taken, most)));
}

// Moves the edge by steps that are worth a segment, so that the peer never
// sends crumbs.
void TcpReceiver::open_window(uint32_t segment_size) {
    const uint32_t step = std::min(segment_size, window_ / 2);
    const uint32_t edge = next_ - unread() - ended_ + window_;
    const bool has_unread = unread() > 0 || ended_;
    if (is_before(edge_, edge) &&
        (!has_unread || static_cast<int32_t>(edge - announced_) >= static_cast<int32_t>(step)))
        edge_ = edge;

    const int64_t left = static_cast<int32_t>(announced_ + ended_ - next_);
    if (left > 0 && window_ < 2 * left) {
        news_at_ = ~uint64_t{0};
        return;
    }
    int64_t worth = left + step;
    if (left > 0) worth = std::max(worth, 2 * left);
    news_at_ = static_cast<uint64_t>(
        std::max<int64_t>(static_cast<int64_t>(total_) + worth - int64_t{window_}, 0));
}

bool TcpReceiver::take_end() {
    if (ended_ || end_at_ != next_) return false;
    ended_ = true;
    ++next_;
    return true;
}

uint16_t TcpReceiver::window() const {
    const uint32_t open = is_before(next_, edge_) ? edge_ - next_ : 0;
    return static_cast<uint16_t>(std::min(open >> shift_, 0xFFFFu));
}

size_t TcpReceiver::sacks(std::span<SequenceRange> out) const {
    size_t count = 0;
    const auto add = [&](SequenceRange range) {
        if (count < out.size()) out[count++] = range;
    };
    if (duplicate_) add(*duplicate_);
    const auto is_last_kept = [this](const Island& island) {
        return !is_before(last_kept_, island.begin) && is_before(last_kept_, island.end());
    };
    const auto latest = std::ranges::find_if(islands_, is_last_kept);
    if (latest != islands_.end()) add({latest->begin, latest->end()});
    for (size_t i = islands_.size(); i-- > 0;)
        if (!is_last_kept(islands_[i])) add({islands_[i].begin, islands_[i].end()});
    return count;
}

void TcpReceiver::acknowledged(uint32_t segment_size) {
    duplicate_.reset();
    last_acknowledged_ = next_;
    if (!is_before(announced_, edge_)) return;
    announced_ = edge_;
    open_window(segment_size);
}

Buffer TcpReceiver::take() {
    Buffer first = bytes_.take_first();
    taken_ += first.size();
    return first;
}

}  // namespace torvale::netstack
