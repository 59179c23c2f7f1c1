#include <algorithm>
#include <chrono>
#include <utility>

#include "api/values.h"
#include "async/race.h"
#include "base/number.h"
#include "base/text.h"
#include "controller/endpoints.h"
#include "controller/shapes.h"
#include "log/log_watch.h"
#include "platform/machine.h"
#include "transport/websocket.h"
#include "tunnel/tunnel.h"

namespace torvale::controller {
namespace {

using namespace std::chrono_literals;
using websocket::WebSocketStream;

// Sends each piece as one message until the client leaves.
Task<> send_pieces(WebSocketStream* socket, http::PieceSource* pieces) {
    while (auto piece = co_await pieces->next())
        if (!co_await socket->write(as_bytes(*piece))) co_return;
}

// Clients have nothing to say but that they leave.
Task<> read_until_close(WebSocketStream* socket) {
    constexpr size_t kLongestMessage = 4096;
    for (;;) {
        const auto data = co_await socket->read();
        if (!data || data->empty() || data->size() > kLongestMessage) co_return;
        co_await Yield{};
    }
}

Task<> serve_websocket(std::unique_ptr<http::PieceSource> pieces, std::unique_ptr<Stream> stream) {
    WebSocketStream socket(std::move(stream), websocket::Role::Server, websocket::Opcode::Text);
    (void)co_await race(read_until_close(&socket), send_pieces(&socket, pieces.get()));
    (void)co_await timeout(1s, socket.shutdown());
}

// Adds the line feed that ends each item of a body.
struct Lines final : http::PieceSource {
    std::unique_ptr<http::PieceSource> items;

    explicit Lines(std::unique_ptr<http::PieceSource> source) : items(std::move(source)) {}
    Task<std::optional<std::string>> next() override {
        auto item = co_await items->next();
        if (item) *item += '\n';
        co_return item;
    }
};

http::Reply bad_handshake(std::string_view header, uint16_t status = 400) {
    return error_reply(status, "handshake error: bad " + std::string(header) + " header");
}

http::Reply stream(const Call& call, std::unique_ptr<http::PieceSource> pieces) {
    const http::Headers& headers = call.request->head.headers;
    http::Reply reply;
    if (headers.find("upgrade") != "websocket") {
        reply.headers.add("content-type", "application/json");
        reply.content = std::make_unique<Lines>(std::move(pieces));
        return reply;
    }
    if (to_lower(headers.find("connection").value_or("")).find("upgrade") == std::string::npos)
        return bad_handshake("Connection");
    const auto key = headers.find("sec-websocket-key");
    if (!key || key->size() != 24) return bad_handshake("Sec-WebSocket-Key");
    const std::string_view version = headers.find("sec-websocket-version").value_or("");
    if (version != "13") {
        reply = bad_handshake("Sec-WebSocket-Version", version.empty() ? 400 : 426);
        if (!version.empty()) reply.headers.add("sec-websocket-version", "13");
        return reply;
    }
    reply.status = 101;
    reply.headers.add("upgrade", "websocket");
    reply.headers.add("connection", "Upgrade");
    reply.headers.add("sec-websocket-accept", websocket::accept_key(*key));
    reply.upgrade = [pieces = std::move(pieces)](std::unique_ptr<Stream> stream) mutable {
        return serve_websocket(std::move(pieces), std::move(stream));
    };
    return reply;
}

// Something that is looked at again and again.
class Ticks {
  public:
    Ticks(Clock::duration first, Clock::duration every)
        : next_(Clock::now() + first), every_(every) {}

    Task<> wait() { return sleep(next_ - Clock::now()); }
    void looked() { next_ = Clock::now() + every_; }

  private:
    Clock::time_point next_;
    const Clock::duration every_;
};

struct Traffic final : http::PieceSource {
    std::shared_ptr<ApiContext> api;
    Ticks ticks{1s, 1s};

