#include "proxy/mieru/session.h"

#include <utility>

namespace torvale::mieru {
namespace {

class SessionStream final : public Stream {
  public:
    explicit SessionStream(std::shared_ptr<Session> session) : session_(std::move(session)) {}
    ~SessionStream() override {
        session_->end();
        session_->inbox.close();
    }

    Task<Result<Buffer>> read() override {
        auto data = co_await session_->inbox.read();
        session_->on_read();
        co_return data;
    }
    Task<Result<>> write(Bytes data) override { return session_->write(data); }
    Task<Result<>> shutdown() override {
        session_->end();
        co_return Result<>{};
    }
    Task<> break_off(Clock::duration) override {
        session_->break_off();
        return std::monostate();
    }
    bool ends_both_ways() const override { return true; }

  private:
    const std::shared_ptr<Session> session_;
};

}  // namespace

Task<Result<Buffer>> Inbox::read() {
    while (waiting_.empty() && !has_ended_)
        co_await changed.wait();
    if (waiting_.empty()) {
        if (error_) co_return torvale::fail(*error_);
        co_return Buffer();
    }
    co_return take();
}

Buffer Inbox::take() {
    Buffer data = waiting_.front().take();
    waiting_.pop_front();
    changed.wake_all();
    return data;
}

void Inbox::add(Buffer data) {
    if (is_closed_ || has_ended_ || data.empty()) return;
    waiting_.emplace_back(std::move(data), stock_.get());
    changed.wake_all();
}

void Inbox::close() {
    is_closed_ = true;
    waiting_.clear();
    changed.wake_all();
}

void Inbox::finish(std::optional<Error> error) {
    if (std::exchange(has_ended_, true)) return;
    error_ = std::move(error);
    changed.wake_all();
}

std::unique_ptr<Stream> make_stream(std::shared_ptr<Session> session) {
    return std::make_unique<SessionStream>(std::move(session));
}

}  // namespace torvale::mieru
