#pragma once

#include <deque>
#include <optional>

#include "async/sync.h"
#include "net/stream.h"

namespace torvale {

// One of many streams that share a connection. Whoever works at that connection puts in what has
// arrived, and takes what is to be sent when it is the stream's turn.
class MultiplexedStream : public Stream {
  public:
    Task<Result<Buffer>> read() override;
    Task<Result<>> write(Bytes data) override;
    Task<Result<>> shutdown() override;
    Task<bool> has_left() override { return failure_.has_value(); }

  protected:
    virtual void wants_turn() = 0;            // has something to send
    virtual void consumed(size_t bytes) = 0;  // which the reader has taken

    void peer_ended();
    void fail_with(Error error);
    void batch_left();  // the one with its last data

    std::optional<Error> failure_;

    std::deque<Buffer> received_;
    bool has_ended_ = false;  // the peer's part
    WaitList readable_;

    Bytes unsent_;            // in the memory of whoever writes
    bool is_ending_ = false;  // one's own part
    bool has_sent_end_ = false;
    bool is_on_way_ = false;      // some of it, down to the socket
    bool takes_no_more_ = false;  // the peer
    WaitList writable_;

  private:
    Task<Result<>> flush();
};

}  // namespace torvale