    explicit Traffic(std::shared_ptr<ApiContext> a) : api(std::move(a)) {
        (void)api->rates->sample(TrafficScope::All);  // where the first second begins
        ticks.looked();
    }
    Task<std::optional<std::string>> next() override {
        co_await ticks.wait();
        const ipc::Traffic sample = api->rates->sample(TrafficScope::All);
        ticks.looked();  // who comes too early gets the last rates again
        std::string text;
        json::Writer out(text);
        out.begin_object();
        put(out, "up", sample.up);
        put(out, "down", sample.down);
        put(out, "upTotal", sample.total_up);
        put(out, "downTotal", sample.total_down);
        out.end_object();
        co_return text;
    }
};

struct Memory final : http::PieceSource {
    Ticks ticks{1s, 1s};
    bool is_first = true;  // which is 0: dashboards scale their chart by it

    Task<std::optional<std::string>> next() override {
        co_await ticks.wait();
        ticks.looked();
        const auto memory = process_memory();
        std::string text;
        json::Writer out(text);
        out.begin_object();
        put(out, "inuse", std::exchange(is_first, false) || !memory ? 0 : memory->total());
        put(out, "oslimit", 0);
        out.end_object();
        co_return text;
    }
};

struct Connections final : http::PieceSource {
    std::shared_ptr<ConnectionListing> listing;
    Ticks ticks;

    Connections(std::shared_ptr<ConnectionListing> shared, Clock::duration every)
        : listing(std::move(shared)), ticks({}, every) {}
    Task<std::optional<std::string>> next() override {
        co_await ticks.wait();
        ticks.looked();
        co_return listing->write();
    }
};

class LogLines final : public http::PieceSource {
  public:
    LogLines(LogLevel lowest, bool structured)
        : watch_(lowest, LogWatch::Scope::Forced), structured_(structured) {}

    Task<std::optional<std::string>> next() override {
        while (lines_.lines.empty()) {
            co_await watch_.wait();
            lines_ = watch_.take();
        }
        const LogLine line = std::move(lines_.lines.front());
        lines_.lines.pop_front();
        co_return write(line);
    }

  private:
    std::string write(const LogLine& line) const {
        std::string text;
        json::Writer out(text);
        out.begin_object();
        if (structured_) {
            const std::string time =
                time_text(int64_t(epoch_millis(line.time + local_utc_offset(line.time))));
            put(out, "time", time.substr(time.find('T') + 1, 8));
            put(out, "level",
                line.level == LogLevel::Warning ? std::string_view("warn") : word_of(line.level));
            put(out, "message", line.text);
            put(out, "fields", std::vector<std::string>());
        } else {
            put(out, "type", word_of(line.level));
            put(out, "payload", line.text);
        }
        out.end_object();
        return text;
    }

    LogWatch watch_;
    LogWatch::Lines lines_;
    const bool structured_;
};

}  // namespace

http::Reply stream_traffic(const Call& call) {
    return stream(call, std::make_unique<Traffic>(call.api));
}

http::Reply stream_memory(const Call& call) {
    return stream(call, std::make_unique<Memory>());
}

http::Reply stream_log(const Call& call) {
    const std::string level = call.param("level").value_or("info");
    for (const LogLevel known :
         {LogLevel::Debug, LogLevel::Info, LogLevel::Warning, LogLevel::Error, LogLevel::Silent})
        if (level == word_of(known))
            return stream(call,
                          std::make_unique<LogLines>(known, call.param("format") == "structured"));
    return invalid_body();
}

http::Reply stream_connections(const Call& call) {
    const auto given = call.param("interval");
    const auto millis = given ? parse_written_number<uint64_t>(*given) : 1000;
    if (!millis || *millis == 0) return invalid_body();
    constexpr uint64_t kLongest = 24 * 3'600'000;
    const auto every = std::chrono::milliseconds(std::clamp<uint64_t>(*millis, 100, kLongest));
    auto listing = call.listing->lock();
    if (!listing) {
        listing = std::make_shared<ConnectionListing>(call.api->engine->tunnel().connections());
        *call.listing = listing;
    }
    return stream(call, std::make_unique<Connections>(std::move(listing), every));
}

}  // namespace torvale::controller
