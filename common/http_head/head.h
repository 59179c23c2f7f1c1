#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/error.h"
#include "http_head/headers.h"

namespace torvale::http {

struct RequestHead {
    static constexpr std::string_view kName = "request head";

    std::string method;
    std::string target;         // as it was sent: a path, a URL or an authority
    uint8_t minor_version = 1;  // of HTTP/1
    Headers headers;
    size_t size = 0;  // as it was read, in bytes
    bool has_lone_line_feeds = false;
};

struct ResponseHead {
    static constexpr std::string_view kName = "response head";

    uint16_t status = 0;
    std::string reason;  // may be empty
    uint8_t minor_version = 1;
    Headers headers;
    size_t size = 0;
    bool has_lone_line_feeds = false;
};

std::string_view path_of(const RequestHead& head);  // the target without its query

// Both exist for the two kinds of heads alone.
template <class Head>
Result<Head> parse_head(std::string_view text);  // up to and with its blank line

// Whether this can be the front of a head, as far as it has arrived.
template <class Head>
bool can_begin_head(std::string_view text);

// The first lines of a request, up to its framing and the blank line. Fails where a text could end
// its own line, or make another request of it.
Result<std::string> write_request(std::string_view method, std::string_view target,
                                  std::string_view host, const Headers& headers);
Result<> check_request(std::string_view method, std::string_view target, std::string_view host);

// Where the blank line ends that ends a head, looking for it from `from` on; 0 when it isn't there
// yet. For those who want such a head in their own way.
size_t find_head_end(std::string_view text, size_t from);

}  // namespace torvale::http
