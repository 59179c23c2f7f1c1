/*
 * Fetches a URL for a script and hands back status, headers and body. The public method checks the
 * method and the URL, then lets the exchange run against a deadline. The exchange turns the
 * script's request into a visit, dials through a tunnel that marks each connection as a script's,
 * and gathers the body under both the request's limit and the shared pool. Errors are reworded
 * last, once it is clear that the deadline wasn't the cause.
 */
#include "mitm/script_services/host.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <utility>

#include "async/race.h"
#include "base/byte_budget.h"
#include "base/text.h"
#include "http/visit.h"

namespace torvale::mitm {
namespace {

using namespace std::chrono_literals;

constexpr int kMostRedirects = 20;
// Up to this size a body grows without drawing on the pool, so a full pool doesn't stop it.
constexpr size_t kShort = 1 << 20;  // bytes of an answer
constexpr const char* kNoWebUrl = "not an http or https URL";

// Says of each connection that a script wants it.
class ScriptTunnel final : public TunnelDialer {
  public:
    explicit ScriptTunnel(std::shared_ptr<TunnelDialer> tunnel) : tunnel_(std::move(tunnel)) {}

    bool has_outbound(std::string_view name) const override { return tunnel_->has_outbound(name); }
    Task<Result<TunnelStream>> dial_tcp(TunnelDial dial) override {
        dial.for_script = true;
        return tunnel_->dial_tcp(std::move(dial));
    }
    Task<Result<std::unique_ptr<PacketSession>>> open_udp(TunnelDial dial) override {
        dial.for_script = true;
        return tunnel_->open_udp(std::move(dial));
    }

