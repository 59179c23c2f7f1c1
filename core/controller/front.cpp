#include "controller/front.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/address.h"
#include "base/text.h"
#include "crypto/secret.h"

namespace torvale::controller {
namespace {

constexpr std::array<std::string_view, 6> kMethods = {"GET",   "POST",   "PUT",
                                                      "PATCH", "DELETE", "OPTIONS"};
constexpr std::array<std::string_view, 3> kHeaders = {"content-type", "authorization", "origin"};

http::Reply answer_preflight(const ControllerSettings& settings, const http::Headers& headers) {
    http::Reply reply;
    for (const std::string_view name :
         {"Origin", "Access-Control-Request-Method", "Access-Control-Request-Headers"})
        reply.headers.add("vary", name);
    const std::string method = to_upper(headers.find("access-control-request-method").value_or(""));
    std::string wanted;
    bool all_allowed = std::ranges::count(kMethods, method) > 0;
    for (std::string_view name :
         Split(headers.find("access-control-request-headers").value_or(""), ',')) {
        name = trim(name);
        if (name.empty()) continue;
        const std::string lower = to_lower(name);
        all_allowed = all_allowed && std::ranges::count(kHeaders, lower) > 0;
        wanted += (wanted.empty() ? "" : ", ") + lower;
    }
    const auto origin = allowed_origin(settings.allow_origins, headers.find("origin"));
    if (!origin || !all_allowed) return reply;

    reply.headers.add("access-control-allow-origin", *origin);
    reply.headers.add("access-control-allow-methods", method);
    if (!wanted.empty()) reply.headers.add("access-control-allow-headers", wanted);
    if (settings.allow_private_network &&
        headers.find("access-control-request-private-network") == "true")
        reply.headers.add("access-control-allow-private-network", "true");
    reply.headers.add("access-control-max-age", "300");
    return reply;
}

bool is_authorised(const std::string& secret, const http::RequestHead& head) {
    if (secret.empty()) return true;
    const auto equals = [&](std::string_view given) {
        return is_equal_secret(as_bytes(given), as_bytes(secret));
    };
    // Browsers can't set headers on a WebSocket.
    if (head.headers.find("upgrade") == "websocket")
        if (const auto token = query_param(head.target, "token"); token && !token->empty())
            return equals(*token);
    const auto parts = split_once(head.headers.find("authorization").value_or(""), " ");
    return parts && parts->first == "Bearer" && equals(parts->second);
}

// Whether its owner can point this name at any machine: not an address, nor a name without a dot.
bool is_domain(std::string_view host) {
    return host.contains('.') && !host.starts_with('[') &&
           !IpAddress::parse(host.substr(0, host.rfind(':')));
}

// Browsers let every page open WebSockets and send simple requests, and leave it to the server to
// refuse them. Where no secret is asked for there is one more way in: a page whose own name leads
// to this machine has the controller's origin, and may read its answers.
bool is_strangers_page(const ControllerSettings& settings, const http::RequestHead& head) {
    const bool is_open = settings.secret.empty();
    if (const auto origin = head.headers.find("origin"))
        return !allowed_origin(settings.allow_origins, origin) &&
               (head.headers.has("upgrade") || (is_open && head.method != "GET"));
    const std::string host(head.headers.find("host").value_or(""));
    return is_open && is_domain(host) && !allowed_origin(settings.allow_origins, "http://" + host);
}

}  // namespace

std::optional<std::string> allowed_origin(const std::vector<std::string>& allowed,
                                          std::optional<std::string_view> origin) {
    if (std::ranges::count(allowed, "*")) return "*";
    if (!origin) return {};
    const std::string given = to_lower(*origin);
    for (const std::string& entry : allowed) {
        const std::string pattern = to_lower(entry);
        const auto parts = split_once(pattern, "*");
        const bool fits = parts ? given.size() >= parts->first.size() + parts->second.size() &&
                                      given.starts_with(parts->first) &&
                                      given.ends_with(parts->second)
                                : given == pattern;
        if (fits) return std::string(*origin);
    }
    return {};
}

Task<http::Reply> guard(const ControllerSettings* settings, http::Request* request,
                        std::function<Task<http::Reply>()> next) {
    const http::Headers& headers = request->head.headers;
    const auto origin = headers.find("origin");
    const bool is_preflight = request->head.method == "OPTIONS" && origin &&
                              !headers.find("access-control-request-method").value_or("").empty();
    if (is_preflight) co_return answer_preflight(*settings, headers);

    const auto allowed = allowed_origin(settings->allow_origins, origin);
    http::Reply reply;
    if (!is_authorised(settings->secret, request->head))
        reply = error_reply(401, "Unauthorized");
    else if (is_strangers_page(*settings, request->head))
        reply = error_reply(403, "Forbidden");
    else
        reply = co_await next();
    reply.headers.add("vary", "Origin");
    if (origin && allowed && std::ranges::count(kMethods, request->head.method))
        reply.headers.add("access-control-allow-origin", *allowed);
    co_return reply;
}

}  // namespace torvale::controller
