#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

#include "async/task.h"
#include "async/task_scope.h"
#include "base/clock.h"
#include "base/error.h"
#include "net/stream.h"

namespace torvale {

// How many streams travel in one. The numbers are those that a client names its choice by.
enum class MuxProtocol : uint8_t { Smux, Yamux, H2Mux };

// The client's end of a connection that carries many streams. It belongs to whoever holds it and to
// its streams, and closes when the last of them goes. All of it stays on one loop.
class MuxSession {
  public:
    virtual ~MuxSession() = default;

    virtual bool is_open() const = 0;  // takes further streams, as far as it knows
    virtual size_t streams() const = 0;
    virtual bool may_stand_still() const { return false; }  // one of them may hold up the others
    // Absent: not known yet.
    virtual std::optional<size_t> most_streams() const { return SIZE_MAX; }

    virtual Clock::time_point last_heard() const = 0;
    virtual std::optional<Clock::time_point> silent_since() const = 0;  // absent: it answers

    // Ready for the first bytes at once, without a word from the server.
    virtual Task<Result<std::unique_ptr<Stream>>> open() = 0;

    virtual void close() = 0;  // all streams fail
};

// The session works in a task of `scope`.
std::shared_ptr<MuxSession> make_mux_session(MuxProtocol protocol, std::unique_ptr<Stream> below,
                                             TaskScope scope);

// Must not wait: it gives the stream to a task.
using AcceptStream = std::function<void(std::unique_ptr<Stream>)>;

// The server's end, until the connection ends. The streams fail with this task.
Task<> serve_mux_session(MuxProtocol protocol, std::unique_ptr<Stream> below, AcceptStream accept);

}  // namespace torvale