  private:
    const std::shared_ptr<TunnelDialer> tunnel_;
};

// Takes milliseconds. Absent, NaN, infinite, negative or less than a nanosecond gives 5 s. More
// than a day is cut to a day, which also keeps the cast within range.
Clock::duration limit_of(std::optional<double> millis) {
    constexpr double kLongest = 24.0 * 3'600'000;
    if (!millis || !std::isfinite(*millis) || *millis * 1e6 < 1) return 5s;
    const std::chrono::duration<double, std::milli> limit(std::min(*millis, kLongest));
    return std::chrono::duration_cast<Clock::duration>(limit);
}

// What doesn't fit into a head is left out, and the length is ours to tell.
http::Visit visit_of(ScriptRequest& request) {
    // The first request counts too, so 20 redirects need 21 requests. Only url, method and body
    // are moved out; ask still needs the rest of the request.
    http::Visit visit{.url = std::move(request.url),
                      .method = std::move(request.method),
                      .body = std::move(request.body).value_or(""),
                      .follows_redirects = request.follows_redirects,
                      .most_requests = kMostRedirects + 1};
    for (const auto& [name, value] : request.headers) {
        if (!http::is_token(name) || !http::is_field_value(value)) continue;
        // Folded for comparing only: the header goes out as the script spelled it.
        const std::string folded = to_lower(name);
        if (folded == "host")
            visit.host = value;
        else if (!is_one_of(folded, {"content-length", "transfer-encoding"}))
            visit.headers.emplace_back(name, value);
    }
    return visit;
}

// False for two Content-Encoding fields and for a list such as "gzip, br". The count also ensures
// that there is a field to dereference.
bool is_gzip(const http::Headers& headers) {
    int codings = 0;
    for (const auto& [name, value] : headers)
        codings += equal_ignoring_case(name, "content-encoding");
    return codings == 1 && equal_ignoring_case(*headers.find("content-encoding"), "gzip");
}

Task<Result<ScriptAnswer>> ask(ScriptRequest request, std::shared_ptr<BodyPool> bodies,
                               http::Client::Security security) {
    security.skip_cert_verify = request.skips_verification;
    http::Visit what = visit_of(request);
    // A script that names its own Accept-Encoding gets the body as the server sent it, even if
    // that is packed.
    const bool may_unpack = std::ranges::none_of(what.headers, [](const auto& header) {
        return equal_ignoring_case(header.first, "accept-encoding");
    });
    if (may_unpack) what.headers.emplace_back("Accept-Encoding", "gzip");

    const http::Visited visited =
        CO_TRY(co_await http::visit(std::make_shared<ScriptTunnel>(std::move(request.tunnel)),
                                    std::move(security), std::move(what)));
    const bool is_packed = may_unpack && is_gzip(visited.head.headers);
    // The answer shares the permit, which therefore lives on after this coroutine for as long as
    // the answer does.
    const auto permit = std::make_shared<BodyPool::Permit>(*bodies->try_take(0));
    ScriptAnswer answer{.status = visited.head.status, .share = permit};
    http::BodySink keep = [&answer, &permit, most = request.most](Buffer piece) -> Task<Result<>> {
        // Bodies that fill the pool may wait for this very answer.
        if (answer.body.size() + piece.size() <= kShort) {
            // The limit isn't checked on this path; take_body below is given it as well.
            answer.body += as_text(piece.data());
            return Result<>{};
        }
        if (permit->append(answer.body, as_text(piece.data()), most)) return Result<>{};
        return Result<>(
            fail({ErrorKind::OutOfResources, std::make_shared<BudgetExceeded>(most, most)}));
    };
    CO_TRY(co_await http::take_body(visited.client.get(), is_packed, request.most, &keep));
    // Once unpacked, the body no longer matches these two headers. The others are added one by
    // one, so repeated ones such as Set-Cookie all stay.
    for (const auto& [name, value] : visited.head.headers)
        if (!is_packed || !is_one_of(to_lower(name), {"content-encoding", "content-length"}))
            answer.headers.add(name, value);
    co_return answer;
}

// In the words that scripts know.
Error explain(Error error, uint64_t most) {
    if (error.find<http::TooManyRedirects>())
        return {ErrorKind::Other, fmt::format("stopped after {} redirects", kMostRedirects)};
    if (error.find<BudgetExceeded>())
        return {
            ErrorKind::Other,
            fmt::format("the response exceeds its {}-byte limit or the MITM memory budget is full",
                        most)};
    const auto* failed = error.find<http::StepFailed>();
    // Only a failed redirect is reworded from here on. An ftp target is Unsupported and reads just
    // like an ftp URL given at the start.
    if (!failed || failed->step != http::StepFailed::Step::Redirect) return error;
    if (error.kind == ErrorKind::Unsupported) return {error.kind, kNoWebUrl};
    return error.while_doing("invalid redirect location");
}

}  // namespace

Task<Result<ScriptAnswer>> CoreScriptHost::fetch(ScriptRequest request) {
    if (!http::is_token(request.method))
        co_return fail(ErrorKind::InvalidInput, "invalid HTTP method");
    // Parsed only to refuse a bad URL before anything is dialled; the visit gets the text itself.
    const auto url = http::Url::parse(request.url);
    if (!url && url.error().kind == ErrorKind::Unsupported)
        co_return fail(ErrorKind::Unsupported, kNoWebUrl);
    if (!url) co_return fail(ErrorKind::InvalidInput, "invalid URL: " + url.error().text());

    const auto deadline = Clock::now() + limit_of(request.timeout);
    // Kept for the error message, as the request has been moved away by then.
    const uint64_t most = request.most;
    auto answer =
        co_await timeout(deadline - Clock::now(), ask(std::move(request), bodies_, security_()));
    if (answer) co_return answer;
    // The clock decides, not the kind of error: a failure at or past the deadline is a timeout,
    // while an answer that did arrive is returned regardless.
    if (Clock::now() >= deadline) co_return fail(ErrorKind::TimedOut, "the request timed out");
    co_return fail(explain(std::move(answer).error(), most));
}

}  // namespace torvale::mitm
