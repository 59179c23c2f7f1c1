#include "http/url.h"

#include <algorithm>
#include <utility>

#include "base/number.h"
#include "base/text.h"

namespace torvale::http {

Result<Url> Url::parse(std::string_view text) {
    const auto parts = split_once(trim(text), "://");
    if (!parts) return fail(ErrorKind::InvalidInput, "relative URL without a base");
    const std::string scheme = to_lower(parts->first);
    if (scheme != "http" && scheme != "https")
        return fail(ErrorKind::InvalidInput, scheme + " scheme not Support");

    Url url{.tls = scheme == "https"};
    std::string_view rest = parts->second.substr(0, parts->second.find('#'));
    const size_t end = std::min(rest.find_first_of("/?"), rest.size());
    std::string_view authority = rest.substr(0, end);
    url.path = rest.substr(end);
    if (!url.path.starts_with('/')) url.path.insert(0, "/");
    const auto is_unsafe = [](char c) { return uint8_t(c) <= ' ' || c == 0x7f; };
    if (std::ranges::any_of(rest, is_unsafe))
        return fail(ErrorKind::InvalidInput, "invalid character in URL");
    if (const size_t at = authority.rfind('@'); at != authority.npos)
        authority.remove_prefix(at + 1);

    url.port = url.tls ? 443 : 80;
    const size_t bracket = authority.rfind(']');
    const size_t colon = authority.find(':', bracket == authority.npos ? 0 : bracket);
    if (colon != authority.npos && colon + 1 < authority.size()) {
        const auto port = parse_number<uint16_t>(authority.substr(colon + 1));
        if (!port) return fail(ErrorKind::InvalidInput, "invalid port number");
        url.port = *port;
    }
    url.host = trim(authority.substr(0, colon), "[]");
    if (url.host.empty()) return fail(ErrorKind::InvalidInput, "URL has no host");
    return url;
}

std::string Url::host_header() const {
    std::string text = host.find(':') == host.npos ? host : "[" + host + "]";
    if (port != (tls ? 443 : 80)) text += ":" + std::to_string(port);
    return text;
}

}  // namespace torvale::http
