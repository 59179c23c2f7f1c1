#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "async/task.h"
#include "base/address.h"
#include "base/clock.h"
#include "base/error.h"
#include "http_head/headers.h"

namespace torvale {

struct WebRequest {
    std::string method = "GET";
    std::string url;
    http::Headers headers;
    std::string body;  // JSON; empty: none

    std::optional<IpAddress> address;  // to connect to, whatever the host's name resolves to
    Clock::duration limit = std::chrono::seconds(30);  // for all of it
    std::optional<Clock::duration> answer_limit;       // for its head, and again for its body
    size_t most_bytes = 16 << 20;                      // of the answer's body
};

struct WebReply {
    int status = 0;
    http::Headers headers;
    std::string body;
};

// The request certainly hasn't reached anybody. After any other failure it may have.
struct NotSent : ErrorCause {
    explicit NotSent(std::string r) : reason(std::move(r)) {}
    std::string text() const override { return reason; }

    const std::string reason;
};

// Whoever answered couldn't prove to be the server.
struct NotTrusted : NotSent {
    using NotSent::NotSent;
};

// The answer's body is longer than was allowed.
struct AnswerTooLong : ErrorCause {
    std::string text() const override { return "the answer is too long"; }
};

using Fetch = std::function<Task<Result<WebReply>>(WebRequest)>;

// Asks a server over HTTP, past every proxy that the system or the environment names. Redirects are
// answers like others. Each request has a connection of its own and is sent once: nothing is ever
// done twice because a connection died. Dropping the call ends it at once.
Task<Result<WebReply>> fetch(WebRequest request);

}  // namespace torvale
