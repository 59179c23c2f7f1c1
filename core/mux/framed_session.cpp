#include "mux/framed_session.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "async/race.h"
#include "net/kept_buffers.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr size_t kBatch = 64 * 1024;       // of frames that leave together
constexpr size_t kWorthwhile = 4 * 1024;   // of a stream's data, rather than wait for more room
constexpr size_t kMostUrgent = 64 * 1024;  // for a peer that doesn't read
constexpr auto kPatience = 5s;             // until a silent peer gets nothing new

}  // namespace

FramedSession::FramedSession(const Form& form, std::unique_ptr<Stream> below, AcceptStream accept)
    : form_(form),
      accept_(std::move(accept)),
      below_(std::move(below)),
      next_stream_(form.first_stream) {}

Task<> FramedSession::run(std::shared_ptr<FramedSession> self) {
    struct End {
        FramedSession& session;
        Error error{ErrorKind::BrokenPipe, "the multiplexed connection was closed"};
        ~End() { session.end(std::move(error)); }
    } end{*self};
    const auto ended =
        co_await try_both(try_both(self->write_frames(), self->read_frames()), self->watch());
    end.error = ended.error();
}

void FramedSession::end(Error error) {
    below_.reset();
    failure_ = std::move(error);
    for (const auto& [id, stream] : streams_)
        if (!stream->failure_) stream->fail_with(*failure_);
    room_.wake_all();
}

bool FramedSession::is_open() const {
    return !failure_ && !farewell_ && !is_leaving_ && !silent_since() &&
           next_stream_ <= UINT32_MAX - 2;
}

std::optional<Clock::time_point> FramedSession::silent_since() const {
    return asked_ && Clock::now() - *asked_ > kPatience ? asked_ : std::nullopt;
}

bool FramedSession::may_stand_still() const {
    return !form_.window && std::ranges::any_of(streams_, [](const auto& stream) {
        return stream.second->transfer_.is_large();
    });
}

Task<Result<std::unique_ptr<Stream>>> FramedSession::open(std::shared_ptr<const void> owner) {
    co_await may_open();
    if (failure_) co_return fail(*failure_);
    if (is_leaving_ || next_stream_ > UINT32_MAX - 2)
        co_return fail(ErrorKind::BrokenPipe, "the multiplexed connection takes no more streams");
    // Says so together with the first data.
    const uint32_t id = std::exchange(next_stream_, next_stream_ + 2);
    auto stream = std::make_unique<FramedStream>(shared_from_this(), std::move(owner), id);
    say_open(id);
    if (!asked_) asked_ = Clock::now();
    co_return stream;
}

void FramedSession::accept(uint32_t id) {
    accept_(std::make_unique<FramedStream>(shared_from_this(), nullptr, id));
}

Task<Result<>> FramedSession::read_frames() {
    StreamReader reader(*below_);
    for (unsigned round = 1;; ++round) {
        CO_TRY(co_await reader.need(form_.head));
        last_read_ = Clock::now();
        asked_.reset();
        CO_TRY(co_await take_frame(&reader));
        if (urgent_.size() > kMostUrgent)
            co_return fail(ErrorKind::OutOfResources, "the peer doesn't read");
        if (round % 64 == 0) co_await Yield{};
    }
}

Task<Result<>> FramedSession::take_payload(StreamReader* reader, uint32_t id, size_t size) {
    while (size > 0) {
        Buffer data = CO_TRY(co_await reader->read(size));
        if (data.empty()) co_return fail(ErrorKind::UnexpectedEof);
        last_read_ = Clock::now();
        size -= data.size();
        if (FramedStream* stream = find(id)) stream->take(std::move(data));
    }
    co_return Result<>{};
}

std::span<uint8_t> FramedSession::put_urgent() {
    urgent_.resize(urgent_.size() + form_.head);
    return std::span(urgent_).last(form_.head);
}

void FramedSession::wants_turn(FramedStream& stream) {
    const bool has_something = !stream.unsent_.empty() || stream.is_ending_;
    if (!has_something || std::exchange(stream.has_turn_, true)) return;
    turns_.push_back(stream.id_);
    wake_writer();
}

Buffer FramedSession::gather() {
    Buffer batch = Buffer::take(std::max(kBatch, urgent_.size()));
    std::ranges::copy(urgent_, batch.append(urgent_.size()).data());
    urgent_ = {};
    for (; !turns_.empty(); turns_.pop_front()) {
        FramedStream* stream = find(turns_.front());
        if (!stream) continue;
        const size_t room = batch.free_space().size();
        const size_t wanted =
            std::min<size_t>({stream->unsent_.size(), form_.longest_payload, stream->may_send_});
        if (room < 2 * form_.head + std::min(wanted, kWorthwhile)) break;
        const size_t size = std::min(wanted, room - 2 * form_.head);
        if (size > 0) {
            put_data_head(batch.append(form_.head), stream->id_, size);
            std::memcpy(batch.append(size).data(), stream->unsent_.data(), size);
            stream->unsent_ = stream->unsent_.subspan(size);
            stream->transfer_.move(size);
            if (form_.window) stream->may_send_ -= uint32_t(size);
        }
        if (stream->unsent_.empty() && stream->is_ending_ && !stream->has_sent_end_) {
            put_end(batch.append(form_.head), stream->id_);
            stream->has_sent_end_ = true;
        }
        stream->is_on_way_ = true;
        in_batch_.push_back(stream->id_);
        stream->has_turn_ = !stream->unsent_.empty() && stream->may_send_ > 0;
        if (stream->has_turn_) turns_.push_back(stream->id_);
    }
    return batch;
}

Task<Result<>> FramedSession::write_frames() {
    for (unsigned round = 1;; ++round) {
        if (round % 32 == 0) co_await Yield{};
        if (urgent_.empty() && turns_.empty()) {
            if (farewell_) co_return fail(*farewell_);
            co_await to_write_.wait();
            continue;
        }
        Buffer batch = gather();
        const std::vector<uint32_t> in_batch = std::exchange(in_batch_, {});
        if (!batch.empty()) {
            const Standstill::Wait wait(writing_);
            CO_TRY(co_await below_->write_buffer(std::move(batch)));
        }
        for (uint32_t id : in_batch)
            if (FramedStream* stream = find(id)) stream->batch_left();
    }
}

FramedStream::FramedStream(std::shared_ptr<FramedSession> session,
                           std::shared_ptr<const void> owner, uint32_t id)
    : session_(std::move(session)), owner_(std::move(owner)), id_(id) {
    if (const auto window = session_->form_.window) may_send_ = may_come_ = *window;
    session_->streams_.emplace(id_, this);
}

FramedStream::~FramedStream() {
    session_->streams_.erase(id_);
    if (session_->failure_) return;
    session_->unread_ -= unread_;
    session_->left(*this);
    session_->wake_writer();
}

void FramedStream::take(Buffer data) {
    if (has_ended_ || failure_) return;
    transfer_.move(data.size());
    unread_ += data.size();
    session_->unread_ += data.size();
    keep(received_, std::move(data));
    readable_.wake_all();
}

void FramedStream::consumed(size_t bytes) {
    unread_ -= bytes;
    session_->unread_ -= bytes;
    session_->consumed(*this, bytes);
}

Task<Result<>> FramedStream::shutdown() {
    CO_TRY(co_await MultiplexedStream::shutdown());
    if (ends_both_ways()) peer_ended();
    co_return Result<>{};
}

Task<> FramedStream::break_off(Clock::duration) {
    if (!failure_) session_->break_off(*this);
    return std::monostate();
}

}  // namespace torvale
