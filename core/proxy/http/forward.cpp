/*
 * Rewrites the heads of requests and answers as text and reads the addresses in them.
 * forward_request() takes the server from the absolute URL, or from the Host line for an upgrade
 * without one, and returns either a complete head with its destination or the status to refuse
 * with. Requests and answers share pass_headers_on(), which drops the old framing before
 * write_framing() adds the new. The parsed parts are views into the request, which therefore has
 * to outlive them.
 */
#include "proxy/http/forward.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>
#include <set>
#include <utility>

#include "base/base64.h"
#include "base/character.h"
#include "base/number.h"
#include "base/percent.h"
#include "base/text.h"
#include "base/utf8.h"
#include "server/proxy_client.h"

namespace torvale {
namespace {

// In forward_request() 400 stands for a request that makes no sense, 502 for a scheme that isn't
// served.
constexpr uint16_t kBadRequest = 400, kBadGateway = 502;

std::string_view usual_reason(uint16_t status) {
    switch (status) {
        case 200:
            return "OK";
        case kBadRequest:
            return "Bad Request";
        case 403:
            return "Forbidden";
        case 407:
            return "Proxy Authentication Required";
        case kBadGateway:
            return "Bad Gateway";
        default:
            return "Status";
    }
}

// A missing reason is filled in, so that an answer "418" without one goes on as "418 Status".
std::string status_line(uint8_t minor_version, uint16_t status, std::string_view reason) {
    return fmt::format("HTTP/1.{} {} {}\r\n", minor_version, status,
                       reason.empty() ? usual_reason(status) : reason);
}

std::string_view persistence_lines(Persistence persistence) {
    switch (persistence) {
        case Persistence::Unsaid:
            return "";
        case Persistence::KeepAlive:
            // The timeout equals kIdleLimit in server.cpp, after which a silent client is dropped;
            // change both together.
            return "Proxy-Connection: keep-alive\r\nConnection: keep-alive\r\n"
                   "Keep-Alive: timeout=4\r\n";
        case Persistence::Close:
            return "Connection: close\r\n";
    }
    std::unreachable();
}

// The header lines without those that concern only the connection they came through, and without
// the framing, which is written anew.
void pass_headers_on(const http::Headers& headers, bool upgrade, std::string& head) {
    // Lower case, because names are looked up that way. "host" is here because forward_request()
    // writes its own Host line.
    std::set<std::string> dropped = {
        "content-length",      "host",    "proxy-authenticate", "proxy-connection",
        "proxy-authorization", "trailer", "transfer-encoding"};
    // For an upgrade the Connection and Upgrade lines have to arrive, since they are what asks for
    // the new protocol or agrees to it.
    if (!upgrade) {
        dropped.insert({"connection", "keep-alive", "te", "trailers", "upgrade"});
        // A Connection line also names other headers that end here: "Connection: x-Foo" drops
        // "X-Foo: x". It may stand after them, so all names are gathered before the first line is
        // copied.
        for (const auto [name, value] : headers)
            if (equal_ignoring_case(name, "Connection"))
                for (const std::string_view item : Split(value, ','))
                    dropped.insert(to_lower(trim(item)));
    }
    for (const auto [name, value] : headers)
        if (!dropped.contains(to_lower(name)))
            head.append(name).append(": ").append(value).append("\r\n");
}

// An absolute URL as a request line has it.
struct Target {
    std::string scheme;  // lower case
    std::string_view login;
    Authority authority;
    std::string path;
};

bool is_scheme(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, [](char c) {
        return is_letter_or_digit(c) || c == '+' || c == '-' || c == '.';
    });
}

std::optional<Target> parse_target(std::string_view text) {
    const auto parts = split_once(text, "://");
    if (!parts || !is_scheme(parts->first)) return {};
    // The fragment is cut off first, as it is never sent to a server.
    const std::string_view rest = parts->second.substr(0, parts->second.find('#'));
    // A query may follow the host directly: "a.org?x" ends at 5, and the rest "?x" becomes the
    // path "/?x".
    const size_t end = std::min(rest.find_first_of("/?"), rest.size());
    const std::string_view authority = rest.substr(0, end);
    const auto parsed = parse_authority(authority);
    if (!parsed) return {};
    // The last '@' counts, as in parse_authority(), so that both agree on where the login ends.
    const size_t at = authority.rfind('@');
    std::string path(rest.substr(end));
    if (!path.starts_with('/')) path.insert(0, 1, '/');
    return Target{to_lower(parts->first), authority.substr(0, at == authority.npos ? 0 : at),
                  *parsed, std::move(path)};
}

// Split before decoding, so that an encoded colon in the name doesn't divide it. "u:p%40:x"
// becomes "u:p@:x", and a login without a colon gets an empty password.
std::string basic_login(std::string_view login) {
    const auto parts = split_once(login, ":").value_or(std::pair(login, std::string_view()));
    return "Basic " +
           to_base64(as_bytes(percent_decode(parts.first) + ":" + percent_decode(parts.second)));
}

// The server that the Host line names, if any.
std::optional<Authority> named_host(const http::Headers& headers, bool& is_bad) {
    std::optional<std::string_view> host;
    for (const auto [name, value] : headers) {
        if (!equal_ignoring_case(name, "Host")) continue;
        // Two Host lines are bad even when they are equal. A missing or empty one isn't, as the
        // URL may name the server.
        is_bad |= host.has_value() || !is_utf8(value);
        host = trim(value);
    }
    if (!host || host->empty()) return {};
    const auto authority = parse_authority(*host);
    is_bad |= !authority;
    return authority;
}

}  // namespace

