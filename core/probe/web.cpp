#include "probe/web.h"

#include <algorithm>
#include <utility>

#include "async/race.h"
#include "async/runtime.h"
#include "base/bytes.h"
#include "base/utf8.h"
#include "http/visit.h"

namespace torvale {
namespace {

constexpr const char* kBrowser =
    "Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) "
    "Chrome/120.0.0.0 Safari/537.36";
constexpr size_t kSeenAgain = 256;  // what is looked for may lie across two pieces

Task<Result<>> read_body(http::Client* client, const WebQuestion* question, std::string* body) {
    while (body->size() < question->most) {
        const Buffer piece = CO_TRY(co_await client->read_body());
        if (piece.empty()) break;
        const size_t seen = std::max(body->size(), kSeenAgain) - kSeenAgain;
        body->append(as_text(piece.data()).substr(0, question->most - body->size()));
        if (question->is_enough && question->is_enough(std::string_view(*body).substr(seen))) break;
    }
    co_return Result<>{};
}

}  // namespace

Task<WebAnswer> ProbeWeb::ask(WebQuestion question, std::string through, Clock::duration limit) {
    const auto deadline = Clock::now() + limit;
    const auto permit = co_await race(sleep(limit), permits_.take());
    const auto tunnel = tunnel_.lock();
    if (permit.index() == 0 || !tunnel) co_return WebAnswer();

    const auto start = Clock::now();
    question.headers.emplace_back("Accept-Encoding", "identity");
    question.headers.emplace_back("User-Agent", kBrowser);
    auto visited = co_await timeout(deadline - start,
                                    http::visit(tunnel, security_(),
                                                {.url = question.url,
                                                 .method = question.method,
                                                 .headers = question.headers,
                                                 .body = question.body,
                                                 .through = std::move(through),
                                                 .follows_redirects = question.follows_redirects}));
    using enum WebAnswer::Outcome;
    if (!visited) co_return WebAnswer{.outcome = Clock::now() < deadline ? Failed : TimedOut};

    WebAnswer answer{
        .outcome = Received,
        .status = visited->head.status,
        .headers = std::move(visited->head.headers),
        .path = std::move(visited->url.path),
        .chain = std::move(visited->chain),
        .time = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start)};
    // An answer that breaks off tells what it has told.
    (void)co_await timeout(deadline - Clock::now(),
                           read_body(visited->client.get(), &question, &answer.body));
    answer.body = co_await run_heavy(
        [body = std::move(answer.body)]() mutable { return repair_utf8(std::move(body)); });
    co_return answer;
}

}  // namespace torvale
