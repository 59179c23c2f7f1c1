#include "http/http2_connection.h"

#include <fmt/format.h>
#include <nghttp2/nghttp2.h>

#include <algorithm>
#include <charconv>
#include <cstring>
#include <unordered_map>
#include <utility>
#include <vector>

#include "async/race.h"
#include "base/text.h"

namespace torvale::http {
namespace {

constexpr auto kAnswerLimit = std::chrono::seconds(15);  // of a server that has to show itself
constexpr size_t kLargestHead = 256 * 1024;
constexpr size_t kBatch = 64 * 1024;  // of frames that leave together
constexpr int32_t kConnectionWindow = (1 << 30) + 65535;

// In this order, as browsers' own clients differ by it.
constexpr nghttp2_settings_entry kSettings[] = {
    {NGHTTP2_SETTINGS_ENABLE_PUSH, 0},
    {NGHTTP2_SETTINGS_INITIAL_WINDOW_SIZE, 4 * 1024 * 1024},
    {NGHTTP2_SETTINGS_MAX_FRAME_SIZE, 1024 * 1024},
    {NGHTTP2_SETTINGS_MAX_HEADER_LIST_SIZE, 10 * 1024 * 1024},
};

Error error_of_reset(uint32_t code) {
    if (code == NGHTTP2_REFUSED_STREAM)  // also what a server that goes away leaves out
        return Error(ErrorKind::BrokenPipe, "the HTTP/2 connection is going away");
    return Error(ErrorKind::ConnectionReset,
                 fmt::format("the server has reset the stream: {}", nghttp2_http2_strerror(code)));
}

Error error_of_library(ssize_t code) {
    return Error(ErrorKind::Other, fmt::format("HTTP/2: {}", nghttp2_strerror(int(code))));
}

}  // namespace

// What works at the connection on behalf of all streams. Its tasks keep it, not the connection, so
// that they end when nobody needs it any more.
class Http2Connection::Driver {
  public:
    Driver(std::unique_ptr<Stream> below, std::optional<KeepAlive> keep_alive);
    ~Driver() { nghttp2_session_del(session_); }

    static Task<> run(std::shared_ptr<Driver> self);  // none of its parts ends without an error

    nghttp2_session* session() const { return session_; }
    bool is_open() const { return !failure_ && nghttp2_session_check_request_allowed(session_); }
    bool has_room() const {
        constexpr auto kLimit = NGHTTP2_SETTINGS_MAX_CONCURRENT_STREAMS;
        return streams_.size() <
               (knows_limit_ ? nghttp2_session_get_remote_settings(session_, kLimit) : 1);
    }
    const std::optional<Error>& failure() const { return failure_; }
    WaitList& room() { return room_; }

    Result<> open(const Http2Request& request, Http2Stream* stream);
    void forget(Http2Stream* stream);
    void resume(Http2Stream* stream);
    void fail_all(Error error);
    void wake_writer() { to_write_.wake_all(); }

  private:
    using Streams = std::unordered_map<int32_t, Http2Stream*>;

    static nghttp2_session_callbacks* callbacks();
    Http2Stream* find(int32_t id) const {
        const auto found = streams_.find(id);
        return found == streams_.end() ? nullptr : found->second;
    }

    Task<Result<>> read_frames();
    Task<Result<>> write_frames();
    Task<Result<>> keep_alive();

    // What the library calls.
    ssize_t take(Bytes frames);
    int take_data(int32_t id, Bytes frame_head, size_t size);
    ssize_t offer(int32_t id, size_t room, uint32_t* flags);
    int got_header(int32_t id, std::string_view name, std::string_view value);
    void got_head(int32_t id);
    void got_data(int32_t id, Bytes data);
    void got_end(int32_t id);
    void closed(int32_t id, uint32_t code);

    std::unique_ptr<Stream> below_;
    nghttp2_session* session_ = nullptr;
    std::optional<Error> failure_;
    Streams streams_;
    bool knows_limit_ = false;  // of the server, for streams at a time
    WaitList room_;

    Buffer batch_;
    std::vector<int32_t> in_batch_;  // whose data it holds
    WaitList to_write_;

