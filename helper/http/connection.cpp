/*
 * Answers HTTP/1 requests that follow one another on a socket. `Connection::received` holds the
 * bytes that were read but not used yet: `read_head` takes a head off its front and
 * `Request::read_body` the body behind it, so a request sent early stays there for the next round.
 * `serve` runs this cycle and skips a body that the handler left, or hangs up. That rests on
 * `unread_`, which tells where the next head begins.
 */
#include "http/connection.h"

#include <fmt/format.h>
#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <utility>

#include "async/fd_io.h"
#include "async/race.h"
#include "base/number.h"

namespace torvale::http {
namespace {

using namespace std::chrono_literals;

constexpr size_t kMostHead = 16 * 1024;
constexpr auto kHeadLimit = 5s;
constexpr size_t kMostSkipped = 16 * 1024;  // of a body that nobody wanted
constexpr auto kFarewell = 1s;

// HTTP/1.1 keeps a connection unless told otherwise; before that, the client has to ask for it.
bool wants_to_stay(const RequestHead& head) {
    return head.minor_version == 1 ? !head.headers.has_token("connection", "close")
                                   : head.headers.has_token("connection", "keep-alive");
}

}  // namespace

class Connection {
  public:
    explicit Connection(std::unique_ptr<Fd> socket) : socket_(std::move(socket)) {}

    // Waits for more from the peer. Fails with `UnexpectedEof` when nothing comes any more.
    Task<Result<>> receive() {
        std::array<uint8_t, 4096> room;
        const size_t count = CO_TRY(co_await read_some(socket_.get(), room));
        if (count == 0) co_return fail(ErrorKind::UnexpectedEof);
        received.append(as_text(Bytes(room).first(count)));
        co_return Result<>{};
    }

    Task<Result<RequestHead>> read_head() {
        for (;;) {
            // Drops empty lines before a request. If there is nothing else, the search returns
            // `npos`, and the minimum makes that the whole text.
            received.erase(0, std::min(received.find_first_not_of("\r\n"), received.size()));
            const std::string_view text = std::string_view(received).substr(0, kMostHead);
            if (const size_t end = find_head_end(text, 0)) {
                // Parsed before the erase, which moves the bytes that `text` looks at.
                auto head = parse_head<RequestHead>(text.substr(0, end));
                received.erase(0, end);
                co_return head;
            }
            // 16384 bytes without an end of the head: `serve` turns this kind of error into a 431.
            if (text.size() == kMostHead) co_return fail(ErrorKind::OutOfResources);
            CO_TRY(co_await receive());
        }
    }

    Task<Result<>> send(Answer answer) {
        // The blank after the status belongs to the status line even when no reason follows.
        std::string text = fmt::format("HTTP/1.1 {} \r\ncontent-length: {}\r\n", answer.status,
                                       answer.body.size());
        if (!answer.type.empty()) text += fmt::format("content-type: {}\r\n", answer.type);
        for (const auto& [name, value] : answer.headers)
            text += fmt::format("{}: {}\r\n", name, value);
        if (answer.hangs_up) text += "connection: close\r\n";
        text += "\r\n" + answer.body;
        co_return co_await send_all(socket_.get(), as_bytes(text));
    }

    // The system would take back an answer that is on its way if something unread were left here.
    Task<> leave() {
        // Tells the peer that nothing more comes, then reads until it closes as well. `serve`
        // limits how long that may take.
        shutdown(socket_->get(), SHUT_WR);
        std::array<uint8_t, 4096> room;
        while ((co_await read_some(socket_.get(), room)).value_or(0) > 0) {
        }
    }

    std::string received;  // and not looked at yet

  private:
    std::unique_ptr<Fd> socket_;
};

Request::Request(Connection& connection, RequestHead h)
    : head(std::move(h)), connection_(connection) {
    const auto length = head.headers.find("content-length");
    // Without either header there is no body, hence 0. A transfer encoding or an unreadable length
    // leaves the value absent, and then `read_body` fails and the connection can't be kept.
    if (!head.headers.has("transfer-encoding"))
        unread_ = length ? parse_number<uint64_t>(*length) : 0;
}

Task<Result<std::string>> Request::read_body(size_t limit) {
    if (!unread_ || *unread_ > limit) co_return fail(ErrorKind::InvalidData);
    std::string& received = connection_.received;
    while (received.size() < *unread_)
        CO_TRY(co_await connection_.receive());
    std::string body = received.substr(0, *unread_);
    received.erase(0, *unread_);
    // A second call, such as the one at the end of each round in `serve`, then returns an empty
    // body and takes nothing from the next request.
    unread_ = 0;
    co_return body;
}

bool Request::can_go_on() const {
    return wants_to_stay(head) && unread_ && *unread_ <= kMostSkipped;
}

Task<> serve(std::unique_ptr<Fd> socket, Handler handler, Token stop) {
    Connection connection(std::move(socket));
    for (;;) {
        if (connection.received.empty()) {
            // An idle connection may wait without limit until it is told to stop; the five seconds
            // for a head begin with its first bytes. Bytes left from the last round skip this
            // wait.
            const auto first = co_await race(stop.wait(), connection.receive());
            if (first.index() == 0 || !std::get<1>(first)) co_return;
        }
        auto head = co_await timeout(kHeadLimit, connection.read_head());
        if (!head) {
            const bool is_long = head.error().kind == ErrorKind::OutOfResources;
            if (!is_long && head.error().kind != ErrorKind::InvalidData) co_return;
            const Answer refusal{.status = uint16_t(is_long ? 431 : 400), .hangs_up = true};
            if (co_await connection.send(refusal)) break;
            co_return;
        }
        Request request(connection, std::move(*head));
        Answer answer = co_await handler(&request);
        // Asked after the handler, since reading the body brings `unread_` to 0. A body of 20000
        // bytes that nobody read is above 16384, so the connection closes instead of skipping it.
        answer.hangs_up |= stop.is_cancelled() || !request.can_go_on();
        if (request.head.method == "HEAD") answer.body.clear();
        if (!co_await connection.send(answer)) co_return;
        if (answer.hangs_up) break;
        if (!co_await request.read_body(kMostSkipped)) co_return;
    }
    (void)co_await timeout(kFarewell, connection.leave());
}

}  // namespace torvale::http
