#include "mux/yamux.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "async/race.h"
#include "async/wait_for.h"
#include "base/big_endian.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr size_t kHeadSize = 12;
constexpr uint32_t kWindow = 256 * 1024;
constexpr uint32_t kLeastUpdate = kWindow / 2;
constexpr size_t kMostAccepted = 1000;
constexpr size_t kMostUnanswered = 256;

constexpr auto kSilence = 30s;          // until the peer has to show itself
constexpr auto kLongestSilence = 1min;  // of a server: TCP may try again after 51 seconds
constexpr auto kPatience = 5min;        // with a client, whose network may stand still for a while
constexpr auto kOpenLimit = 5s;         // for the peer to take a stream
constexpr auto kFarewell = 5s;          // for the peer to end one that this end has left
constexpr auto kLastWords = 10s;

enum Flag : uint16_t { kOpen = 1, kAnswer = 2, kEnd = 4, kReset = 8 };
constexpr uint32_t kProtocolError = 1;

}  // namespace

struct YamuxSession::Head {
    Type type;
    uint16_t flags;
    uint32_t stream;
    uint32_t value;  // how long the payload is, or by how much the window grows

    bool has(Flag flag) const { return flags & flag; }

    void write(std::span<uint8_t> out) const {
        out[0] = 0;
        out[1] = uint8_t(type);
        write_big_endian(flags, out.subspan(2, 2));
        write_big_endian(stream, out.subspan(4, 4));
        write_big_endian(value, out.subspan(8, 4));
    }
};

YamuxSession::YamuxSession(std::unique_ptr<Stream> below, AcceptStream accept)
    : FramedSession({.head = kHeadSize,
                     .longest_payload = 64 * 1024 - kHeadSize,
                     .first_stream = 1,
                     .ends_both_ways = false,
                     .window = kWindow},
                    std::move(below), std::move(accept)) {}

void YamuxSession::say(Type type, uint16_t flags, uint32_t stream, uint32_t value) {
    Head{type, flags, stream, value}.write(put_urgent());
    wake_writer();
}

void YamuxSession::put_data_head(std::span<uint8_t> head, uint32_t stream, size_t size) const {
    Head{Type::Data, 0, stream, uint32_t(size)}.write(head);
}

void YamuxSession::put_end(std::span<uint8_t> head, uint32_t stream) const {
    Head{Type::Window, kEnd, stream, 0}.write(head);
}

// The writer isn't woken: this leaves with the first data.
void YamuxSession::say_open(uint32_t stream) {
    Head{Type::Window, kOpen, stream, 0}.write(put_urgent());
    find(stream)->awaits_answer_ = true;
    ++unanswered_;
    openings_.push_back({stream, Clock::now()});
    opened_.wake_all();
}

Task<> YamuxSession::may_open() {
    while (!failure_ && unanswered_ >= kMostUnanswered)
        co_await room_.wait();
}

void YamuxSession::answered(FramedStream& stream) {
    if (!std::exchange(stream.awaits_answer_, false)) return;
    --unanswered_;
    room_.wake_one();
}

Task<Result<>> YamuxSession::take_frame(StreamReader* reader) {
    const Bytes bytes = reader->buffered();
    const uint8_t version = bytes[0], type = bytes[1];
    const Head head{Type(type), big_endian<uint16_t>(bytes.subspan(2, 2)),
                    big_endian<uint32_t>(bytes.subspan(4, 4)),
                    big_endian<uint32_t>(bytes.subspan(8, 4))};
    reader->consume(kHeadSize);
    if (version != 0) co_return fail(ErrorKind::InvalidData, "yamux: invalid protocol version");
    switch (head.type) {
        case Type::Data:
        case Type::Window:
            co_return co_await take_stream_frame(reader, &head);
        case Type::Ping:
            if (head.has(kOpen)) say(Type::Ping, kAnswer, 0, head.value);
            co_return Result<>{};  // whatever comes shows that the peer is there
        case Type::GoAway:
            if (head.value != 0)
                co_return fail(ErrorKind::ConnectionReset,
                               fmt::format("yamux: remote sent go away, code {}", head.value));
            is_leaving_ = true;
            co_return Result<>{};
    }
    co_return fail(ErrorKind::InvalidData, "yamux: invalid message type");
}

