#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "async/sync.h"
#include "http/http2_connection.h"
#include "http/http3.h"
#include "net/stream.h"

namespace torvale::http {

// A request that is on its way, in whichever version of HTTP: what is written is its body, what is
// read that of the answer, once the answer's head has come.
class SentRequest : public PassingStream {
  public:
    using PassingStream::PassingStream;

    virtual Task<Result<ResponseHead>> answer() = 0;  // its head, whatever the status; once
};

Task<Result<std::unique_ptr<SentRequest>>> send(std::shared_ptr<Http2Connection> connection,
                                                Http2Request request);
Task<Result<std::unique_ptr<SentRequest>>> send(std::shared_ptr<Http3Client> client,
                                                Http2Request request);

// The bytes of a request and of its answer. Nobody waits for the head of the answer before he
// writes: many servers send it with their first bytes. Should the server turn out not to have
// looked at the request, as it does when it retires the connection, it is sent once more, with all
// that was said.
class Tunnel final : public Stream {
  public:
    using SendAgain = std::function<Task<Result<std::unique_ptr<SentRequest>>>()>;
    using Check = std::function<Result<>(const ResponseHead&)>;

    // Null for `send_again` where that serves nothing. Without a check, the answer has to be a
    // success.
    explicit Tunnel(std::unique_ptr<SentRequest> request, SendAgain send_again = nullptr,
                    Check check = nullptr);

    // The answer's head, for those who judge it themselves; once, and before they read.
    Task<Result<ResponseHead>> answer();

    Task<Result<Buffer>> read() override;
    Task<Result<>> write(Bytes data) override;
    Task<Result<>> write_buffer(Buffer buffer) override;
    Task<Result<>> shutdown() override;
    Task<> break_off(Clock::duration patience) override { return request_->break_off(patience); }
    bool is_outcome_pending() const override { return !is_answered_; }
    FrameHint frame_hint() const override { return request_->frame_hint(); }

  private:
    using Request = std::shared_ptr<SentRequest>;

    Task<Result<Buffer>> read_first();
    Task<Result<>> write_first(Buffer data);
    Task<Result<>> renew(Request failed, Error why);
    Task<Result<>> say_again(Request request);

    const SendAgain send_again_;
    const Check check_;
    Request request_;
    bool is_answered_ = false;

    std::vector<uint8_t> said_;  // as long as it can be said again
    bool can_say_again_;
    int tries_ = 3;
    bool is_ending_ = false;
    Mutex renewing_;
};

// Whether the server hasn't even looked at a request that has failed so.
bool is_unseen(const Error& error);

}  // namespace torvale::http
