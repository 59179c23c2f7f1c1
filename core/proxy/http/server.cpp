/*
 * Serves the HTTP clients of a proxy port. serve_requests() reads one head after the other, lets
 * HttpLogin check it, and then refuses it, hands a CONNECT over as a tunnel or passes the request
 * to forward(). The resulting Afterwards decides whether the loop goes on. The connections to
 * servers live as long as the client's and are swept alongside.
 */
#include "proxy/http/server.h"

#include <algorithm>
#include <optional>
#include <string>

#include "async/race.h"
#include "base/base64.h"
#include "base/text.h"
#include "base/utf8.h"
#include "http/body.h"
#include "http/head.h"
#include "proxy/http/exchange.h"
#include "proxy/http/forward.h"
#include "proxy/http/upstream.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

// Announced to clients as "timeout=4" by persistence_lines() in forward.cpp.
constexpr auto kIdleLimit = 4s;

template <class T>
Task<Result<T>> until(Clock::time_point deadline, Task<Result<T>> task) {
    return timeout(deadline - Clock::now(), std::move(task));
}

// Who the client of one connection is. What it has shown once holds for its later requests.
class HttpLogin {
  public:
    explicit HttpLogin(const Login& login) : login_(login), has_passed_(!login.is_required()) {}

    // The status that refuses the request, or 0.
    uint16_t check(const http::Headers& headers) {
        const auto given = headers.find("Proxy-Authorization");
        // The scheme takes five characters and the space is the sixth, so a size above 6 leaves at
        // least one for the login.
        const bool is_basic = given && given->size() > 6 && (*given)[5] == ' ' &&
                              equal_ignoring_case(given->substr(0, 5), "basic");
        auto identity = is_basic ? read(given->substr(6)) : std::nullopt;
        // Before the first success, a wrong Basic login gets 403, and a missing one or another
        // scheme 407. After it, a request without the header keeps the known identity, but a wrong
        // login is still refused.
        if (!identity && login_.is_required()) {
            if (has_passed_) return given ? 403 : 0;
            return is_basic ? 403 : 407;
        }
        has_passed_ = true;
        identity_ = std::move(identity).value_or(Identity{});
        return 0;
    }

    const Identity& identity() const { return identity_; }

  private:
    std::optional<Identity> read(std::string_view base64) const {
        const auto decoded = from_base64(base64, Base64::Standard, Base64Form::Lenient);
        // The lenient form alone would take more, so the length is checked here: whole groups of
        // four, padding included.
        if (!decoded || base64.size() % 4 != 0) return {};
        const auto parts = split_once(as_text(*decoded), ":");
        if (parts) return login_.check(parts->first, parts->second);
        // Without a colon there is no name and password to check, which matters only where a login
        // is required.
        return login_.is_required() ? std::nullopt : std::optional(Identity{});
    }

    const Login& login_;
    bool has_passed_;
    Identity identity_;
};

bool wants_keep_alive(const http::Headers& headers) {
    const auto wish = headers.find("Proxy-Connection");
    return wish && equal_ignoring_case(trim(*wish), "keep-alive");
}

Afterwards after_own_answer(const http::RequestHead& request,
                            const Result<http::BodyFraming>& framing) {
    // The proxy's own answer doesn't wait for the body, whose bytes would then be read as the next
    // request.
    if (!framing || framing->has_bytes()) return Afterwards::Close;
    const bool keep = request.minor_version > 0 && wants_keep_alive(request.headers) &&
                      !request.headers.has_token("Connection", "close");
    return keep ? Afterwards::NextRequest : Afterwards::Close;
}

Task<Result<>> serve_connect(ProxyClient* client, const http::RequestHead* request,
                             Identity identity) {
    const auto authority = parse_authority(request->target);
    if (!authority) co_return fail(ErrorKind::InvalidData);
    Address destination = CO_TRY(parse_destination(authority->host, authority->port_or(80)));
    const std::string answer =
        "HTTP/1." + std::to_string(request->minor_version) + " 200 Connection established\r\n\r\n";
    // Sent before the request is handed over, so the client hears 200 even if the destination
    // can't be reached later.
    CO_TRY(co_await timeout(kHandshakeLimit, client->stream->write(as_bytes(answer))));
    auto inbound = client->request(InboundKind::Https, identity, std::move(destination));
    const auto user_agent = request->headers.find("User-Agent");
    if (user_agent && is_utf8(*user_agent)) inbound.user_agent = *user_agent;
    client->hand_over(std::move(inbound));
    co_return Result<>{};
}

Task<Result<>> serve_requests(ProxyClient* client, HttpUpstreams* upstreams) {
    HttpLogin login(client->login);
    // Holds until a request is forwarded, so that a client can't guess passwords for ever.
    std::optional<Clock::time_point> deadline = Clock::now() + kHandshakeLimit;
    for (bool is_first = true;; is_first = false) {
        const auto now = Clock::now();
        // The first request has no idle wait, just the handshake limit. Bytes in the buffer are a
        // request sent ahead, so there is nothing to wait for.
        if (!is_first && client->reader.buffered().empty())
            CO_TRY(co_await until(std::min(deadline.value_or(now + kIdleLimit), now + kIdleLimit),
                                  client->reader.more()));
        // Unset only after a forwarded request. Refused ones keep the old deadline, however many
        // follow each other.
        if (!deadline) deadline = Clock::now() + kHandshakeLimit;
        auto request = CO_TRY(
            co_await until(*deadline, http::read_request_head(&client->reader, kLongestHead)));

        auto framing = http::request_framing(request);
        Afterwards afterwards = after_own_answer(request, framing);
        const Identity before = login.identity();
        uint16_t refusal = login.check(request.headers);
        // Connections opened under one identity must not carry the requests of another.
        if (login.identity() != before) upstreams->clear();
        if (!refusal && !framing) {
            // Only an old client is told: it may not know that its version has no such body.
            const bool is_old = request.minor_version == 0;
            if (!is_old || !request.headers.has("Transfer-Encoding"))
                co_return fail(framing.error());
            refusal = 400;
        }
        if (refusal) {
            CO_TRY(co_await until(
                *deadline, answer_with_status(client, request.minor_version, refusal, afterwards)));
        } else if (request.method == "CONNECT") {
            co_return co_await serve_connect(client, &request, login.identity());
        } else {
            // A forwarded request may last as long as it needs; the next one gets a new deadline.
            deadline.reset();
            const bool upgrade = request.headers.has_token("Connection", "upgrade");
            // Read before the request is moved into the exchange below.
            const bool keep_alive = wants_keep_alive(request.headers);
            afterwards =
                CO_TRY(co_await forward({*client, login.identity(), *upstreams, std::move(request),
                                         std::move(*framing), upgrade, keep_alive, afterwards}));
        }
        switch (afterwards) {
            case Afterwards::NextRequest:
                break;
            case Afterwards::Close:
                co_return co_await client->stream->shutdown();
            case Afterwards::Nothing:
                co_return Result<>{};
        }
    }
}

}  // namespace

Task<Result<>> serve_http(ProxyClient* client) {
    HttpUpstreams upstreams;
    auto ended = co_await race(serve_requests(client, &upstreams), upstreams.sweep());
    // Only the first result is looked at, which relies on sweep() never ending before the requests
    // do.
    co_return std::get<0>(std::move(ended));
}

Result<InboundServer> build_http_server(const ListenerOptions* options,
                                        const ServerSupplies& supplies) {
    return build_proxy_port(serve_http, options, supplies);
}

}  // namespace torvale
