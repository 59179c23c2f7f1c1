#include "quic/streams.h"

#include <algorithm>
#include <utility>

namespace torvale::quic {
namespace {

constexpr size_t kMostUnsent = 128 * 1024;  // of one stream, while its writer goes on

// So many times the connection's window may lie unread in streams that the peer has opened. What
// comes then counts against the window until it is read, and holds the others up.
constexpr uint64_t kMostWindowsUnread = 4;

}  // namespace

Streams::Streams(const TransportOptions& options, Bell& writer)
    : writer_(writer),
      send_window_(options.send_window),
      most_unread_(kMostWindowsUnread * std::min(options.connection_window, UINT64_MAX / 8)),
      trusts_peer_(options.trusts_peer),
      report_after_(std::min(options.stream_window, options.first_window()) / 16),
      withheld_(options.connection_window - options.first_window()),
      withheld_streams_(options.most_streams - options.first_streams()) {}

void Streams::end(Error error) {
    failure_ = std::move(error);
    for (const auto& [id, stream] : all_) {
        stream->readable.wake_all();
        stream->writable.wake_all();
    }
    acceptable_.wake_all();
    room_.wake_all();
}

std::shared_ptr<StreamState> Streams::add(int64_t id) {
    auto stream = all_[id] = std::make_shared<StreamState>(id);
    ngtcp2_conn_set_stream_user_data(conn_, id, stream.get());
    return stream;
}

Task<Result<std::shared_ptr<StreamState>>> Streams::open(bool one_way) {
    for (;;) {
        if (failure_) co_return fail(*failure_);
        int64_t id = 0;
        const int code = one_way ? ngtcp2_conn_open_uni_stream(conn_, &id, nullptr)
                                 : ngtcp2_conn_open_bidi_stream(conn_, &id, nullptr);
        if (code == 0) co_return add(id);
        if (code != NGTCP2_ERR_STREAM_ID_BLOCKED)
            co_return fail(ErrorKind::Other, ngtcp2_strerror(code));
        co_await room_.wait();
    }
}

void Streams::got_room() {
    room_.wake_all();
}

bool Streams::has_room() const {
    constexpr auto kPatience = std::chrono::seconds(2);
    const bool is_full = !all_.empty() && ngtcp2_conn_get_streams_bidi_left(conn_) == 0;
    const bool is_blocked = blocked_since_ && Clock::now() - *blocked_since_ > kPatience &&
                            ngtcp2_conn_get_max_data_left(conn_) == 0;
    return !is_full && !is_blocked;
}

Task<Result<std::shared_ptr<StreamState>>> Streams::accept() {
    while (opened_.empty()) {
        if (failure_) co_return fail(*failure_);
        co_await acceptable_.wait();
    }
    auto stream = std::move(opened_.front());
    opened_.pop_front();
    if (stream->is_closed) {
        admit_another(stream->id);
        writer_.ring();
    }
    co_return stream;
}

void Streams::opened(int64_t id) {
    opened_.push_back(add(id));
    acceptable_.wake_one();
}

void Streams::admit_another(int64_t id) {
    if (ngtcp2_conn_is_local_stream(conn_, id)) return;
    if (ngtcp2_is_bidi_stream(id))
        ngtcp2_conn_extend_max_streams_bidi(conn_, 1);
    else
        ngtcp2_conn_extend_max_streams_uni(conn_, 1);
}

void Streams::closed(int64_t id, uint64_t code) {
    const auto found = all_.find(id);
    if (found == all_.end()) return;
    // Until somebody accepts it, it counts, as it is kept.
    if (std::ranges::find(opened_, found->second) == opened_.end()) admit_another(id);
    StreamState& stream = *found->second;
    unacked_ -= stream.sent - stream.acked;
    stream.is_closed = true;
    if (!stream.has_sent_end || stream.acked < stream.end) stream.fail_writing(code);
    if (!stream.has_ended) stream.fail_reading(code);
    stream.written.clear();
    stream.writable.wake_all();
    all_.erase(found);
}

bool Streams::is_from_peer(const StreamState& stream) const {
    return !ngtcp2_conn_is_local_stream(conn_, stream.id);
}

bool Streams::can_read(int64_t id) const {
    return ngtcp2_is_bidi_stream(id) || !ngtcp2_conn_is_local_stream(conn_, id);
}

bool Streams::can_write(int64_t id) const {
    return ngtcp2_is_bidi_stream(id) || ngtcp2_conn_is_local_stream(conn_, id);
}

// Reading.

void Streams::received(StreamState& stream, Bytes data, bool is_last) {
    const bool is_kept = !stream.is_dropped && !data.empty();
    if (is_kept) stream.take_received(data);
    const uint64_t unread = is_kept && is_from_peer(stream) ? data.size() : 0;
    unread_ += unread;
    const uint64_t withheld = unread_ > (trusts_peer_ ? most_unread_ : withheld_) ? unread : 0;
    withheld_ += withheld;
    credit(data.size() - withheld);
    stream.has_ended |= is_last;
    stream.readable.wake_one();
}

void Streams::trust() {
    trusts_peer_ = true;
    credit(std::exchange(withheld_, 0));
    const uint64_t more = std::exchange(withheld_streams_, 0);
    ngtcp2_conn_extend_max_streams_bidi(conn_, more);
    ngtcp2_conn_extend_max_streams_uni(conn_, more);
    writer_.ring();
}

void Streams::have_read(const StreamState& stream, uint64_t count) {
    if (!is_from_peer(stream)) return;
    unread_ -= count;
    const uint64_t now_credited = std::min(withheld_, count);
    withheld_ -= now_credited;
    credit(now_credited);
}

// Tells the peer once it is worth a packet.
void Streams::credit(uint64_t count) {
    unreported_ += count;
    if (unreported_ < report_after_) return;
    ngtcp2_conn_extend_max_offset(conn_, std::exchange(unreported_, 0));
    writer_.ring();
}

Task<Result<Buffer>> Streams::read(std::shared_ptr<StreamState> stream) {
    while (stream->received.empty()) {
        if (stream->has_ended) co_return Buffer();
        if (stream->read_failure) co_return fail(*stream->read_failure);
        if (failure_) co_return fail(*failure_);
        co_await stream->readable.wait();
    }
    Buffer data = std::move(stream->received.front());
    stream->received.pop_front();
    have_read(*stream, data.size());
    stream->unreported += data.size();
    if (stream->unreported >= report_after_ && !stream->is_closed) {
        ngtcp2_conn_extend_max_stream_offset(conn_, stream->id,
                                             std::exchange(stream->unreported, 0));
        writer_.ring();
    }
    co_return data;
}

void Streams::stop_reading(StreamState& stream, uint64_t code) {
    if (stream.is_closed || stream.has_ended || stream.read_failure || failure_) return;
    stream.read_failure = Error(ErrorKind::BrokenPipe);
    ngtcp2_conn_shutdown_stream_read(conn_, stream.id, code);
    writer_.ring();
}

// Writing.

Task<Result<>> Streams::write(std::shared_ptr<StreamState> stream, Buffer data) {
    if (stream->is_finished) co_return fail(ErrorKind::BrokenPipe);
    if (!data.empty() && !stream->is_closed) {
        stream->end += data.size();
        stream->written.push_back(std::move(data));
        turns_.add(*stream);
        writer_.ring();
    }
    for (;;) {
        if (stream->write_failure) co_return fail(*stream->write_failure);
        if (failure_) co_return fail(*failure_);
        if (stream->end - stream->sent <= kMostUnsent) co_return Result<>{};
        co_await stream->writable.wait();
    }
}

Result<> Streams::finish(StreamState& stream) {
    if (stream.write_failure) return fail(*stream.write_failure);
    if (failure_) return fail(*failure_);
    if (std::exchange(stream.is_finished, true)) return {};
    turns_.add(stream);
    writer_.ring();
    return {};
}

void Streams::reset(StreamState& stream, uint64_t code) {
    if (stream.is_closed || stream.write_failure || failure_) return;
    stream.write_failure = Error(ErrorKind::BrokenPipe);
    ngtcp2_conn_shutdown_stream_write(conn_, stream.id, code);
    stream.writable.wake_all();
    writer_.ring();
}

void Streams::drop(StreamState& stream) {
    stream.is_dropped = true;
    uint64_t unread = 0;
    for (const Buffer& data : std::exchange(stream.received, {}))
        unread += data.size();
    if (failure_) return;
    have_read(stream, unread);
    if (can_write(stream.id) && !stream.write_failure) (void)finish(stream);  // it has not failed
    if (can_read(stream.id)) stop_reading(stream, 0);
}

Task<> Streams::wait_until_written(std::shared_ptr<StreamState> stream) {
    while (!failure_ && !stream->write_failure && !stream->is_closed &&
           (stream->acked < stream->end || (stream->is_finished && !stream->has_sent_end)))
        co_await stream->writable.wait();
}

StreamState* Streams::next_to_send() {
    StreamState* stream = turns_.next();
    if (!stream || stream->sent == stream->end) return stream;  // an end needs no credit
    if (ngtcp2_conn_get_max_data_left(conn_) > 0) {
        blocked_since_.reset();
        return unacked_ < send_window_ ? stream : nullptr;
    }
    if (!blocked_since_) blocked_since_ = Clock::now();
    return nullptr;
}

void Streams::sent(StreamState& stream, uint64_t count, bool is_last) {
    stream.take_sent(count);
    unacked_ += count;
    if (is_last && stream.sent == stream.end) stream.has_sent_end = true;
    if (stream.end - stream.sent <= kMostUnsent / 2) stream.writable.wake_all();
    turns_.pass_on();
}

void Streams::fail_sending(StreamState& stream) {
    turns_.remove(stream);
    stream.fail_writing(0);
}

void Streams::acked(StreamState& stream, uint64_t up_to) {
    unacked_ -= up_to - stream.acked;
    stream.take_acked(up_to);
    if (stream.acked == stream.end) stream.writable.wake_all();
}

bool Streams::has_last_words() const {
    return unacked_ > 0 ||
           std::ranges::any_of(all_, [](const auto& entry) { return entry.second->has_work(); });
}

}  // namespace torvale::quic

// This version of the library waits for the acknowledgement of what was sent on a peer's one-way
// stream, which is nothing, and so never ends the stream nor admits another in its place. It gets
// to know here that there is nothing to wait for.
static_assert(NGTCP2_VERSION_NUM == 0x000c01, "see whether this is still needed");

extern "C" {

void __real_ngtcp2_strm_init(void* stream, int64_t id, uint32_t flags, uint64_t most_received,
                             uint64_t most_sent, void* user, void* frames, const void* memory);
void __wrap_ngtcp2_strm_init(void* stream, int64_t id, uint32_t flags, uint64_t most_received,
                             uint64_t most_sent, void* user, void* frames, const void* memory) {
    constexpr uint32_t kEndIsAcknowledged = 0x40;
    const bool only_receives = !ngtcp2_is_bidi_stream(id) && most_received > 0;
    if (only_receives) flags |= kEndIsAcknowledged;
    __real_ngtcp2_strm_init(stream, id, flags, most_received, most_sent, user, frames, memory);
}

}  // extern "C"
