#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <vector>

#include "http/server.h"
#include "options/xhttp_listener.h"
#include "transport/xhttp_layout.h"

namespace torvale {

// How a listener takes requests of the xhttp transport.
struct XhttpRules {
    XhttpListener options;
    XhttpLayout layout;
    std::string path;  // where they begin
};

// What such a request wants.
struct XhttpAsked {
    enum class Kind : uint8_t { Packet, Upload, Answers, Both };

    Kind kind;
    std::string session;         // empty for `Both`
    uint64_t number = 0;         // of a packet
    std::vector<uint8_t> data;   // of a packet, as far as it came in the head
    uint64_t most_in_body = 0;   // that the packet may have beside that
    bool wants_padding = false;  // now and then, while it uploads
    http::Headers headers;       // of the answer
};

// Decides by the head alone. Others get an answer that no web site would be ashamed of.
// `body_length` is absent when the head doesn't tell it.
std::expected<XhttpAsked, http::Reply> check_xhttp_request(const XhttpRules& rules,
                                                           const http::RequestHead& head,
                                                           std::optional<uint64_t> body_length);

}  // namespace torvale
