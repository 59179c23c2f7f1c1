#include "providers/tunnel_fetcher.h"

#include <algorithm>
#include <utility>

#include "async/race.h"
#include "base/text.h"
#include "http/visit.h"
#include "log/log.h"

namespace torvale {
namespace {

bool has_header(const HeaderList& headers, std::string_view name) {
    return std::ranges::any_of(
        headers, [&](const auto& header) { return equal_ignoring_case(header.first, name); });
}

// One download, from the first request to the end of the body.
Task<Result<FetchResponse>> download(std::shared_ptr<TunnelDialer> tunnel,
                                     TunnelFetcher::Settings settings, FetchRequest request,
                                     http::BodySink sink) {
    HeaderList& headers = request.headers;
    if (!has_header(headers, "user-agent")) headers.emplace_back("User-Agent", settings.user_agent);
    if (!has_header(headers, "accept")) headers.emplace_back("Accept", "*/*");
    const bool may_unpack =
        !has_header(headers, "accept-encoding") && !has_header(headers, "range");
    if (may_unpack) headers.emplace_back("Accept-Encoding", "gzip");

    const http::Visited visited =
        CO_TRY(co_await http::visit(std::move(tunnel), std::move(settings.security),
                                    {.url = std::move(request.url),
                                     .headers = std::move(headers),
                                     .through = std::move(request.proxy),
                                     .stays_secure = request.for_script}));
    const http::ResponseHead& head = visited.head;
    const bool is_packed =
        may_unpack &&
        equal_ignoring_case(head.headers.find("content-encoding").value_or(""), "gzip");
    CO_TRY(co_await http::take_body(visited.client.get(), is_packed, request.size_limit, &sink));
    if (head.status / 100 != 2) log_warning("fetch answered {}", visited.trail);

    FetchResponse response{.status = head.status};
    for (const auto [name, value] : head.headers) {
        std::string folded = to_lower(name);
        const bool is_outdated =
            is_packed && is_one_of(folded, {"content-encoding", "content-length"});
        if (!is_outdated && is_ascii(value) && http::is_field_value(value))
            response.headers.emplace_back(std::move(folded), value);
    }
    co_return response;
}

}  // namespace

Task<Result<FetchResponse>> TunnelFetcher::fetch(FetchRequest request, http::BodySink sink) {
    auto tunnel = tunnel_.lock();
    if (!tunnel) co_return fail(ErrorKind::NotConnected);
    const auto limit = request.timeout;
    const auto deadline = Clock::now() + limit;
    auto response = co_await timeout(
        limit, download(std::move(tunnel), settings_(), std::move(request), std::move(sink)));
    if (!response && Clock::now() >= deadline)
        co_return fail(ErrorKind::TimedOut, "context deadline exceeded");
    co_return response;
}

}  // namespace torvale
