#pragma once

#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "async/sync.h"
#include "async/task_scope.h"
#include "net/stream.h"
#include "proxy/anytls/frame.h"
#include "proxy/anytls/padding.h"

namespace torvale::anytls {

// The scheme of a node or listener, for all of its sessions; a server may replace a node's.
struct CurrentScheme {
    std::shared_ptr<const PaddingScheme> scheme;
};

// One end of a connection that carries streams. A stream is over in both directions at once. All of
// this belongs to the main loop.
class Session : public std::enable_shared_from_this<Session> {
  public:
    virtual ~Session() = default;

    // Lives on by itself until the connection ends or somebody closes it. What is still open then
    // has failed.
    void start();
    void close() { closed_.cancel(); }
    bool is_closed() const { return closed_.is_cancelled(); }

  protected:
    Session(std::unique_ptr<Stream> connection, TaskScope scope,
            std::shared_ptr<CurrentScheme> scheme, bool is_padded)
        : scope_(std::move(scope)),
          scheme_(std::move(scheme)),
          connection_(std::move(connection)),
          is_padded_(is_padded) {}

    struct Open {
        explicit Open(std::unique_ptr<Stream> stream) : pipe(std::move(stream)) {}

        const std::unique_ptr<Stream> pipe;  // to whoever uses it
        const std::shared_ptr<std::optional<Error>> refusal =
            std::make_shared<std::optional<Error>>();
        Token ended;
    };

    // Gives the end for whoever uses the stream.
    std::unique_ptr<Stream> add_stream(uint32_t id);
    bool has_stream(uint32_t id) const { return streams_.contains(id); }
    size_t stream_count() const { return streams_.size(); }

    // Whatever is given at once leaves in one write, as far as the padding allows.
    void send(std::vector<uint8_t> frames);
    void send(Command command, uint32_t stream, Bytes payload = {});
    Task<> sent();  // all of it
    bool is_padded() const { return is_padded_; }

    // The frames that only this end understands. An error ends the session.
    virtual Task<Result<>> take(FrameHead head, Bytes payload) = 0;

    virtual void note_alert(const std::string& /*text*/) {}
    virtual void on_stream_end() {}

    // The peer has ended the stream, or has refused to open it.
    Task<> drop_stream(uint32_t id, std::optional<Error> refusal = {});

    const TaskScope scope_;
    const std::shared_ptr<CurrentScheme> scheme_;
    Clock::time_point last_heard_ = Clock::now();

  private:
    Task<> run();
    Task<Result<>> take_frames();
    Task<Result<>> take_any(FrameHead head, Bytes payload);
    Task<Result<>> write_frames();
    static Task<> pass_on(std::shared_ptr<Session> self, uint32_t id, std::shared_ptr<Open> stream);

    const std::unique_ptr<Stream> connection_;
    const Token closed_;
    std::map<uint32_t, std::shared_ptr<Open>> streams_;

    std::deque<std::vector<uint8_t>> writes_;  // the first one is under way
    size_t waiting_ = 0;                       // bytes of them
    WaitList changed_;
    bool is_padded_;
    uint32_t write_count_ = 0;
};

}  // namespace torvale::anytls
