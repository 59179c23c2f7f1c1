#pragma once

#include <ngtcp2/ngtcp2.h>

#include <deque>
#include <memory>
#include <optional>
#include <span>

#include "async/sync.h"
#include "base/error.h"
#include "net/buffer.h"

namespace torvale::quic {

// One stream, shared by the connection and whoever uses it.
struct StreamState : std::enable_shared_from_this<StreamState> {
    explicit StreamState(int64_t id) : id(id) {}

    const int64_t id;
    bool is_closed = false;     // in both directions, for the library
    bool is_waiting = false;    // in the queue of those that have something to send
    bool is_dropped = false;    // by its user
    bool is_left_open = false;  // whoever drops it doesn't end it

    std::deque<Buffer> received;
    bool has_ended = false;
    uint64_t unreported = 0;  // bytes read that the peer hasn't been told of
    std::optional<Error> read_failure;
    WaitList readable;

    void take_received(Bytes data);
    void fail_reading(uint64_t code);

    std::deque<Buffer> written;  // from the first byte that isn't acknowledged
    uint64_t front = 0;          // offset of the first buffer in the stream
    size_t next = 0;             // the buffer to send from
    size_t next_skip = 0;
    uint64_t acked = 0;  // offsets too
    uint64_t sent = 0;
    uint64_t end = 0;
    bool is_finished = false;  // nothing comes after `end`
    bool has_sent_end = false;
    std::optional<Error> write_failure;
    WaitList writable;

    bool has_work() const {
        return !write_failure && (sent < end || (is_finished && !has_sent_end));
    }
    size_t unsent(std::span<ngtcp2_vec> parts, bool* is_last) const;
    void take_sent(uint64_t count);
    void take_acked(uint64_t up_to);
    void fail_writing(uint64_t code);
};

}  // namespace torvale::quic
