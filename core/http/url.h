#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/address.h"
#include "base/error.h"

namespace torvale::http {

// An http or https URL as a client needs it.
struct Url {
    bool tls = false;
    std::string host;  // IPv6 without brackets
    uint16_t port = 0;
    std::string path;  // with the query; never empty

    static Result<Url> parse(std::string_view text);

    // Where a reference leads that stands in an answer from here.
    Result<Url> follow(std::string_view reference) const;

    Address address() const { return Address::from_host_port(host, port); }
    std::string host_header() const;
};

// The first parameter of this name in the query of a request's target.
std::optional<std::string> query_param(std::string_view target, std::string_view name);

}  // namespace torvale::http
