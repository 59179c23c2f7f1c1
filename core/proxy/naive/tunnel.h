#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "async/sync.h"
#include "proxy/naive/session.h"

namespace torvale::naive {

// Lets its user speak before the server has answered the request. Should the server turn out not to
// have looked at it, the request is made once more, with all that was said.
class Tunnel final : public Stream {
  public:
    using Check = std::function<Result<>(const http::ResponseHead&)>;
    using AskAgain = std::function<Task<Result<std::unique_ptr<Request>>>()>;

    Tunnel(std::unique_ptr<Request> request, Check check, AskAgain ask_again)
        : check_(std::move(check)),
          ask_again_(std::move(ask_again)),
          request_(std::move(request)) {}

    Task<Result<Buffer>> read() override;
    Task<Result<>> write(Bytes data) override;
    Task<Result<>> shutdown() override;
    Task<> break_off(Clock::duration patience) override { return request_->break_off(patience); }
    bool is_outcome_pending() const override { return !is_accepted_; }

  private:
    Task<Result<Buffer>> read_first();
    Task<Result<>> write_first(Bytes data);
    Task<Result<>> renew(std::shared_ptr<Request> failed, Error why);

    const Check check_;
    const AskAgain ask_again_;
    std::shared_ptr<Request> request_;
    bool is_accepted_ = false;

    std::vector<uint8_t> said_;  // as long as it can be said again
    bool can_say_again_ = true;
    bool is_ending_ = false;
    Mutex renewing_;
};

}  // namespace torvale::naive