Task<Result<>> YamuxSession::take_stream_frame(StreamReader* reader, const Head* head) {
    const uint32_t id = head->stream;
    const size_t size = head->type == Type::Data ? head->value : 0;
    if (head->has(kOpen)) {
        if (accept_ && id % 2 == 0)
            co_return fail(ErrorKind::InvalidData, "both yamux endpoints are clients");
        if (accept_ && find(id)) co_return co_await refuse_repeated();
        if (accept_ && streams() < kMostAccepted && !lingering_.contains(id)) {
            say(Type::Window, kAnswer, id, 0);
            accept(id);
        } else {
            say(Type::Window, kReset, id, 0);
        }
    }
    if (head->has(kEnd) || head->has(kReset)) lingering_.erase(id);
    FramedStream* stream = find(id);
    if (stream && head->has(kAnswer)) answered(*stream);
    if (stream && head->has(kReset)) {
        stream->fail_with(Error(ErrorKind::ConnectionReset, "yamux: stream reset"));
        answered(*stream);
    }
    if (stream && head->type == Type::Window) {
        stream->may_send_ += std::min(head->value, UINT32_MAX - stream->may_send_);
        wants_turn(*stream);
    }
    if (stream && size > 0) {
        if (size > stream->may_come_)
            co_return fail(ErrorKind::InvalidData, "yamux: receive window exceeded");
        stream->may_come_ -= uint32_t(size);
    }
    CO_TRY(co_await take_payload(reader, id, size));
    stream = find(id);
    if (stream && head->has(kEnd)) stream->peer_ended();
    co_return Result<>{};
}

// The peer has to learn why this ends.
Task<Result<>> YamuxSession::refuse_repeated() {
    say(Type::GoAway, 0, 0, kProtocolError);
    farewell_ = Error(ErrorKind::InvalidData, "yamux: a stream was opened twice");
    co_await sleep(kLastWords);
    co_return fail(*farewell_);
}

void YamuxSession::consumed(FramedStream& stream, size_t) {
    if (stream.has_ended_ || stream.failure_) return;
    const size_t promised = stream.may_come_ + stream.unread_;
    if (promised + kLeastUpdate > kWindow) return;
    const auto more = uint32_t(kWindow - promised);
    stream.may_come_ += more;
    say(Type::Window, 0, stream.id_, more);
}

void YamuxSession::left(FramedStream& stream) {
    answered(stream);
    if (stream.failure_) return;
    if (!stream.has_sent_end_) return say(Type::Window, kReset, stream.id_, 0);
    if (stream.has_ended_) return;
    // A reset right behind the end would look like a failure to the peer's reader.
    lingering_.insert(stream.id_);
    farewells_.push_back({stream.id_, Clock::now()});
    said_farewell_.wake_all();
}

void YamuxSession::break_off(FramedStream& stream) {
    say(Type::Window, kReset, stream.id_, 0);
    stream.fail_with(Error(ErrorKind::BrokenPipe));
}

Task<Result<>> YamuxSession::watch() {
    return try_both(try_both(watch_openings(), watch_farewells()), ask_for_life());
}

Task<Result<>> YamuxSession::ask_for_life() {
    for (;;) {
        // Earlier when it doesn't take a stream.
        while (last_read_ + kSilence > Clock::now() &&
               !co_await timeout(last_read_ + kSilence - Clock::now(), wait_for(&wants_ping_)))
            ;
        const auto asked = Clock::now();
        say(Type::Ping, kOpen, 0, last_ping_++);
        co_await sleep(accept_ ? kPatience : last_read_ + kLongestSilence - asked);
        if (last_read_ < asked)  // whatever came would have shown that it is there
            co_return fail(ErrorKind::TimedOut, "the multiplexed connection is dead");
    }
}

// A server that says nothing to an opening may take its time with the first data, but not when it
// is silent altogether.
Task<Result<>> YamuxSession::watch_openings() {
    for (;;) {
        while (openings_.empty())
            co_await opened_.wait();
        FramedStream* stream = find(openings_.front().stream);
        const auto limit = std::max(openings_.front().time, last_read_) + kOpenLimit;
        if (stream && stream->awaits_answer_ && limit > Clock::now()) {
            co_await sleep(limit - Clock::now());
            continue;
        }
        const Moment opening = openings_.front();
        openings_.pop_front();
        if (!stream || !stream->awaits_answer_) continue;
        asked_ = opening.time;
        say(Type::Window, kReset, stream->id_, 0);
        answered(*stream);
        stream->fail_with(Error(ErrorKind::TimedOut, "the server doesn't take the stream"));
        wants_ping_.wake_all();
    }
}

Task<Result<>> YamuxSession::watch_farewells() {
    for (;;) {
        while (farewells_.empty())
            co_await said_farewell_.wait();
        const Moment next = farewells_.front();
        if (const auto left = next.time + kFarewell - Clock::now(); left > 0s) {
            co_await sleep(left);
            continue;
        }
        farewells_.pop_front();
        if (lingering_.erase(next.stream)) say(Type::Window, kReset, next.stream, 0);
    }
}

}  // namespace torvale
