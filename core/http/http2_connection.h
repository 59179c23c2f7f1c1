#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <string>

#include "async/sync.h"
#include "async/task.h"
#include "async/task_scope.h"
#include "base/error.h"
#include "http/head.h"
#include "http_head/headers.h"
#include "net/stream.h"

namespace torvale::http {

class Http2Stream;

struct Http2Request {
    std::string method;
    std::string scheme;  // with the path, empty for CONNECT
    std::string authority;
    std::string path;
    Headers headers;        // names are sent in lower case
    bool has_body = false;  // else the stream can't be written to
};

// An HTTP/2 connection of a client, for any number of requests at a time. It belongs to whoever
// holds it and to its streams, and closes when the last of them goes. All of it stays on one loop.
class Http2Connection : public std::enable_shared_from_this<Http2Connection> {
  public:
    struct KeepAlive {
        std::chrono::seconds silence{0};  // after which the server has to show that it is there
        bool only_with_streams = false;
    };

    static std::shared_ptr<Http2Connection> over(std::unique_ptr<Stream> stream, TaskScope scope,
                                                 std::optional<KeepAlive> keep_alive);
    ~Http2Connection();

    // Whether it still takes requests.
    bool is_open() const;

    // Waits until the server admits one more stream.
    Task<Result<>> ready();

    // Whoever drops the stream before its end cancels the request.
    Result<std::unique_ptr<Http2Stream>> ask(Http2Request request);

  private:
    friend class Http2Stream;
    class Driver;

    explicit Http2Connection(std::shared_ptr<Driver> driver) : driver_(std::move(driver)) {}

    const std::shared_ptr<Driver> driver_;
    const Token token_;
};

// One request with its answer: what is written is the request's body, what is read the answer's.
class Http2Stream final : public Stream {
  public:
    ~Http2Stream() override;

    // The head of the answer, whatever its status; once.
    Task<Result<ResponseHead>> head();

    Task<Result<Buffer>> read() override;
    Task<Result<>> write(Bytes data) override;
    Task<Result<>> shutdown() override;

  private:
    friend class Http2Connection;
    friend class Http2Connection::Driver;

    explicit Http2Stream(std::shared_ptr<Http2Connection> connection)
        : connection_(std::move(connection)) {}

    Task<Result<>> flush();

    const std::shared_ptr<Http2Connection> connection_;
    int32_t id_ = 0;

    ResponseHead head_;
    size_t head_size_ = 0;
    bool has_head_ = false;
    std::deque<Buffer> received_;
    bool has_ended_ = false;  // the answer
    std::optional<Error> failure_;
    WaitList readable_;

    Bytes unsent_;            // in the memory of whoever writes
    bool is_ending_ = false;  // the request's body
    bool is_on_way_ = false;  // some of it, down to the socket
    bool has_sent_end_ = false;
    WaitList writable_;
};

}  // namespace torvale::http