uint16_t Authority::port_or(uint16_t usual) const {
    // Dereferenced without a test: parse_authority() lets no port through that isn't empty or a
    // number that fits.
    return port.empty() ? usual : *parse_written_number<uint16_t>(port);
}

std::optional<Authority> parse_authority(std::string_view text) {
    text.remove_prefix(text.rfind('@') + 1);  // nothing when there is none
    const bool has_brackets = text.starts_with('[');
    // "[::1]:8080" ends at 4, the bracket, which gives "::1" and "8080". "a.org" has no colon, so
    // it ends at its size, 5, and the port is empty.
    const size_t end = has_brackets ? text.find(']') : std::min(text.rfind(':'), text.size());
    // Only an opening bracket that is never closed gets here, since the other case is bounded by
    // the size.
    if (end == text.npos) return {};
    const Authority found{text.substr(has_brackets, end - has_brackets),
                          text.substr(std::min(end + has_brackets + 1, text.size()))};
    // Only a colon or nothing may follow the host, which refuses "[::1]x". Without brackets a
    // colon in the host is refused too: "a:b:c" would give the host "a:b".
    const std::string_view colon = text.substr(end + has_brackets, 1);
    const bool is_good = !found.host.empty() && (has_brackets || !found.host.contains(':')) &&
                         (colon.empty() || colon == ":") &&
                         (found.port.empty() || parse_written_number<uint16_t>(found.port));
    if (!is_good) return {};
    return found;
}

std::expected<ForwardRequest, uint16_t> forward_request(const http::RequestHead& request,
                                                        const http::BodyFraming& framing,
                                                        bool upgrade) {
    const auto target = parse_target(request.target);
    // Only an upgrade may do without an absolute URL; its Host line then names the server.
    if (!target && !upgrade) return std::unexpected(kBadRequest);
    const bool is_secure = target && (target->scheme == "https" || target->scheme == "wss");
    if (target && target->scheme != "http" && target->scheme != "https" &&
        !(upgrade && (target->scheme == "ws" || target->scheme == "wss")))
        return std::unexpected(kBadGateway);

    bool is_bad = false;
    const auto named = named_host(request.headers, is_bad);
    // A URL says itself where to go, and the rules are to see the same name as the server.
    Authority server = target ? target->authority : named.value_or(Authority{});
    if (!is_secure && server.port == "80") server.port = {};
    // With neither URL nor Host line the host is empty here, which ends in a 400.
    const auto destination = parse_destination(server.host, server.port_or(is_secure ? 443 : 80));
    if (is_bad || !destination) return std::unexpected(kBadRequest);

    ForwardRequest forward{*destination};
    // This name is also what makes connect() in exchange.cpp use TLS.
    if (is_secure) forward.tls_name = server.host;
    // The version is 1.1 whatever the client speaks. An IPv6 host gets back the brackets that
    // parse_authority() took off.
    forward.head = fmt::format(
        "{} {} HTTP/1.1\r\nHost: {}{}{}\r\n", request.method,
        target ? target->path : request.target,
        server.host.contains(':') ? fmt::format("[{}]", server.host) : std::string(server.host),
        server.port.empty() ? "" : ":", server.port);
    pass_headers_on(request.headers, upgrade, forward.head);
    // A header that the client wrote itself takes precedence over the login in the URL.
    if (!upgrade && !target->login.empty() && !request.headers.has("Authorization"))
        forward.head += "Authorization: " + basic_login(target->login) + "\r\n";
    write_framing(framing, forward.head);
    forward.head += "\r\n";
    return forward;
}

std::string forward_response(const http::ResponseHead& response, const http::BodyFraming& framing,
                             bool upgrade, Persistence persistence) {
    // The server's own minor version is kept, unlike that of a request.
    std::string head = status_line(response.minor_version, response.status, response.reason);
    pass_headers_on(response.headers, upgrade, head);
    write_framing(framing, head);
    head.append(persistence_lines(persistence)).append("\r\n");
    return head;
}

std::string status_response(uint8_t minor_version, uint16_t status, Persistence persistence) {
    std::string head = status_line(minor_version, status, {});
    if (status == 407) head += "Proxy-Authenticate: Basic\r\n";
    // Gives the answer an end that the client can see, without which the connection couldn't be
    // kept.
    head += "Content-Length: 0\r\n";
    head.append(persistence_lines(persistence)).append("\r\n");
    return head;
}

}  // namespace torvale
