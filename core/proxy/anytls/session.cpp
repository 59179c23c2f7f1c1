#include "proxy/anytls/session.h"

#include <chrono>
#include <utility>

#include "async/race.h"
#include "async/wait_for.h"
#include "base/text.h"
#include "net/pipe.h"
#include "net/stream_reader.h"

namespace torvale::anytls {
namespace {

constexpr size_t kUsuallyWaiting = 128 * 1024;
constexpr size_t kMostWaiting = 4 * 1024 * 1024;
constexpr auto kStandstill = std::chrono::seconds(5);

// What the user of a stream has of it. The frame that ends a stream would cut the answer off.
class UsersEnd final : public LayeredStream {
  public:
    UsersEnd(std::unique_ptr<Stream> pipe, std::shared_ptr<const std::optional<Error>> refusal)
        : LayeredStream(std::move(pipe)), refusal_(std::move(refusal)) {}

    Task<Result<Buffer>> read() override {
        auto data = explained(co_await below_->read());
        if (data || *refusal_) co_return data;
        co_return fail(ErrorKind::ConnectionReset, "anytls session closed");
    }
    Task<Result<>> write(Bytes data) override { co_return explained(co_await below_->write(data)); }
    Task<Result<>> shutdown() override { return below_->shutdown(); }
    bool ends_both_ways() const override { return true; }

  private:
    template <class T>
    Result<T> explained(Result<T> result) const {
        if (!result && *refusal_) return fail(**refusal_);
        return result;
    }

    const std::shared_ptr<const std::optional<Error>> refusal_;
};

}  // namespace

void Session::start() {
    scope_.spawn_until_cancelled(holding(shared_from_this(), run()));
}

Task<> Session::run() {
    const struct End {
        ~End() {
            self.closed_.cancel();
            self.changed_.wake_all();
        }

        Session& self;
    } end{*this};
    (void)co_await race(closed_.wait(), race(take_frames(), write_frames()));
    closed_.cancel();
    for (const auto& [id, stream] : std::exchange(streams_, {})) {
        stream->ended.cancel();
        co_await stream->pipe->break_off({});
    }
}

std::unique_ptr<Stream> Session::add_stream(uint32_t id) {
    auto [near, far] = make_pipe();
    auto stream = std::make_shared<Open>(std::move(near));
    std::shared_ptr<const std::optional<Error>> refusal = stream->refusal;
    streams_.emplace(id, stream);
    scope_.spawn_until_cancelled(pass_on(shared_from_this(), id, std::move(stream)));
    return std::make_unique<UsersEnd>(std::move(far), std::move(refusal));
}

void Session::send(std::vector<uint8_t> frames) {
    waiting_ += frames.size();
    writes_.push_back(std::move(frames));
    changed_.wake_all();
}

void Session::send(Command command, uint32_t stream, Bytes payload) {
    std::vector<uint8_t> frames;
    add_frames(command, stream, payload, frames);
    send(std::move(frames));
}

Task<> Session::sent() {
    while (!is_closed() && !writes_.empty())
        co_await changed_.wait();
}

Task<Result<>> Session::write_frames() {
    for (;;) {
        while (writes_.empty())
            co_await changed_.wait();
        const size_t size = writes_.front().size();
        const auto scheme = scheme_->scheme;
        if (is_padded_) is_padded_ = scheme->covers(++write_count_);
        if (is_padded_) {
            // Each is a record of its own, which is all that can be seen from outside.
            for (const auto& record : scheme->cut(write_count_, writes_.front()))
                CO_TRY(co_await connection_->write(record));
        } else {
            CO_TRY(co_await connection_->write(writes_.front()));
        }
        waiting_ -= size;
        writes_.pop_front();
        changed_.wake_all();
    }
}

Task<Result<>> Session::take_frames() {
    StreamReader reader(*connection_);
    for (unsigned round = 1;; ++round) {
        const Bytes start = CO_TRY(co_await reader.need(kFrameHeader));
        const FrameHead head = FrameHead::read(start.first<kFrameHeader>());
        const size_t size = kFrameHeader + head.length;
        const Bytes frame = CO_TRY(co_await reader.need(size)).first(size);
        last_heard_ = Clock::now();
        if (waiting_ > kMostWaiting)
            co_return fail(ErrorKind::OutOfResources, "the peer doesn't read");
        CO_TRY(co_await take_any(head, frame.subspan(kFrameHeader)));
        reader.consume(size);
        if (round % 32 == 0) co_await Yield{};
    }
}

Task<Result<>> Session::take_any(FrameHead head, Bytes payload) {
    switch (head.command) {
        case Command::Data: {
            const auto found = streams_.find(head.stream);
            if (found == streams_.end() || payload.empty()) break;
            const std::shared_ptr<Open> stream = found->second;
            // Its user may have gone; what comes is for nobody then.
            (void)co_await race(stream->ended.wait(), stream->pipe->write(payload));
            break;
        }
        case Command::End:
            co_await drop_stream(head.stream);
            break;
        case Command::Ping:
            send(Command::Pong, head.stream);
            break;
        case Command::Alert:
            if (payload.empty()) break;
            note_alert(escape_controls(as_text(payload)));
            co_return fail(ErrorKind::ConnectionReset);
        default:
            co_return co_await take(head, payload);
    }
    co_return Result<>{};
}

Task<> Session::drop_stream(uint32_t id, std::optional<Error> refusal) {
    const auto found = streams_.find(id);
    if (found == streams_.end()) co_return;
    const std::shared_ptr<Open> stream = found->second;
    streams_.erase(found);
    stream->ended.cancel();
    if (refusal) send(Command::End, id);
    on_stream_end();
    *stream->refusal = std::move(refusal);
    if (*stream->refusal)
        co_await stream->pipe->break_off({});
    else
        (void)co_await stream->pipe->shutdown();
}

// What the stream's user says, up to its end.
Task<> Session::pass_on(std::shared_ptr<Session> self, uint32_t id, std::shared_ptr<Open> stream) {
    for (;;) {
        auto come = co_await race(stream->ended.wait(), stream->pipe->read());
        if (come.index() == 0) co_return;
        const auto& data = std::get<1>(come);
        if (!data || data->empty()) break;
        while (!self->is_closed() && self->waiting_ >= kUsuallyWaiting) {
            if (co_await timeout(kStandstill, wait_for(&self->changed_))) continue;
            // What nobody takes, and nobody needs any more, holds the connection up for good.
            if (self->stream_count() == 1 && co_await stream->pipe->has_left()) self->close();
        }
        if (stream->ended.is_cancelled()) co_return;
        self->send(Command::Data, id, data->data());
    }
    if (stream->ended.is_cancelled()) co_return;
    stream->ended.cancel();
    self->streams_.erase(id);
    self->send(Command::End, id);
    self->on_stream_end();
}

}  // namespace torvale::anytls
