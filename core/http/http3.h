#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "async/sync.h"
#include "async/task_scope.h"
#include "http_head/headers.h"
#include "net/stream.h"
#include "net/stream_reader.h"
#include "quic/connection.h"

namespace torvale::http {

// The fields of a message in HTTP/3's form. Names that begin with a colon, such as ":method", come
// first; all are in lower case.
std::vector<uint8_t> pack_fields(const Headers& fields);
Result<Headers> unpack_fields(Bytes packed);

// How long a head may be that either end takes, as that counts its fields.
inline constexpr size_t kLongestHead = 1 << 20;

// The frames that HTTP/3 puts into its streams. Dropping a call loses nothing.
class Http3Frames {
  public:
    // `early` was read from the stream already.
    explicit Http3Frames(Stream& stream, Buffer early = {}) : reader_(stream, std::move(early)) {}

    // Leaves what this frame still has and goes on to the next. False: the stream ends before it.
    Task<Result<bool>> next();
    uint64_t type() const { return type_; }
    uint64_t left() const { return left_; }  // of the frame's content

    Task<Result<Buffer>> read();  // some of the content, of which there must be more
    Task<Result<std::vector<uint8_t>>> read_whole(size_t limit);

    // Why a server ends the whole connection: the peer has broken the protocol.
    const std::optional<uint64_t>& fault() const { return fault_; }
    std::unexpected<Error> refuse(uint64_t fault);

  private:
    std::unexpected<Error> cut_off(Error error);

    StreamReader reader_;
    std::optional<uint64_t> fault_;
    uint64_t type_ = 0;
    uint64_t left_ = 0;
};

// One request with its answer, for either end. Between the fields, what is written and read is the
// body, and what is behind it is skipped, as are frames of unknown types.
class Http3Stream final : public LayeredStream {
  public:
    // `early` was read from the stream already.
    explicit Http3Stream(std::unique_ptr<Stream> below, Buffer early = {})
        : LayeredStream(std::move(below)), frames_(*below_, std::move(early)) {}

    Task<Result<>> send_fields(Headers fields);
    Task<Result<Headers>> receive_fields();  // of the next message

    Task<Result<Buffer>> read() override;
    Task<Result<>> write(Bytes data) override;
    Task<Result<>> write_buffer(Buffer buffer) override;
    Task<Result<>> shutdown() override { return below_->shutdown(); }
    void reset();  // what was said so far is not all
    const std::optional<uint64_t>& fault() const { return frames_.fault(); }
    FrameHint frame_hint() const override { return {.head_room = kLongestFrameHead}; }

  private:
    // Goes on to the next frame with fields or a part of the body. False: the stream ends.
    Task<Result<bool>> next_part();

    static constexpr size_t kLongestFrameHead = 9;

    Http3Frames frames_;
    bool is_behind_body_ = false;
};

// What one end tells the other about itself, once for the whole connection.
struct Http3Settings {
    uint64_t longest_head = 0;  // 0: not said
    bool datagrams = false;
    bool extended_connect = false;

    bool operator==(const Http3Settings&) const = default;
};

// Says it, on a stream that stays open as long as the connection.
Task<Result<>> send_settings(std::shared_ptr<quic::Connection> connection, Http3Settings own = {});

// What the peer has said on its one-way streams. Belongs to one loop.
class PeerNotices {
  public:
    // Takes one of them, to its end or a fault. Those of unknown kinds are read and forgotten.
    static Task<> hear(std::shared_ptr<PeerNotices> self, std::unique_ptr<quic::QuicStream> stream);

    const std::optional<Http3Settings>& settings() const { return settings_; }
    Task<Http3Settings> wait_for_settings();
    bool is_leaving() const { return is_leaving_; }  // it takes no more requests

    // Why a server ends the connection.
    const std::optional<uint64_t>& fault() const { return fault_; }

  private:
    // Each returns the fault that it ends with; even the end is one.
    Task<uint64_t> hear_control(StreamReader* reader, quic::QuicStream* stream);
    static Task<uint64_t> hear_table(StreamReader* reader, uint64_t kind);

    std::optional<Http3Settings> settings_;
    WaitList told_;
    bool is_leaving_ = false;
    std::set<uint64_t> kinds_;  // of the streams that there may be once
    std::optional<uint64_t> fault_;
};

// The client's end of a connection that carries nothing but HTTP/3. Requests that are under way
// outlive it.
class Http3Client {
  public:
    // Hears the server in `scope` as long as the client is there.
    static Task<Result<std::shared_ptr<Http3Client>>> start(
        std::shared_ptr<quic::Connection> connection, Http3Settings own, TaskScope scope);
    ~Http3Client() { over_.cancel(); }

    bool is_open() const {
        return connection_->is_open() && connection_->has_room() && !server_->is_leaving();
    }
    void close() { connection_->close(kNoError); }
    quic::Connection& connection() const { return *connection_; }

    // Fails when the connection ends before the server has said them.
    Task<Result<Http3Settings>> server_settings();

    // A new request, with these fields sent. The stream's id is the connection's own.
    struct Request {
        std::unique_ptr<Http3Stream> stream;
        uint64_t id;
    };
    Task<Result<Request>> request(Headers head);

    static constexpr uint64_t kNoError = 0x100;

  private:
    Http3Client(std::shared_ptr<quic::Connection> connection, Token over)
        : connection_(std::move(connection)), over_(std::move(over)) {}
    static Task<> hear_server(std::shared_ptr<quic::Connection> connection,
                              std::shared_ptr<PeerNotices> server, TaskScope scope);

    const std::shared_ptr<quic::Connection> connection_;
    const std::shared_ptr<PeerNotices> server_ = std::make_shared<PeerNotices>();
    const Token over_;
};

// HTTP's datagrams are those of QUIC, led by the request that they belong to.
void add_request(uint64_t request, Buffer& datagram);
std::optional<uint64_t> take_request(Buffer& datagram);  // absent: it names none

}  // namespace torvale::http
