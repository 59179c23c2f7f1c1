#include "http/url.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "base/ascii_domain.h"
#include "base/number.h"
#include "base/percent.h"
#include "base/text.h"
#include "base/utf8.h"

namespace torvale::http {
namespace {

// Without the steps "." and "..", which never lead above the root.
std::string settle_path(std::string_view path) {
    std::vector<std::string_view> steps;
    bool ends_in_folder = false;
    for (const std::string_view step : Split(path.substr(1), '/')) {
        ends_in_folder = step == "." || step == "..";
        if (step == ".." && !steps.empty()) steps.pop_back();
        if (!ends_in_folder) steps.push_back(step);
    }
    if (ends_in_folder) steps.push_back("");
    std::string settled;
    for (const std::string_view step : steps)
        settled.append("/").append(step);
    return settled;
}

std::string decode_query(std::string_view text) {
    std::string plain(text);
    for (char& c : plain)
        if (c == '+') c = ' ';
    return repair_utf8(percent_decode(plain));
}

}  // namespace

Result<Url> Url::parse(std::string_view text) {
    const auto parts = split_once(trim(text), "://");
    if (!parts) return fail(ErrorKind::InvalidInput, "relative URL without a base");
    const std::string scheme = to_lower(parts->first);
    if (scheme != "http" && scheme != "https")
        return fail(ErrorKind::Unsupported, scheme + " scheme not Support");

    Url url{.tls = scheme == "https"};
    std::string_view rest = parts->second.substr(0, parts->second.find('#'));
    const size_t end = std::min(rest.find_first_of("/?"), rest.size());
    std::string_view authority = rest.substr(0, end);
    rest.remove_prefix(end);
    const size_t query = std::min(rest.find('?'), rest.size());
    url.path = query == 0 ? "/" : settle_path(rest.substr(0, query));
    url.path += rest.substr(query);
    constexpr std::string_view kKept = "!$%&'()*+,/:;=?@[]\\^`{|}";
    url.path = percent_encode(url.path, kKept);
    const auto is_unsafe = [](char c) { return uint8_t(c) <= ' ' || c == 0x7f; };
    if (std::ranges::any_of(authority, is_unsafe))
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
    if (!is_ascii(url.host)) {
        auto known = to_ascii_domain(url.host);
        if (!known) return fail(ErrorKind::InvalidInput, "invalid international domain name");
        url.host = *std::move(known);
    }
    return url;
}

Result<Url> Url::follow(std::string_view reference) const {
    reference = trim(reference);
    const size_t mark = reference.find_first_of(":/?#");
    if (mark != reference.npos && reference[mark] == ':') return parse(reference);
    const std::string scheme = tls ? "https:" : "http:";
    if (reference.starts_with("//")) return parse(scheme + std::string(reference));
    std::string_view kept = path;
    if (reference.starts_with('/'))
        kept = "";
    else if (reference.starts_with('?'))
        kept = kept.substr(0, kept.find('?'));
    else if (!reference.empty() && !reference.starts_with('#'))
        kept = kept.substr(0, kept.substr(0, kept.find('?')).rfind('/') + 1);
    return parse(scheme + "//" + host_header() + std::string(kept) + std::string(reference));
}

std::string Url::host_header() const {
    std::string text = host.find(':') == host.npos ? host : "[" + host + "]";
    if (port != (tls ? 443 : 80)) text += ":" + std::to_string(port);
    return text;
}

std::optional<std::string> query_param(std::string_view target, std::string_view name) {
    const auto query = split_once(target, "?");
    if (!query) return {};
    for (const std::string_view pair : Split(query->second, '&')) {
        const auto parts = split_once(pair, "=");
        if (decode_query(parts ? parts->first : pair) == name)
            return parts ? decode_query(parts->second) : std::string();
    }
    return {};
}

}  // namespace torvale::http
