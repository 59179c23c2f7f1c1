#pragma once

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "http_head/headers.h"
#include "net/stream.h"

// What stands below ShadowsocksR's cipher and makes its streams look like something else.
namespace torvale::ssr {

enum class DisguiseKind : uint8_t { Plain, HttpGet, HttpPost, RandomHead, TlsTicket };

struct DisguiseSettings {
    DisguiseKind kind;
    std::string hosts;      // with commas between them
    http::Headers headers;  // in place of a browser's; empty: none are given
    uint16_t port;
    size_t nonce_size;  // of the cipher above
    std::vector<uint8_t> server_key;
    std::array<uint8_t, 32> client;  // stays the same for all of a node's streams
};

// Text of a node as it writes hosts and headers.
void read_disguise_text(std::string_view text, DisguiseSettings& settings);

// Some shake hands with the server first.
Task<Result<std::unique_ptr<Stream>>> disguise(std::unique_ptr<Stream> stream,
                                               std::shared_ptr<const DisguiseSettings> settings);

}  // namespace torvale::ssr
