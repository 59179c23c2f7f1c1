#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "base/address.h"
#include "http/body.h"
#include "http/head.h"

// How the heads of requests and answers change on their way through the proxy.
namespace torvale {

// Of requests and answers. A longer one would hold the main loop for too long.
inline constexpr size_t kLongestHead = 1024 * 1024;

// The host and port of a URL, a Host line or a CONNECT request, without the login before them.
struct Authority {
    std::string_view host;  // IPv6 without its brackets
    std::string_view port;  // may be missing; else a number that fits

    uint16_t port_or(uint16_t usual) const;
};
std::optional<Authority> parse_authority(std::string_view text);

struct ForwardRequest {
    Address destination;
    std::string tls_name;  // empty: the server is spoken to in the clear
    std::string head;
};

// What the server gets to read, or the status that the client gets. With `upgrade` the client asks
// to go on with another protocol.
std::expected<ForwardRequest, uint16_t> forward_request(const http::RequestHead& request,
                                                        const http::BodyFraming& framing,
                                                        bool upgrade);

// What a head tells the client about the connection to the proxy.
enum class Persistence : uint8_t { Unsaid, KeepAlive, Close };

std::string forward_response(const http::ResponseHead& response, const http::BodyFraming& framing,
                             bool upgrade, Persistence persistence);

// The proxy's own answer, without a body.
std::string status_response(uint8_t minor_version, uint16_t status, Persistence persistence);

}  // namespace torvale
