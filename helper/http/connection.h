#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "async/event.h"
#include "async/fd.h"
#include "async/task.h"
#include "http_head/head.h"

namespace torvale::http {

struct Answer {
    uint16_t status = 200;
    std::string type;  // of the body
    std::string body;
    std::vector<std::pair<std::string_view, std::string_view>> headers = {};
    bool hangs_up = false;  // closes the connection behind it, and says so
};

class Connection;
class Request;
using Handler = std::function<Task<Answer>(Request*)>;

// Its body is still on the way, until somebody wants it.
class Request {
  public:
    Request(Connection& connection, RequestHead head);

    const RequestHead head;

    // Needs a length in the head. Fails with `InvalidData` beyond the limit.
    Task<Result<std::string>> read_body(size_t limit);

  private:
    friend Task<> serve(std::unique_ptr<Fd> socket, Handler handler, Token stop);

    bool can_go_on() const;  // with the next request

    Connection& connection_;
    std::optional<uint64_t> unread_;  // absent: nobody knows where the next request begins
};

// Serves HTTP/1 requests one after another, for a peer who may be slow or up to no good. A request
// head has five seconds and 16 KiB. Once told to stop, it finishes the request that it is at.
Task<> serve(std::unique_ptr<Fd> socket, Handler handler, Token stop);

}  // namespace torvale::http
