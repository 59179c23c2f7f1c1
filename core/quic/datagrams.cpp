#include "quic/datagrams.h"

#include <algorithm>
#include <iterator>
#include <ranges>
#include <utility>

namespace torvale::quic {
namespace {

constexpr size_t kMostOutgoingBytes = 1024 * 1024;
constexpr size_t kFewOutgoingBytes = 64 * 1024;  // that make nobody wait
constexpr size_t kMostIncomingBytes = 2 * 1024 * 1024;

// What a datagram that waits for its reader takes up: even an empty one has storage.
size_t cost_of(const Buffer& datagram) {
    return std::max(datagram.size(), Buffer::kDatagramHeadRoom);
}

}  // namespace

Result<> OutgoingDatagrams::add(std::vector<Buffer> datagrams) {
    if (failure_) return fail(*failure_);
    for (Buffer& datagram : datagrams) {
        bytes_ += datagram.size();
        waiting_.push_back(std::move(datagram));
    }
    while (bytes_ > kMostOutgoingBytes)
        drop_next();
    return {};
}

void OutgoingDatagrams::end(Error error) {
    failure_ = std::move(error);
    left_.wake_all();
}

Task<> OutgoingDatagrams::room() {
    while (bytes_ > kFewOutgoingBytes && !failure_)
        co_await left_.wait();
}

// A new connection still finds out how much its path carries, which takes a round trip or two. What
// comes meanwhile is often the beginning of another connection, which would wait long for a second
// try.
const Buffer* OutgoingDatagrams::next(Room room) {
    constexpr size_t kMostLong = 256;
    const bool may_grow = room.soon > room.now;
    if (!long_.empty() && (room.now != room_then_ || !may_grow)) {
        for (Buffer& datagram : std::exchange(long_, {}) | std::views::reverse) {
            bytes_ += datagram.size();
            waiting_.push_front(std::move(datagram));
        }
    }
    while (!waiting_.empty() && waiting_.front().size() > room.now) {
        Buffer datagram = take_next();
        if (datagram.size() > room.soon || long_.size() == kMostLong) continue;
        room_then_ = room.now;
        long_.push_back(std::move(datagram));
    }
    return waiting_.empty() ? nullptr : &waiting_.front();
}

Buffer OutgoingDatagrams::take_next() {
    Buffer datagram = std::move(waiting_.front());
    waiting_.pop_front();
    bytes_ -= datagram.size();
    if (bytes_ <= kFewOutgoingBytes) left_.wake_all();
    return datagram;
}

void OutgoingDatagrams::drop_next() {
    (void)take_next();
}

void IncomingDatagrams::add(Bytes data) {
    ready_.push_back(Buffer::copy_of(data, Buffer::kDatagramHeadRoom));
    bytes_ += cost_of(ready_.back());
    while (bytes_ > kMostIncomingBytes) {
        bytes_ -= cost_of(ready_.front());
        ready_.pop_front();
    }
    came_.wake_one();
}

void IncomingDatagrams::end(Error error) {
    failure_ = std::move(error);
    came_.wake_all();
}

Task<Result<std::vector<Buffer>>> IncomingDatagrams::take_all() {
    while (ready_.empty()) {
        if (failure_) co_return fail(*failure_);
        co_await came_.wait();
    }
    bytes_ = 0;
    std::vector<Buffer> all(std::make_move_iterator(ready_.begin()),
                            std::make_move_iterator(ready_.end()));
    ready_.clear();
    co_return all;
}

}  // namespace torvale::quic
