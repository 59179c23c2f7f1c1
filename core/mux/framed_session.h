#pragma once

#include <chrono>
#include <deque>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

#include "async/sync.h"
#include "mux/session.h"
#include "net/multiplexed_stream.h"
#include "net/standstill.h"
#include "net/stream_reader.h"

namespace torvale {

class FramedStream;

// What works at one connection on behalf of all streams in it, whose frames take turns. Its task
// keeps it, so that it ends when nobody needs it any more. The framings differ in their frames, and
// in whether a slow reader holds up the others.
class FramedSession : public std::enable_shared_from_this<FramedSession> {
  public:
    virtual ~FramedSession() = default;

    // Works until the connection ends. All streams fail then, also when this is dropped.
    static Task<> run(std::shared_ptr<FramedSession> self);

    bool is_open() const;
    size_t streams() const { return streams_.size(); }
    Clock::time_point last_heard() const { return last_read_; }
    std::optional<Clock::time_point> silent_since() const;
    bool stands_still() const { return reading_.lasts() || writing_.lasts(); }
    bool may_stand_still() const;  // at any moment, by a large transfer whose reader pauses

    // The stream keeps `owner`.
    Task<Result<std::unique_ptr<Stream>>> open(std::shared_ptr<const void> owner);

  protected:
    friend class FramedStream;

    struct Form {
        size_t head;                     // of each frame
        size_t longest_payload;          // that this end sends
        uint32_t first_stream;           // of a client
        bool ends_both_ways;             // the mark at a stream's end
        std::optional<uint32_t> window;  // bytes that a new stream may send before it hears more
    };

    // Without `accept` it is the client's end.
    FramedSession(const Form& form, std::unique_ptr<Stream> below, AcceptStream accept);

    // One frame, whose head has arrived.
    virtual Task<Result<>> take_frame(StreamReader* reader) = 0;
    virtual Task<Result<>> watch() = 0;  // over the connection; ends it by failing

    virtual void put_data_head(std::span<uint8_t> head, uint32_t stream, size_t size) const = 0;
    virtual void say_open(uint32_t stream) = 0;
    virtual void put_end(std::span<uint8_t> head, uint32_t stream) const = 0;
    virtual Task<> may_open() { return std::monostate(); }  // waits until then

    virtual void consumed(FramedStream& stream, size_t bytes) = 0;  // or never will be
    virtual void left(FramedStream& stream) = 0;  // its owner, who may not have ended it
    virtual void break_off(FramedStream&) {}

    FramedStream* find(uint32_t id) const {
        const auto found = streams_.find(id);
        return found == streams_.end() ? nullptr : found->second;
    }

    // False: the task that was to serve it has gone.
    void accept(uint32_t id);
    Task<Result<>> take_payload(StreamReader* reader, uint32_t id, size_t size);

    // A frame without payload, before all data that wait.
    std::span<uint8_t> put_urgent();
    void wake_writer() { to_write_.wake_all(); }
    void wants_turn(FramedStream& stream);

    const Form form_;
    const AcceptStream accept_;
    std::optional<Error> failure_;
    std::optional<Error> farewell_;  // ends the session once it has said everything
    bool is_leaving_ = false;        // the peer takes no further streams
    WaitList room_;                  // for one more
    std::unordered_map<uint32_t, FramedStream*> streams_;
    size_t unread_ = 0;  // bytes in all of them
    Standstill reading_;
    Standstill writing_;
    Clock::time_point last_read_ = Clock::now();
    std::optional<Clock::time_point> asked_;  // for a stream, since something was read

  private:
    void end(Error error);
    Task<Result<>> read_frames();
    Task<Result<>> write_frames();
    Buffer gather();

    std::unique_ptr<Stream> below_;
    uint32_t next_stream_;

    std::vector<uint8_t> urgent_;
    std::deque<uint32_t> turns_;      // streams that have something to send
    std::vector<uint32_t> in_batch_;  // whose data are on their way
    WaitList to_write_;
};

class FramedStream final : public MultiplexedStream {
  public:
    FramedStream(std::shared_ptr<FramedSession> session, std::shared_ptr<const void> owner,
                 uint32_t id);
    ~FramedStream() override;

    Task<Result<>> shutdown() override;
    Task<> break_off(Clock::duration patience) override;
    bool ends_both_ways() const override { return session_->form_.ends_both_ways; }

  private:
    friend class FramedSession;
    friend class SmuxSession;
    friend class YamuxSession;

    void wants_turn() override { session_->wants_turn(*this); }
    void consumed(size_t bytes) override;
    void take(Buffer data);

    const std::shared_ptr<FramedSession> session_;
    const std::shared_ptr<const void> owner_;
    const uint32_t id_;

    size_t unread_ = 0;
    Transfer transfer_;
    bool has_turn_ = false;
    uint32_t may_send_ = UINT32_MAX;
    uint32_t may_come_ = UINT32_MAX;
    bool awaits_answer_ = false;  // to its opening
};

}  // namespace torvale
