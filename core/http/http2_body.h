#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>

#include "async/sync.h"
#include "async/task.h"
#include "base/error.h"
#include "net/stream.h"

namespace torvale::http {

class Http2Driver;

// The bytes of one request and its answer, at either end: what is written is one's own part, what
// is read the peer's. Whoever drops it before both have ended breaks them off.
class Http2Body : public Stream {
  public:
    ~Http2Body() override;

    Task<Result<Buffer>> read() override;
    Task<Result<>> write(Bytes data) override;
    Task<Result<>> shutdown() override;

    // Until the peer has given this up, or the connection has ended.
    Task<> broken();

  protected:
    friend class Http2Driver;

    explicit Http2Body(std::shared_ptr<Http2Driver> driver) : driver_(std::move(driver)) {}

    Task<Result<>> flush();

    const std::shared_ptr<Http2Driver> driver_;
    int32_t id_ = 0;
    std::optional<Error> failure_;

    std::deque<Buffer> received_;
    bool has_ended_ = false;  // the peer's part
    WaitList readable_;

    Bytes unsent_;            // in the memory of whoever writes
    bool is_ending_ = false;  // one's own part
    bool is_on_way_ = false;  // some of it, down to the socket
    bool has_sent_end_ = false;
    WaitList writable_;
};

}  // namespace torvale::http
