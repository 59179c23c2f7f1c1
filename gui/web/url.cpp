/*
 * Takes URLs apart with libcurl's parser, the library that `fetch` connects with, so both read a
 * URL alike. `parse` and `follow` share `parse_after`, which feeds one or two texts to a handle,
 * and `read` copies the parts out of it.
 */
#include "web/url.h"

#include <curl/curl.h>

#include <memory>

#include "base/address.h"
#include "base/number.h"
#include "base/text.h"

namespace torvale {
namespace {

struct Cleanup {
    void operator()(CURLU* url) const { curl_url_cleanup(url); }
};

std::optional<Url> read(CURLU* from) {
    auto part = [&](CURLUPart what, unsigned flags = 0) {
        char* text = nullptr;
        // A missing part is reported as an error, too, and becomes empty.
        if (curl_url_get(from, what, &text, flags) != CURLUE_OK) return std::string();
        const std::unique_ptr<char, decltype(&curl_free)> freed(text, curl_free);
        return std::string(text);
    };
    Url url{.scheme = to_lower(part(CURLUPART_SCHEME)),
            .host = to_lower(part(CURLUPART_HOST)),
            .port = parse_number<uint16_t>(part(CURLUPART_PORT, CURLU_DEFAULT_PORT)).value_or(0),
            .path = part(CURLUPART_PATH),
            .query = part(CURLUPART_QUERY),
            .fragment = part(CURLUPART_FRAGMENT),
            .has_login = !part(CURLUPART_USER).empty() || !part(CURLUPART_PASSWORD).empty(),
            .text = part(CURLUPART_URL)};
    // "[::1]" has 5 characters; the 3 from position 1 are "::1".
    if (url.host.starts_with('[') && url.host.ends_with(']'))
        url.host = url.host.substr(1, url.host.size() - 2);
    if (url.scheme.empty() || url.host.empty()) return {};
    return url;
}

std::optional<Url> parse_after(std::string_view page, std::string_view text) {
    const std::unique_ptr<CURLU, Cleanup> url(curl_url());
    // A zero byte would cut the text short at `c_str` and hide the rest.
    if (!url || text.find('\0') != text.npos) return {};
    // A second URL is resolved against the first. Without a page, a relative text has nothing to
    // lean on and fails; an empty link leaves the page itself.
    for (const std::string_view next : {page, text})
        if (!next.empty() && curl_url_set(url.get(), CURLUPART_URL, std::string(next).c_str(), 0))
            return {};
    return read(url.get());
}

}  // namespace

std::optional<Url> Url::parse(std::string_view text) {
    return parse_after("", text);
}

std::optional<Url> Url::follow(std::string_view link) const {
    return parse_after(text, link);
}

bool Url::is_private() const {
    if (scheme == "https") return true;
    const auto ip = IpAddress::parse(host);
    return scheme == "http" && (host == "localhost" || (ip && ip->is_loopback()));
}

}  // namespace torvale
