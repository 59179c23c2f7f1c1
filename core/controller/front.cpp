#include "controller/front.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <utility>

#include "base/address.h"
#include "base/host_port.h"
#include "base/text.h"
#include "crypto/secret.h"
#include "http/url.h"
#include "log/log.h"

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
        if (const auto token = http::query_param(head.target, "token"); token && !token->empty())
            return equals(*token);
    const auto parts = split_once(head.headers.find("authorization").value_or(""), " ");
    return parts && parts->first == "Bearer" && equals(parts->second);
}

// Whether nobody else can point this name at the controller.
bool is_own_host(std::string_view host) {
    if (const auto parts = parse_host_port(host)) host = parts->host;
    if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
    return equal_ignoring_case(host, "localhost") || IpAddress::parse(host);
}

// Whether the settings name this origin. "*" names none.
bool is_named_origin(const std::vector<std::string>& allowed, std::string_view origin) {
    return std::ranges::any_of(allowed, [&](const std::string& entry) {
        return entry != "*" && allowed_origin({entry}, origin);
    });
}

// Browsers let every page open WebSockets and send simple requests, and leave it to the server to
// refuse them. Where no secret is asked for, a page could take over all traffic: with a request of
// its own, or under a name that leads to this machine, which gives it the controller's origin.
bool is_strangers_page(const ControllerSettings& settings, const http::RequestHead& head) {
    const auto origin = head.headers.find("origin");
    if (origin && head.headers.has("upgrade") && !allowed_origin(settings.allow_origins, origin))
        return true;
    if (!settings.secret.empty()) return false;

    const auto host = head.headers.find("host");
    const std::string own_origin = "http://" + std::string(host.value_or(""));
    if (host && !is_own_host(*host) && !is_named_origin(settings.allow_origins, own_origin))
        return true;
    return origin && head.method != "GET" && *origin != own_origin &&
           !is_named_origin(settings.allow_origins, *origin);
}

// Dashboards on the web are strangers too until somebody lets them in.
http::Reply refuse_stranger(const ControllerSettings& settings,
                            std::optional<std::string_view> origin) {
    const std::string page = origin ? std::string(*origin) : "this page";
    const std::string why = fmt::format(
        "{} may not control the core: {}name it in external-controller-cors under "
        "allow-origins",
        page, settings.secret.empty() ? "set a secret, or " : "");
    static bool is_told = false;
    if (!std::exchange(is_told, true)) log_warning("external controller: {}", why);
    return error_reply(403, why);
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
        reply = refuse_stranger(*settings, origin);
    else
        reply = co_await next();
    reply.headers.add("vary", "Origin");
    if (origin && allowed && std::ranges::count(kMethods, request->head.method))
        reply.headers.add("access-control-allow-origin", *allowed);
    co_return reply;
}

}  // namespace torvale::controller
