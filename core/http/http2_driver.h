#pragma once

#include <nghttp2/nghttp2.h>

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "async/sync.h"
#include "base/clock.h"
#include "http/http2_connection.h"
#include "http/http2_server.h"

namespace torvale::http {

// What the requests under way take, of one stranger. All of them together get so much; the few of
// an ordinary connection are free.
class RoomForHeads {
  public:
    RoomForHeads() = default;
    RoomForHeads(const RoomForHeads&) = delete;
    ~RoomForHeads() { all_ -= size_; }

    bool take(size_t heads);  // so much from now on; false: there is no room

  private:
    static inline std::atomic<size_t> all_ = 0;
    size_t size_ = 0;
};

// What works at one HTTP/2 connection on behalf of all requests in it, for either end. Its tasks
// keep it, not the connection's owner, so that they end when nobody needs them any more.
class Http2Driver : public std::enable_shared_from_this<Http2Driver> {
  public:
    // For a client.
    Http2Driver(std::unique_ptr<Stream> below, const Http2Connection::Greeting& greeting);
    static const Http2Connection::Greeting& usual_greeting();

    // For a server: `serve` gets each request as it comes.
    Http2Driver(std::unique_ptr<Stream> below, ServeHttp2 serve, Http2Limits limits);

    ~Http2Driver() { nghttp2_session_del(session_); }

    // Works until the connection ends or `watch` fails. All streams fail then, also when this is
    // dropped.
    static Task<> run(std::shared_ptr<Http2Driver> self, Task<Result<>> watch);
    void end(Error error);  // for those who can't let it run

    // To watch: a server that doesn't show itself any more, or a client that asks nothing.
    Task<Result<>> keep_alive(Http2Connection::KeepAlive wanted);
    Task<Result<>> watch_server();
    Task<Result<>> until_idle();

    bool is_open() const {
        return !failure_ && doubt_ < Doubt::Avoided && !is_full() && !is_blocked() &&
               nghttp2_session_check_request_allowed(session_);
    }
    size_t streams() const { return streams_.size(); }
    std::optional<size_t> most_streams() const;  // that the peer admits; absent: not known yet
    bool has_room() const { return streams_.size() < most_streams().value_or(1); }
    const std::optional<Error>& failure() const { return failure_; }
    bool has_ended_well() const { return has_ended_well_; }  // the peer has left, or both have
    WaitList& room() { return room_; }
    Task<> falls_silent();
    std::optional<Clock::time_point> silent_since() const {
        return doubt_ < Doubt::Avoided ? std::nullopt : awaits_sign_;
    }
    Clock::time_point last_heard() const { return last_read_; }

    Result<> ask(const Http2Request& request, Http2Stream* stream);
    Result<> answer(Http2Exchange* exchange, uint16_t status, const Headers& headers,
                    bool has_body);

    void trust_client();

    // For the streams alone.
    void forget(Http2Body* stream);
    void resume(Http2Body* stream);
    void consumed(Http2Body* stream, size_t bytes);
    void drop_received(Http2Body* stream);

  private:
    struct Head {  // as far as it has come
        std::string method, path;
        uint16_t status = 0;
        Headers fields;
        size_t size = 0;

        size_t memory() const;
    };

    using MakeSession = decltype(&nghttp2_session_client_new2);
    void begin(MakeSession make, const Http2Connection::Greeting& greeting);
    void widen_window();
    static nghttp2_session_callbacks* callbacks();
    Http2Body* find(int32_t id) const {
        const auto found = streams_.find(id);
        return found == streams_.end() ? nullptr : found->second;
    }

    Task<> nothing_asked();  // for a while
    Task<Result<>> read_frames();
    Task<Result<>> write_frames();
    Task<Result<>> ping();               // and wait for the answer
    bool awaits_more_of_others() const;  // an answer to a request that goes on with others
    void ask_for_sign();
    void expect_sign();
    void drop_unheard();  // requests that the server has said nothing since
    void wake_writer() { to_write_.wake_all(); }
    size_t window() const;  // of all streams together
    bool is_full() const { return unread_ > window() / 2; }
    void look_for_blockage();
    bool is_blocked() const;
    void make_room_for_others();
    void was_taken(size_t received);

    // What the library calls.
    ssize_t take(Bytes frames);
    int take_data(int32_t id, Bytes frame_head, size_t size);
    ssize_t offer(int32_t id, size_t room, uint32_t* flags);
    bool is_behind_body(const nghttp2_frame& head) const;
    int got_header(const nghttp2_frame& frame, std::string_view name, std::string_view value);
    void got_head(const nghttp2_frame& frame);
    void got_data(int32_t id, Bytes data);
    void got_end(int32_t id);
    void end_request(int32_t id);
    void closed(int32_t id, uint32_t code);
    static nghttp2_data_provider body_source();
    int32_t newest_stream() const;  // 0: there is none

    std::unique_ptr<Stream> below_;
    const ServeHttp2 serve_;           // null at the client's end
    const std::optional<Token> stop_;  // of a server
    bool is_stranger_;                 // the client that it serves
    nghttp2_session* session_ = nullptr;
    std::optional<Error> failure_;
    bool has_complained_ = false;  // to the peer, of what it did
    bool has_ended_well_ = false;
    std::unordered_map<int32_t, Http2Body*> streams_;
    std::unordered_map<int32_t, Head> heads_;
    size_t size_of_heads_ = 0;  // of requests that are under way
    size_t memory_of_heads_ = 0;
    RoomForHeads room_for_heads_;
    std::vector<std::unique_ptr<Http2Exchange>> arrived_;  // for `serve_`, within one turn
    bool knows_settings_ = false;                          // of the peer
    WaitList settled_;
    WaitList room_;
    WaitList came_or_went_;  // a stream
    size_t unread_ = 0;      // of what has come in all of them
    uint32_t stream_window_ = 65535;
    bool is_crowded_ = false;  // by what nobody reads

    std::optional<Clock::time_point> blocked_since_;  // what is sent, in all of them together

    Buffer batch_;
    std::vector<int32_t> in_batch_;  // whose heads and data it holds
    WaitList to_write_;
    WaitList batch_written_;

    Clock::time_point last_read_ = Clock::now();
    std::optional<Clock::time_point> awaits_sign_;  // of a server, since then
    WaitList sign_awaited_;
    bool awaits_pong_ = false;
    WaitList pong_;
    WaitList silent_;
    enum class Doubt : uint8_t { None, Asked, Avoided, Abandoned } doubt_ = Doubt::None;
};

}  // namespace torvale::http
