#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace torvale {

// The parts of an absolute URL, as the connection will take them. Those that are missing are empty.
struct Url {
    std::string scheme;  // in lower case, as is the host
    std::string host;    // IPv6 without its brackets
    uint16_t port = 0;   // the scheme's own where none is named
    std::string path;    // at least "/"
    std::string query;
    std::string fragment;
    bool has_login = false;
    std::string text;  // the whole, in its normal form

    static std::optional<Url> parse(std::string_view text);

    // Where a link on that page leads; nothing: it is no link.
    std::optional<Url> follow(std::string_view link) const;

    bool has_origin_of(const Url& other) const {
        return scheme == other.scheme && host == other.host && port == other.port;
    }

    // Nobody on the way can read along: it's encrypted, or never leaves this computer.
    bool is_private() const;
};

}  // namespace torvale
