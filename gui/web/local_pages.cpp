/*
 * Serves pages on a loopback port to programs of the same user, and builds on that an address that
 * redirects once. `LocalPages::serve` keeps a set of tasks in which one accept and the visits
 * being answered run side by side, and each ends with a `Visit` that tells the loop how to go on.
 * `lead_once` opens the pages, hands them to `lead` in the caller's scope and returns the address
 * without waiting for a visitor.
 */
#include "web/local_pages.h"

#include <fmt/format.h>
#include <unistd.h>

#include <array>
#include <chrono>
#include <utility>

#include "async/fd_io.h"
#include "async/race.h"
#include "async/task_set.h"
#include "base/random.h"
#include "ipc/endpoint.h"
#include "platform/local_socket.h"
#include "platform/socket_owner.h"
#include "web/url.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using Answer = LocalPages::Answer;
using Answering = std::function<Answer(const http::RequestHead&)>;

constexpr auto kStartLimit = 5min;  // the user may be asked which browser he wants
constexpr auto kRequestLimit = 10s;
constexpr size_t kMostRequest = 16 << 10;

// What one of the browser's connections ends with.
struct Visit {
    // Null after a visit that is over; an error comes from the listener and ends `serve`.
    Result<std::unique_ptr<Fd>> browser = nullptr;  // it has just come
    bool was_last = false;
};

Task<Visit> next_visitor(Fd* listener) {
    co_return Visit{co_await accept_client(listener)};
}

Task<Result<http::RequestHead>> read_request(Fd* browser) {
    std::string text;
    while (http::find_head_end(text, 0) == 0) {
        std::array<uint8_t, 4096> room;
        const size_t size = CO_TRY(co_await read_some(browser, room));
        // The length is tested before the append, so the text can reach 16384 + 4096 = 20480 bytes
        // before a further read is refused.
        if (size == 0 || text.size() > kMostRequest) co_return fail(ErrorKind::InvalidData);
        text.append(room.begin(), room.begin() + size);
    }
    co_return http::parse_head<http::RequestHead>(text.substr(0, http::find_head_end(text, 0)));
}

Task<Visit> serve_one(std::unique_ptr<Fd> browser, const Answering* answering, bool* is_over) {
    const auto request = co_await timeout(kRequestLimit, read_request(browser.get()));
    if (!request) co_return Visit{};
    // Nothing is awaited between this test and the setting of the flag, so no other visit on this
    // loop can get an answer in between. Later ones get the default 404.
    const Answer answer = *is_over ? Answer{} : (*answering)(*request);
    *is_over |= answer.is_last;
    const std::string reply = fmt::format(
        "HTTP/1.1 {}\r\n{}Content-Length: {}\r\nCache-Control: no-store\r\n"
        "Referrer-Policy: no-referrer\r\nConnection: close\r\n\r\n{}",
        answer.status, answer.headers, answer.body.size(), answer.body);
    (void)co_await timeout(kRequestLimit, send_all(browser.get(), as_bytes(reply)));
    co_return Visit{.was_last = answer.is_last};
}

Task<> lead(LocalPages pages, std::string path, std::string url) {
    const auto answer = [&](const http::RequestHead& request) -> Answer {
        if (request.method != "GET" || request.target != path) return {};
        return {.status = "302 Found", .headers = "Location: " + url + "\r\n", .is_last = true};
    };
    (void)co_await timeout(kStartLimit, pages.serve(answer));
}

}  // namespace

struct LocalPages::Guard {
    explicit Guard(std::string p) : path(std::move(p)) {}
    // A copy would remove the file while the other one still needs it.
    Guard(const Guard&) = delete;
    ~Guard() { unlink(path.c_str()); }

    const std::string path;
    OwnedFd socket;
};

Result<LocalPages> LocalPages::open() {
    auto [socket, port] = TRY(LoopbackListener::open());
    auto guard = std::make_shared<Guard>(ipc::guard_of_port(port));
    guard->socket = TRY(listen_locally(guard->path));
    return LocalPages(std::make_unique<Fd>(socket.release()), port, std::move(guard));
}

Task<Result<>> LocalPages::serve(Answering answer) {
    bool is_over = false;
    TaskSet<Visit> visits;
    visits.start(next_visitor(listener_.get()));
    for (;;) {
        Visit visit = (co_await visits.next()).second;
        if (visit.was_last) co_return Result<>{};
        auto browser = CO_TRY(std::move(visit.browser));
        // A finished visit starts no new accept, because the earlier one is still waiting. Only an
        // arrival uses it up, so there is one at a time.
        if (!browser) continue;
        // A stranger's connection isn't moved into a task and ends with this round of the loop,
        // without a byte of an answer.
        if (user_beyond(browser->get()) == getuid())
            visits.start(serve_one(std::move(browser), &answer, &is_over));
        visits.start(next_visitor(listener_.get()));
    }
}

// Pages in the browser may connect, too, but can't guess the path.
Result<std::string> lead_once(const TaskScope& scope, std::string_view url) {
    const auto target = Url::parse(url);
    if (!target) return fail(ErrorKind::InvalidInput);
    auto pages = TRY(LocalPages::open());
    const std::string path = "/" + random_text(32, "abcdefghijklmnopqrstuvwxyz0123456789");
    std::string way = fmt::format("http://127.0.0.1:{}{}", pages.port(), path);
    // The address was put together first, since `pages` is moved away here. The header gets the
    // URL in its parsed form rather than the caller's text.
    scope.spawn_until_cancelled(lead(std::move(pages), path, target->text));
    return way;
}

}  // namespace torvale
