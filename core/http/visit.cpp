#include "http/visit.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>
#include <string_view>
#include <utility>

#include "base/text.h"
#include "log/log.h"

namespace torvale::http {
namespace {

bool has_same_origin(const Url& a, const Url& b) {
    return a.tls == b.tls && a.port == b.port && equal_ignoring_case(a.host, b.host);
}

std::optional<std::string_view> redirect_of(const ResponseHead& head) {
    const bool is_redirect = head.status == 301 || head.status == 302 || head.status == 303 ||
                             head.status == 307 || head.status == 308;
    const auto location = head.headers.find("location");
    if (!is_redirect || !location || !is_field_value(*location)) return {};
    return location;
}

// What is asked of the server that an answer with this status sends on to.
void follow(Visit& what, uint16_t status, bool is_elsewhere) {
    const bool becomes_get = status == 303 ? what.method != "HEAD" && what.method != "GET"
                                           : status < 303 && what.method == "POST";
    if (becomes_get) {
        what.method = "GET";
        what.body.clear();
        std::erase_if(what.headers, [](const auto& header) {
            const std::string name = to_lower(header.first);
            return name.starts_with("content-") || name == "transfer-encoding";
        });
    }
    if (!is_elsewhere) return;
    what.host.clear();
    std::erase_if(what.headers, [](const auto& header) {
        return !is_one_of(to_lower(header.first),
                          {"user-agent", "accept", "accept-encoding", "accept-language"});
    });
}

// The result of a step, its failure marked as that.
template <class T>
Result<T> at(StepFailed::Step step, Result<T> result) {
    if (result) return result;
    Error error = std::move(result).error();
    error.cause = std::make_shared<StepFailed>(step, error);
    return fail(std::move(error));
}

Task<Result<Visited>> ask(TunnelDialer* tunnel, Client::Security security, const Visit* what,
                          Url url) {
    using Step = StepFailed::Step;
    auto dialed = CO_TRY(
        at(Step::Dial, co_await tunnel->dial_tcp({.to = url.address(), .through = what->through})));
    Visited visited{.url = url, .chain = std::move(dialed.chain)};
    visited.client = CO_TRY(at(Step::Tls, co_await Client::connect(std::move(dialed.stream), url,
                                                                   std::move(security), {})));
    if (!what->host.empty()) visited.client->call_host(what->host);
    Headers headers;
    for (const auto& [name, value] : what->headers)
        headers.add(name, value);
    visited.head = CO_TRY(
        at(Step::Http, co_await visited.client->ask(what->method, std::move(headers), what->body)));
    co_return visited;
}

}  // namespace

std::string TooManyRedirects::text() const {
    return fmt::format("stopped after {} redirects", count);
}

Task<Result<Visited>> visit(std::shared_ptr<TunnelDialer> tunnel, Client::Security security,
                            Visit what) {
    Url url = CO_TRY(Url::parse(what.url));
    std::string trail;
    for (int i = 0; i < what.most_requests; ++i) {
        Visited visited = CO_TRY(co_await ask(tunnel.get(), security, &what, url));
        trail += fmt::format("{}{} {}", trail.empty() ? "" : " -> ", visited.head.status, url.host);
        const auto location = what.follows_redirects ? redirect_of(visited.head) : std::nullopt;
        if (!location) {
            visited.trail = std::move(trail);
            co_return visited;
        }
        Url next = CO_TRY(at(StepFailed::Step::Redirect, url.follow(*location)));
        if (what.stays_secure && url.tls && !next.tls)
            co_return fail(ErrorKind::InvalidData, "redirect from https to http refused");
        follow(what, visited.head.status, !has_same_origin(url, next));
        url = std::move(next);
    }
    log_warning("fetch redirected {}", trail);
    co_return fail(Error(ErrorKind::Other, std::make_shared<TooManyRedirects>(what.most_requests)));
}

}  // namespace torvale::http