    const std::optional<KeepAlive> keep_alive_;
    Clock::time_point last_read_ = Clock::now();
    bool awaits_ping_ = false;
    WaitList ping_answered_;
};

nghttp2_session_callbacks* Http2Connection::Driver::callbacks() {
    static nghttp2_session_callbacks* const made = [] {
        nghttp2_session_callbacks* list = nullptr;
        nghttp2_session_callbacks_new(&list);
        using Self = Driver*;
        nghttp2_session_callbacks_set_send_callback(
            list, [](nghttp2_session*, const uint8_t* data, size_t size, int, void* self) {
                return Self(self)->take({data, size});
            });
        nghttp2_session_callbacks_set_send_data_callback(
            list, [](nghttp2_session*, nghttp2_frame* frame, const uint8_t* head, size_t size,
                     nghttp2_data_source*, void* self) {
                return Self(self)->take_data(frame->hd.stream_id, {head, 9}, size);
            });
        nghttp2_session_callbacks_set_on_header_callback(
            list,
            [](nghttp2_session*, const nghttp2_frame* frame, const uint8_t* name, size_t name_size,
               const uint8_t* value, size_t value_size, uint8_t, void* self) {
                return Self(self)->got_header(frame->hd.stream_id, as_text({name, name_size}),
                                              as_text({value, value_size}));
            });
        nghttp2_session_callbacks_set_on_data_chunk_recv_callback(
            list, [](nghttp2_session*, uint8_t, int32_t id, const uint8_t* data, size_t size,
                     void* self) {
                Self(self)->got_data(id, {data, size});
                return 0;
            });
        nghttp2_session_callbacks_set_on_frame_recv_callback(
            list, [](nghttp2_session*, const nghttp2_frame* frame, void* self) {
                const bool is_message =
                    frame->hd.type == NGHTTP2_HEADERS || frame->hd.type == NGHTTP2_DATA;
                if (frame->hd.type == NGHTTP2_HEADERS) Self(self)->got_head(frame->hd.stream_id);
                if (is_message && (frame->hd.flags & NGHTTP2_FLAG_END_STREAM))
                    Self(self)->got_end(frame->hd.stream_id);
                if (frame->hd.type == NGHTTP2_SETTINGS && !(frame->hd.flags & NGHTTP2_FLAG_ACK)) {
                    Self(self)->knows_limit_ = true;
                    Self(self)->room_.wake_all();
                }
                if (frame->hd.type == NGHTTP2_PING && (frame->hd.flags & NGHTTP2_FLAG_ACK)) {
                    Self(self)->awaits_ping_ = false;
                    Self(self)->ping_answered_.wake_all();
                }
                return 0;
            });
        nghttp2_session_callbacks_set_on_stream_close_callback(
            list, [](nghttp2_session*, int32_t id, uint32_t code, void* self) {
                Self(self)->closed(id, code);
                return 0;
            });
        return list;
    }();
    return made;
}

Http2Connection::Driver::Driver(std::unique_ptr<Stream> below, std::optional<KeepAlive> keep_alive)
    : below_(std::move(below)), keep_alive_(keep_alive) {
    nghttp2_option* options = nullptr;
    nghttp2_option_new(&options);
    nghttp2_option_set_no_auto_window_update(options, 1);  // slow readers slow the server down
    nghttp2_session_client_new2(&session_, callbacks(), this, options);
    nghttp2_option_del(options);
    nghttp2_submit_settings(session_, NGHTTP2_FLAG_NONE, kSettings, std::size(kSettings));
    nghttp2_session_set_local_window_size(session_, NGHTTP2_FLAG_NONE, 0, kConnectionWindow);
}

Task<> Http2Connection::Driver::run(std::shared_ptr<Driver> self) {
    auto outcome =
        co_await race(try_both(self->write_frames(), self->read_frames()), self->keep_alive());
    const Result<> result = outcome.index() == 0 ? std::get<0>(outcome) : std::get<1>(outcome);
    self->below_.reset();
    self->fail_all(result.error());
}

Task<Result<>> Http2Connection::Driver::read_frames() {
    for (unsigned round = 1;; ++round) {
        const Buffer data = CO_TRY(co_await below_->read());
        if (data.empty())
            co_return fail(ErrorKind::UnexpectedEof, "the server has closed the HTTP/2 connection");
        last_read_ = Clock::now();
        const ssize_t count =
            nghttp2_session_mem_recv(session_, data.data().data(), data.data().size());
        if (count < 0) co_return fail(error_of_library(count));
        wake_writer();
        if (round % 32 == 0) co_await Yield{};
    }
}

Task<Result<>> Http2Connection::Driver::write_frames() {
    for (unsigned round = 1;; ++round) {
        if (round % 32 == 0) co_await Yield{};
        if (!nghttp2_session_want_write(session_)) {
            if (!nghttp2_session_want_read(session_))
                co_return fail(ErrorKind::BrokenPipe, "the HTTP/2 connection has ended");
            co_await to_write_.wait();
            continue;
        }
        batch_ = Buffer::take(kBatch);
        if (const int code = nghttp2_session_send(session_)) co_return fail(error_of_library(code));
        const std::vector<int32_t> in_batch = std::exchange(in_batch_, {});
        if (Buffer batch = std::exchange(batch_, {}); !batch.empty())
            CO_TRY(co_await below_->write_buffer(std::move(batch)));
        for (int32_t id : in_batch)
            if (Http2Stream* stream = find(id)) {
                stream->is_on_way_ = false;
                stream->writable_.wake_all();
            }
    }
}

Task<Result<>> Http2Connection::Driver::keep_alive() {
    if (!keep_alive_ || keep_alive_->silence.count() == 0) co_await Token().wait();
    auto quiet_since = last_read_;
    for (;;) {
        co_await sleep(quiet_since + keep_alive_->silence - Clock::now());
        const bool is_quiet = last_read_ + keep_alive_->silence <= Clock::now();
        if (!is_quiet || (keep_alive_->only_with_streams && streams_.empty())) {
            quiet_since = is_quiet ? Clock::now() : last_read_;
            continue;
        }
        awaits_ping_ = true;
        nghttp2_submit_ping(session_, NGHTTP2_FLAG_NONE, nullptr);
        wake_writer();
        const auto answer = [](Driver* self) -> Task<> {
            while (self->awaits_ping_)
                co_await self->ping_answered_.wait();
        };
        const auto ended = co_await race(answer(this), sleep(kAnswerLimit));
        if (ended.index() == 1)
            co_return fail(ErrorKind::TimedOut, "the HTTP/2 server doesn't answer any more");
        quiet_since = last_read_;
    }
}

ssize_t Http2Connection::Driver::take(Bytes frames) {
    const auto room = batch_.free_space();
    const size_t size = std::min(room.size(), frames.size());
    if (size == 0) return NGHTTP2_ERR_WOULDBLOCK;
    std::memcpy(room.data(), frames.data(), size);
    batch_.fill(size);
    return ssize_t(size);
}

ssize_t Http2Connection::Driver::offer(int32_t id, size_t room, uint32_t* flags) {
    const Http2Stream* stream = find(id);
    if (!stream) return NGHTTP2_ERR_TEMPORAL_CALLBACK_FAILURE;
    const size_t size = std::min(room, stream->unsent_.size());
    const bool is_last = stream->is_ending_ && size == stream->unsent_.size();
    if (size == 0 && !is_last) return NGHTTP2_ERR_DEFERRED;
    *flags |= NGHTTP2_DATA_FLAG_NO_COPY | (is_last ? NGHTTP2_DATA_FLAG_EOF : 0);
    return ssize_t(size);
}

int Http2Connection::Driver::take_data(int32_t id, Bytes frame_head, size_t size) {
    Http2Stream* stream = find(id);
    if (!stream) return NGHTTP2_ERR_TEMPORAL_CALLBACK_FAILURE;
    if (batch_.free_space().size() < frame_head.size() + size) return NGHTTP2_ERR_WOULDBLOCK;
    take(frame_head);
    if (size > 0) take(stream->unsent_.first(size));
    stream->unsent_ = stream->unsent_.subspan(size);
    stream->has_sent_end_ = stream->is_ending_ && stream->unsent_.empty();
    stream->is_on_way_ = true;
    in_batch_.push_back(id);
    return 0;
}

int Http2Connection::Driver::got_header(int32_t id, std::string_view name, std::string_view value) {
    Http2Stream* stream = find(id);
    if (!stream || stream->has_head_) return 0;  // nobody asks for trailers
    stream->head_size_ += name.size() + value.size();
    if (stream->head_size_ > kLargestHead) return NGHTTP2_ERR_TEMPORAL_CALLBACK_FAILURE;
    if (name == ":status")  // which the library has checked
        std::from_chars(value.data(), value.data() + value.size(), stream->head_.status);
    else
        stream->head_.headers.add(name, value);
    return 0;
}

void Http2Connection::Driver::got_head(int32_t id) {
    Http2Stream* stream = find(id);
    if (!stream || stream->has_head_) return;
    if (stream->head_.status < 200) {  // the answer is still to come
        stream->head_ = {};
        return;
    }
    stream->has_head_ = true;
    stream->readable_.wake_all();
}

void Http2Connection::Driver::got_data(int32_t id, Bytes data) {
    Http2Stream* stream = find(id);
    if (!stream) {
        nghttp2_session_consume_connection(session_, data.size());
        return;
    }
    auto& received = stream->received_;
    while (!data.empty()) {
        if (received.empty() || received.back().free_space().empty())
            received.push_back(
                Buffer::take(std::clamp(data.size(), size_t{512}, Buffer::kStreamRead)));
        const auto room = received.back().free_space();
        const size_t size = std::min(room.size(), data.size());
        std::memcpy(room.data(), data.data(), size);
        received.back().fill(size);
        data = data.subspan(size);
    }
    stream->readable_.wake_all();
}

void Http2Connection::Driver::got_end(int32_t id) {
    if (Http2Stream* stream = find(id)) {
        stream->has_ended_ = true;
        stream->readable_.wake_all();
    }
}

void Http2Connection::Driver::closed(int32_t id, uint32_t code) {
    Http2Stream* stream = find(id);
    if (!stream) return;
    // A server may have said all it has to say before it has heard everything.
    if (!stream->has_ended_ || !stream->has_sent_end_)
        stream->failure_ = code == NGHTTP2_NO_ERROR
                               ? Error(ErrorKind::BrokenPipe, "the server has ended the stream")
                               : error_of_reset(code);
    stream->readable_.wake_all();
    stream->writable_.wake_all();
}

Result<> Http2Connection::Driver::open(const Http2Request& request, Http2Stream* stream) {
    if (failure_) return fail(*failure_);
    std::vector<std::string> names;  // in lower case, as the library wants them
    names.reserve(request.headers.size());
    std::vector<nghttp2_nv> fields;
    const auto add = [&](std::string_view name, std::string_view value) {
        const auto bytes = [](std::string_view text) {
            return const_cast<uint8_t*>(as_bytes(text).data());
        };
        fields.push_back(
            {bytes(name), bytes(value), name.size(), value.size(), NGHTTP2_NV_FLAG_NONE});
    };
    add(":method", request.method);
    add(":authority", request.authority);
    if (!request.scheme.empty()) add(":scheme", request.scheme);
    if (!request.path.empty()) add(":path", request.path);
    for (const auto [name, value] : request.headers) {
        if (!is_token(name) || !is_field_value(value))
            return fail(ErrorKind::InvalidInput, "invalid HTTP header " + quote(name));
        add(names.emplace_back(to_lower(name)), value);
    }
    const nghttp2_data_provider body{{},
                                     [](nghttp2_session*, int32_t id, uint8_t*, size_t room,
                                        uint32_t* flags, nghttp2_data_source*, void* self) {
                                         return static_cast<Driver*>(self)->offer(id, room, flags);
                                     }};
    const int32_t id = nghttp2_submit_request(session_, nullptr, fields.data(), fields.size(),
                                              request.has_body ? &body : nullptr, nullptr);
    if (id < 0) return fail(error_of_library(id));
    stream->id_ = id;
    stream->is_ending_ = stream->has_sent_end_ = !request.has_body;
    streams_.emplace(id, stream);
    wake_writer();
    return {};
}

void Http2Connection::Driver::forget(Http2Stream* stream) {
    if (!streams_.erase(stream->id_)) return;
    size_t unread = 0;
    for (const Buffer& data : stream->received_)
        unread += data.size();
    nghttp2_session_consume_connection(session_, unread);
    if (!stream->failure_ && !(stream->has_ended_ && stream->has_sent_end_))
        nghttp2_submit_rst_stream(session_, NGHTTP2_FLAG_NONE, stream->id_, NGHTTP2_CANCEL);
    wake_writer();
    room_.wake_one();
}

void Http2Connection::Driver::resume(Http2Stream* stream) {
    nghttp2_session_resume_data(session_, stream->id_);  // fails when it isn't waiting: fine
    wake_writer();
}

void Http2Connection::Driver::fail_all(Error error) {
    if (failure_) return;
    failure_ = std::move(error);
    for (const auto& [id, stream] : streams_) {
        if (!stream->failure_ && !(stream->has_ended_ && stream->has_sent_end_))
            stream->failure_ = failure_;
        stream->readable_.wake_all();
        stream->writable_.wake_all();
    }
    room_.wake_all();
}

std::shared_ptr<Http2Connection> Http2Connection::over(std::unique_ptr<Stream> stream,
                                                       TaskScope scope,
                                                       std::optional<KeepAlive> keep_alive) {
    const auto driver = std::make_shared<Driver>(std::move(stream), keep_alive);
    std::shared_ptr<Http2Connection> connection(new Http2Connection(driver));
    scope.with_token(connection->token_).spawn_until_cancelled(Driver::run(driver));
    return connection;
}

Http2Connection::~Http2Connection() {
    token_.cancel();
}

bool Http2Connection::is_open() const {
    return driver_->is_open();
}

Task<Result<>> Http2Connection::ready() {
    while (driver_->is_open() && !driver_->has_room())
        co_await driver_->room().wait();
    if (driver_->is_open()) co_return Result<>{};
    co_return fail(driver_->failure().value_or(
        Error(ErrorKind::BrokenPipe, "the HTTP/2 connection is going away")));
}

Result<std::unique_ptr<Http2Stream>> Http2Connection::ask(Http2Request request) {
    std::unique_ptr<Http2Stream> stream(new Http2Stream(shared_from_this()));
    TRY(driver_->open(request, stream.get()));
    return stream;
}

Http2Stream::~Http2Stream() {
    connection_->driver_->forget(this);
}

Task<Result<ResponseHead>> Http2Stream::head() {
    while (!has_head_ && !has_ended_ && !failure_)
        co_await readable_.wait();
    if (!has_head_)
        co_return fail(
            failure_.value_or(Error(ErrorKind::InvalidData, "the answer ends before its head")));
    co_return std::exchange(head_, {});
}

Task<Result<Buffer>> Http2Stream::read() {
    while (received_.empty() && !has_ended_ && !failure_)
        co_await readable_.wait();
    if (received_.empty()) {
        if (has_ended_) co_return Buffer();
        co_return fail(*failure_);
    }
    Buffer data = std::move(received_.front());
    received_.pop_front();
    const auto& driver = connection_->driver_;
    nghttp2_session_consume(driver->session(), id_, data.size());
    driver->wake_writer();
    co_return data;
}

// Until the stream below has taken all that was to be sent.
Task<Result<>> Http2Stream::flush() {
    // Should the writer be dropped, its memory goes with it.
    struct Forget {
        Http2Stream* self;
        ~Forget() { self->unsent_ = {}; }
    } forget{this};
    connection_->driver_->resume(this);
    while (!failure_ && (!unsent_.empty() || is_on_way_ || (is_ending_ && !has_sent_end_)))
        co_await writable_.wait();
    if (failure_) co_return fail(*failure_);
    co_return Result<>{};
}

Task<Result<>> Http2Stream::write(Bytes data) {
    if (is_ending_) co_return fail(ErrorKind::BrokenPipe);
    if (data.empty()) co_return Result<>{};
    unsent_ = data;
    co_return co_await flush();
}

Task<Result<>> Http2Stream::shutdown() {
    is_ending_ = true;
    co_return co_await flush();
}

}  // namespace torvale::http
