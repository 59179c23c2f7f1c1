#include <algorithm>
#include <ranges>
#include <utility>

#include "quic/driver.h"

namespace torvale::quic {
namespace {

constexpr size_t kMostUnsent = 128 * 1024;  // of one stream, while its writer goes on

Error reset_by_peer(uint64_t code) {
    return Error(ErrorKind::ConnectionReset, std::make_shared<StreamReset>(code));
}

}  // namespace

size_t StreamState::unsent(std::span<ngtcp2_vec> parts, bool* is_last) const {
    size_t count = 0;
    uint64_t total = 0;
    size_t skip = next_skip;
    for (size_t i = next; i < written.size() && count < parts.size(); ++i) {
        const Bytes part = written[i].data().subspan(std::exchange(skip, 0));
        parts[count++] = {const_cast<uint8_t*>(part.data()), part.size()};
        total += part.size();
    }
    *is_last = is_finished && sent + total == end;
    return count;
}

void StreamState::take_sent(uint64_t count) {
    sent += count;
    next_skip += count;
    while (next < written.size() && next_skip >= written[next].size())
        next_skip -= written[next++].size();
}

void StreamState::take_acked(uint64_t up_to) {
    acked = up_to;
    while (!written.empty() && front + written.front().size() <= up_to) {
        front += written.front().size();
        written.pop_front();
        --next;
    }
}

// What lies ready is still given out after the connection has ended.
Error Driver::error_of_streams() const {
    return Error(ErrorKind::NotConnected, failure_->cause);
}

StreamState* Driver::add_stream(int64_t id) {
    auto& stream = streams_[id] = std::make_shared<StreamState>(id);
    ngtcp2_conn_set_stream_user_data(conn_, id, stream.get());
    return stream.get();
}

Task<Result<std::shared_ptr<StreamState>>> Driver::open(bool one_way) {
    for (;;) {
        if (failure_) co_return fail(error_of_streams());
        int64_t id = 0;
        const int code = one_way ? ngtcp2_conn_open_uni_stream(conn_, &id, nullptr)
                                 : ngtcp2_conn_open_bidi_stream(conn_, &id, nullptr);
        if (code == 0) {
            add_stream(id);
            co_return streams_[id];
        }
        if (code != NGTCP2_ERR_STREAM_ID_BLOCKED)
            co_return fail(ErrorKind::Other, ngtcp2_strerror(code));
        co_await room_.wait();
    }
}

Task<Result<std::shared_ptr<StreamState>>> Driver::accept() {
    while (opened_.empty()) {
        if (failure_) co_return fail(error_of_streams());
        co_await acceptable_.wait();
    }
    auto stream = std::move(opened_.front());
    opened_.pop_front();
    if (stream->is_closed) {
        admit_another(stream->id);
        wake();
    }
    co_return stream;
}

void Driver::stream_opened(int64_t id) {
    add_stream(id);
    opened_.push_back(streams_[id]);
    acceptable_.wake_one();
}

void Driver::admit_another(int64_t id) {
    if (ngtcp2_conn_is_local_stream(conn_, id)) return;
    if (ngtcp2_is_bidi_stream(id))
        ngtcp2_conn_extend_max_streams_bidi(conn_, 1);
    else
        ngtcp2_conn_extend_max_streams_uni(conn_, 1);
}

void Driver::stream_closed(int64_t id, uint64_t code) {
    const auto found = streams_.find(id);
    if (found == streams_.end()) return;
    // Until somebody accepts it, it counts, as it is kept.
    if (std::ranges::find(opened_, found->second) == opened_.end()) admit_another(id);
    StreamState& stream = *found->second;
    unacked_ -= stream.sent - stream.acked;
    stream.is_closed = true;
    if (!stream.has_sent_end || stream.acked < stream.end) fail_writing(stream, code);
    if (!stream.has_ended) fail_reading(stream, code);
    stream.written.clear();
    stream.writable.wake_all();
    streams_.erase(found);
}

bool Driver::can_read(int64_t id) const {
    return ngtcp2_is_bidi_stream(id) || !ngtcp2_conn_is_local_stream(conn_, id);
}

bool Driver::can_write(int64_t id) const {
    return ngtcp2_is_bidi_stream(id) || ngtcp2_conn_is_local_stream(conn_, id);
}

void Driver::fail_reading(StreamState& stream, uint64_t code) {
    if (!stream.read_failure) stream.read_failure = reset_by_peer(code);
    stream.readable.wake_all();
}

void Driver::fail_writing(StreamState& stream, uint64_t code) {
    if (!stream.write_failure) stream.write_failure = reset_by_peer(code);
    stream.writable.wake_all();
}

// Reading.

void Driver::got_data(StreamState& stream, Bytes data, bool is_last) {
    if (stream.is_dropped) {
        credit(data.size());
    } else if (!data.empty()) {
        Buffer* last = stream.received.empty() ? nullptr : &stream.received.back();
        if (!last || last->free_space().size() < data.size()) {
            // A long transfer fills whole buffers; a short message needs little.
            const bool is_long = last || data.size() > 1000;
            last = &stream.received.emplace_back(
                Buffer::take(is_long ? Buffer::kStreamRead : data.size()));
        }
        std::ranges::copy(data, last->free_space().data());
        last->fill(data.size());
    }
    stream.has_ended |= is_last;
    stream.readable.wake_one();
}

// Tells the peer of what was read once that is worth a packet.
void Driver::credit(uint64_t count) {
    unreported_ += count;
    if (unreported_ < report_after_) return;
    ngtcp2_conn_extend_max_offset(conn_, std::exchange(unreported_, 0));
    wake();
}

Task<Result<Buffer>> Driver::read(std::shared_ptr<StreamState> stream) {
    while (stream->received.empty()) {
        if (stream->has_ended) co_return Buffer();
        if (stream->read_failure) co_return fail(*stream->read_failure);
        if (failure_) co_return fail(error_of_streams());
        co_await stream->readable.wait();
    }
    Buffer data = std::move(stream->received.front());
    stream->received.pop_front();
    stream->unreported += data.size();
    if (stream->unreported >= report_after_ && !stream->is_closed) {
        ngtcp2_conn_extend_max_stream_offset(conn_, stream->id,
                                             std::exchange(stream->unreported, 0));
        wake();
    }
    credit(data.size());
    co_return data;
}

void Driver::stop_reading(StreamState& stream, uint64_t code) {
    if (stream.is_closed || stream.has_ended || stream.read_failure || failure_) return;
    stream.read_failure = Error(ErrorKind::BrokenPipe);
    ngtcp2_conn_shutdown_stream_read(conn_, stream.id, code);
    wake();
}

// Writing.

Task<Result<>> Driver::write(std::shared_ptr<StreamState> stream, Buffer data) {
    if (stream->is_finished) co_return fail(ErrorKind::BrokenPipe);
    if (!data.empty() && !stream->is_closed) {
        stream->end += data.size();
        stream->written.push_back(std::move(data));
        enqueue(*stream);
        wake();
    }
    for (;;) {
        if (stream->write_failure) co_return fail(*stream->write_failure);
        if (failure_) co_return fail(error_of_streams());
        if (stream->end - stream->sent <= kMostUnsent) co_return Result<>{};
        co_await stream->writable.wait();
    }
}

Result<> Driver::finish(StreamState& stream) {
    if (stream.write_failure) return fail(*stream.write_failure);
    if (failure_) return fail(error_of_streams());
    if (std::exchange(stream.is_finished, true)) return {};
    enqueue(stream);
    wake();
    return {};
}

void Driver::reset(StreamState& stream, uint64_t code) {
    if (stream.is_closed || stream.write_failure || failure_) return;
    stream.write_failure = Error(ErrorKind::BrokenPipe);
    ngtcp2_conn_shutdown_stream_write(conn_, stream.id, code);
    stream.writable.wake_all();
    wake();
}

void Driver::drop(StreamState& stream) {
    stream.is_dropped = true;
    for (const Buffer& unread : std::exchange(stream.received, {}))
        credit(unread.size());
    if (failure_) return;
    if (can_write(stream.id) && !stream.write_failure) (void)finish(stream);  // it has not failed
    if (can_read(stream.id)) stop_reading(stream, 0);
}

Task<> Driver::wait_until_written(std::shared_ptr<StreamState> stream) {
    while (!failure_ && !stream->write_failure && !stream->is_closed &&
           (stream->acked < stream->end || (stream->is_finished && !stream->has_sent_end)))
        co_await stream->writable.wait();
}

void Driver::enqueue(StreamState& stream) {
    if (stream.is_waiting || !stream.has_work() || stream.is_closed) return;
    stream.is_waiting = true;
    waiting_.push_back(streams_.at(stream.id));
}

void Driver::leave_queue(StreamState& stream) {
    stream.is_waiting = false;
    std::erase_if(waiting_, [&](const auto& waiting) { return waiting.get() == &stream; });
}

StreamState* Driver::next_stream() {
    while (!waiting_.empty()) {
        StreamState& stream = *waiting_.front();
        if (stream.has_work() && !stream.is_closed) {
            const bool needs_credit = stream.sent < stream.end;
            const bool has_credit =
                unacked_ < send_window_ && ngtcp2_conn_get_max_data_left(conn_) > 0;
            return !needs_credit || has_credit ? &stream : nullptr;
        }
        stream.is_waiting = false;
        waiting_.pop_front();
    }
    return nullptr;
}

void Driver::data_sent(StreamState& stream, uint64_t count, bool is_last) {
    stream.take_sent(count);
    unacked_ += count;
    if (is_last && stream.sent == stream.end) stream.has_sent_end = true;
    if (stream.end - stream.sent <= kMostUnsent / 2) stream.writable.wake_all();
    // The next one's turn, unless this one is nearly done: short messages keep their order.
    constexpr uint64_t kNearlyDone = 1500;
    if (waiting_.size() > 1 && stream.end - stream.sent > kNearlyDone) {
        waiting_.push_back(std::move(waiting_.front()));
        waiting_.pop_front();
    }
}

void Driver::data_acked(StreamState& stream, uint64_t up_to) {
    unacked_ -= up_to - stream.acked;
    stream.take_acked(up_to);
    if (stream.acked == stream.end) stream.writable.wake_all();
}

// Whether something that was written is still to arrive.
bool Driver::has_last_words() const {
    return unacked_ > 0 || !outgoing_.empty() ||
           std::ranges::any_of(streams_,
                               [](const auto& entry) { return entry.second->has_work(); });
}

// Datagrams.

size_t Driver::largest_datagram() const {
    constexpr size_t kPacketNumber = 4;
    constexpr size_t kTag = 16;
    constexpr size_t kFrameHead = 3;
    const ngtcp2_transport_params* peer = ngtcp2_conn_get_remote_transport_params(conn_);
    const uint64_t allowed = peer ? peer->max_datagram_frame_size : 0;
    const size_t packet_head = 1 + ngtcp2_conn_get_dcid(conn_)->datalen + kPacketNumber;
    const uint64_t room = std::min<uint64_t>(allowed, datagram_size() - packet_head - kTag);
    return room > kFrameHead ? room - kFrameHead : 0;
}

OutgoingDatagrams::Room Driver::room_for_datagram(Clock::time_point now) const {
    const size_t room = largest_datagram();
    const size_t growth = packet_size_.is_finding_out(now) ? kLargestPacket - datagram_size() : 0;
    return {room, room + growth};
}

Result<> Driver::send_datagrams(std::vector<Buffer> datagrams) {
    TRY(outgoing_.add(std::move(datagrams)));
    wake();
    return {};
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
