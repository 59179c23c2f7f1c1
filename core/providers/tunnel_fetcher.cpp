#include "providers/tunnel_fetcher.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>
#include <utility>

#include "async/race.h"
#include "base/byte_budget.h"
#include "base/text.h"
#include "http/gzip.h"
#include "log/log.h"

namespace torvale {
namespace {

using Sink = std::move_only_function<Task<Result<>>(Buffer)>;

constexpr int kMostRequests = 10;

bool has_header(const HeaderList& headers, std::string_view name) {
    return std::ranges::any_of(
        headers, [&](const auto& header) { return equal_ignoring_case(header.first, name); });
}

// What may be said to another server than the one that was asked first.
void keep_harmless(HeaderList& headers) {
    std::erase_if(headers, [](const auto& header) {
        return !is_one_of(to_lower(header.first),
                          {"user-agent", "accept", "accept-encoding", "accept-language"});
    });
}

bool has_same_origin(const http::Url& a, const http::Url& b) {
    return a.tls == b.tls && a.port == b.port && equal_ignoring_case(a.host, b.host);
}

bool is_visible(std::string_view text) {
    return std::ranges::all_of(text, [](char c) { return c == '\t' || (c >= ' ' && c <= '~'); });
}

std::optional<std::string_view> redirect_of(const http::ResponseHead& head) {
    const bool is_redirect = head.status == 301 || head.status == 302 || head.status == 303 ||
                             head.status == 307 || head.status == 308;
    const auto location = head.headers.find("location");
    if (!is_redirect || !location || !is_visible(*location)) return {};
    return location;
}

// One download, from the first request to the end of the body.
class Download {
  public:
    Download(std::shared_ptr<TunnelDialer> tunnel, TunnelFetcher::Settings settings,
             FetchRequest request, Sink sink)
        : tunnel_(std::move(tunnel)),
          settings_(std::move(settings)),
          request_(std::move(request)),
          sink_(std::move(sink)) {}

    Task<Result<FetchResponse>> run() {
        http::Url url = CO_TRY(http::Url::parse(request_.url));
        add_defaults();
        for (int i = 0; i < kMostRequests; ++i) {
            http::ResponseHead head = CO_TRY(co_await ask(url));
            trail_ += fmt::format("{}{} {}", trail_.empty() ? "" : " -> ", head.status, url.host);
            const auto location = redirect_of(head);
            if (!location) co_return co_await take(std::move(head));
            http::Url next = CO_TRY(url.follow(*location));
            if (request_.for_script && url.tls && !next.tls)
                co_return fail(ErrorKind::InvalidData, "redirect from https to http refused");
            if (!has_same_origin(url, next)) keep_harmless(request_.headers);
            url = std::move(next);
        }
        log_warning("fetch redirected {}", trail_);
        co_return fail(ErrorKind::Other, fmt::format("stopped after {} redirects", kMostRequests));
    }

  private:
    void add_defaults() {
        HeaderList& headers = request_.headers;
        if (!has_header(headers, "user-agent"))
            headers.emplace_back("User-Agent", settings_.user_agent);
        if (!has_header(headers, "accept")) headers.emplace_back("Accept", "*/*");
        may_unpack_ = !has_header(headers, "accept-encoding") && !has_header(headers, "range");
        if (may_unpack_) headers.emplace_back("Accept-Encoding", "gzip");
    }

    Task<Result<http::ResponseHead>> ask(http::Url url) {
        TunnelDial dial{.to = url.address(), .through = request_.proxy};
        auto dialed = CO_TRY(co_await tunnel_->dial_tcp(std::move(dial)));
        client_ = CO_TRY(
            co_await http::Client::connect(std::move(dialed.stream), url, settings_.security, {}));
        http::Headers headers;
        for (const auto& [name, value] : request_.headers)
            headers.add(name, value);
        co_return co_await client_->ask("GET", std::move(headers));
    }

    // The body into the sink. What is packed counts twice against the limit: as it comes and as it
    // is.
    Task<Result<FetchResponse>> take(http::ResponseHead head) {
        std::optional<http::GzipReader> unpack;
        if (may_unpack_ &&
            equal_ignoring_case(head.headers.find("content-encoding").value_or(""), "gzip"))
            unpack.emplace();
        ByteBudget packed(request_.size_limit), plain(request_.size_limit);
        for (;;) {
            Buffer piece = CO_TRY(co_await client_->read_body());
            if (piece.empty()) break;
            CO_TRY(packed.spend(piece.size()));
            while (unpack) {
                Buffer content = CO_TRY(unpack->read(piece));
                if (content.empty()) break;
                CO_TRY(plain.spend(content.size()));
                CO_TRY(co_await sink_(std::move(content)));
            }
            if (!unpack) CO_TRY(co_await sink_(std::move(piece)));
        }
        if (unpack) CO_TRY(unpack->finish());
        if (head.status / 100 != 2) log_warning("fetch answered {}", trail_);

        FetchResponse response{.status = head.status};
        for (const auto [name, value] : head.headers) {
            std::string folded = to_lower(name);
            const bool is_outdated =
                unpack && is_one_of(folded, {"content-encoding", "content-length"});
            if (!is_outdated && is_visible(value))
                response.headers.emplace_back(std::move(folded), value);
        }
        co_return response;
    }

    const std::shared_ptr<TunnelDialer> tunnel_;
    const TunnelFetcher::Settings settings_;
    FetchRequest request_;
    Sink sink_;
    std::unique_ptr<http::Client> client_;
    std::string trail_;  // who answered what
    bool may_unpack_ = false;
};

}  // namespace

Task<Result<FetchResponse>> TunnelFetcher::fetch(FetchRequest request, Sink sink) {
    auto tunnel = tunnel_.lock();
    if (!tunnel) co_return fail(ErrorKind::NotConnected);
    const auto limit = request.timeout;
    const auto deadline = Clock::now() + limit;
    Download download(std::move(tunnel), settings_(), std::move(request), std::move(sink));
    auto response = co_await timeout(limit, download.run());
    if (!response && Clock::now() >= deadline)
        co_return fail(ErrorKind::TimedOut, "context deadline exceeded");
    co_return response;
}

}  // namespace torvale
