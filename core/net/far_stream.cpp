#include "net/far_stream.h"

#include <list>
#include <mutex>
#include <optional>
#include <system_error>
#include <utility>

#include "async/runtime.h"
#include "async/sync.h"
#include "async/task_slot.h"
#include "net/last_words.h"

namespace torvale {
namespace {

// After so many buffers others get their turn.
constexpr unsigned kTurn = 32;

// What a stream says, on its way from one loop to another. Whatever is shared here stands under the
// lock; each side waits on its own loop.
class Belt : public std::enable_shared_from_this<Belt> {
  public:
    Belt(Loop& giver, Loop& taker) : giver_{giver}, taker_{taker} {}

    // Waits for room. Nothing may follow an error, nor an empty buffer, which is the end. Fails
    // once the taker has closed the belt.
    Task<Result<>> give(Result<Buffer> item) {
        for (;;) {
            {
                const std::lock_guard lock(mutex_);
                if (closed_) co_return *closed_ ? fail(ErrorKind::BrokenPipe) : *closed_;
                if (memory_ < kMostMemory) {
                    if (item) memory_ += item->capacity();
                    items_.push_back(std::move(item));
                    call(taker_);
                    co_return Result<>{};
                }
                giver_.waits = true;
            }
            co_await giver_.called.wait();
        }
    }

    // An error or the end comes again each time.
    Task<Result<Buffer>> take() {
        for (;;) {
            {
                const std::lock_guard lock(mutex_);
                if (!items_.empty()) co_return take_first();
                taker_.waits = true;
            }
            co_await taker_.called.wait();
        }
    }

    // The taker takes no more. A success tells that it has done what there was to do.
    void close(Result<> result) {
        const std::lock_guard lock(mutex_);
        closed_ = std::move(result);
        call(giver_);
    }

    // For the giver: until the taker has come to the end, or fails.
    Task<Result<>> closed() {
        for (;;) {
            {
                const std::lock_guard lock(mutex_);
                if (closed_) co_return *closed_;
                giver_.waits = true;
            }
            co_await giver_.called.wait();
        }
    }

    // What the taker has still to do.
    size_t left() {
        const std::lock_guard lock(mutex_);
        return closed_ ? 0 : memory_ + !taker_.waits;
    }

  private:
    static constexpr size_t kMostMemory = 512 * 1024;

    struct Side {
        Loop& loop;
        WaitList called;
        bool waits = false;
    };

    void call(Side& side) {
        if (std::exchange(side.waits, false))
            side.loop.post([self = shared_from_this(), &side] { side.called.wake_all(); });
    }

    Result<Buffer> take_first() {
        Result<Buffer>& first = items_.front();
        if (!first) return fail(first.error());
        if (first->empty()) return Buffer();
        Buffer data = std::move(*first);
        items_.pop_front();
        memory_ -= data.capacity();
        if (memory_ <= kMostMemory / 2) call(giver_);
        return data;
    }

    std::mutex mutex_;
    std::list<Result<Buffer>> items_;  // a list, as it holds nothing while the stream is idle
    size_t memory_ = 0;
    std::optional<Result<>> closed_;
    Side giver_;
    Side taker_;
};

// The stream itself and who works on it, all on the other loop.
struct FarEnd {
    FarEnd(std::unique_ptr<Stream> s, Loop& near, Loop& far)
        : stream(std::move(s)),
          in(std::make_shared<Belt>(far, near)),
          out(std::make_shared<Belt>(near, far)) {}

    void start() {
        try {
            stream->join_loop();
        } catch (const std::system_error& e) {  // the system can't watch it
            fault = Error::from_errno(e.code().value());
        }
        writing.start(write());
    }

    Task<> read() {
        bool is_over = false;
        for (unsigned round = 1; !is_over; ++round) {
            if (round % kTurn == 0) co_await Yield{};
            Result<Buffer> data = fault ? fail(*fault) : co_await stream->read();
            is_over = !data || data->empty();
            (void)co_await in->give(std::move(data));  // nobody closes this one
        }
    }

    Task<> write() {
        for (unsigned round = 1;; ++round) {
            if (round % kTurn == 0) co_await Yield{};
            Buffer data = *co_await out->take();  // which never holds an error
            if (fault) co_return out->close(fail(*fault));
            const bool is_end = data.empty();
            const Result<> done = is_end ? co_await stream->shutdown()
                                         : co_await stream->write_buffer(std::move(data));
            if (is_end || !done) co_return out->close(done);
        }
    }

    static Task<bool> has_left(std::shared_ptr<FarEnd> end) {
        co_return end->fault || co_await end->stream->has_left();
    }

    static Task<> break_off(std::shared_ptr<FarEnd> end, Clock::duration patience) {
        end->reading.drop();
        end->writing.drop();
        co_await end->stream->break_off(patience);
    }

    const std::unique_ptr<Stream> stream;
    const std::shared_ptr<Belt> in;
    const std::shared_ptr<Belt> out;
    std::optional<Error> fault;
    TaskSlot reading;
    TaskSlot writing;
};

class FarStream final : public Stream {
  public:
    FarStream(Loop& loop, std::unique_ptr<Stream> stream)
        : loop_(loop),
          ends_both_ways_(stream->ends_both_ways()),
          frame_hint_(stream->frame_hint()),
          peer_address_(stream->peer_address()),
          end_(std::make_shared<FarEnd>(std::move(stream), Loop::here(), loop)) {
        loop_.post([end = end_] { end->start(); });
    }
    ~FarStream() override {
        loop_.post([end = std::move(end_)] {});
    }

    Task<Result<Buffer>> read() override {
        if (!std::exchange(is_read_, true))
            loop_.post([end = end_] { end->reading.start(end->read()); });
        return end_->in->take();
    }

    Task<Result<>> write(Bytes data) override { return write_buffer(Buffer::copy_of(data)); }
    Task<Result<>> write_buffer(Buffer buffer) override {
        if (buffer.empty()) return Result<>{};
        return end_->out->give(std::move(buffer));
    }

    Task<Result<>> shutdown() override {
        CO_TRY(co_await end_->out->give(Buffer()));
        co_return co_await end_->out->closed();
    }

    Task<> break_off(Clock::duration patience) override {
        co_await until_delivered([this] { return end_->out->left(); }, patience);
        co_await on(loop_, FarEnd::break_off(end_, patience));
    }

    Task<bool> has_left() override { return on(loop_, FarEnd::has_left(end_)); }
    bool ends_both_ways() const override { return ends_both_ways_; }
    FrameHint frame_hint() const override { return frame_hint_; }
    std::optional<SocketAddress> peer_address() const override { return peer_address_; }

  private:
    Loop& loop_;
    const bool ends_both_ways_;
    const FrameHint frame_hint_;
    const std::optional<SocketAddress> peer_address_;
    std::shared_ptr<FarEnd> end_;
    bool is_read_ = false;
};

}  // namespace

std::unique_ptr<Stream> serve_on(Loop& loop, std::unique_ptr<Stream> stream) {
    return std::make_unique<FarStream>(loop, std::move(stream));
}

}  // namespace torvale
