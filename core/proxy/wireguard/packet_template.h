#pragma once

#include <chrono>
#include <cstdint>
#include <string_view>
#include <variant>
#include <vector>

#include "base/error.h"
#include "net/buffer.h"

namespace torvale::wireguard {

// How one datagram is made that means nothing, and looks as if it belonged to something else.
struct PacketTemplate {
    struct Counter {};  // how many datagrams the tunnel has sent around its handshakes
    struct Timestamp {
        size_t size;
    };
    struct RandomBytes {
        size_t size;
    };
    struct RandomCharacters {
        size_t size;
        std::string_view alphabet;
    };
    struct Wait {
        std::chrono::milliseconds time;
    };
    using Part =
        std::variant<std::vector<uint8_t>, Counter, Timestamp, RandomBytes, RandomCharacters, Wait>;

    std::vector<Part> parts;

    size_t size() const;
    std::chrono::milliseconds wait() const;  // what passes before it is ready
    Buffer render(uint64_t counter, std::chrono::system_clock::time_point time) const;
};

// Both read a text of tags such as "<b 0xc0ffee><r 16>". The errors don't say which one it was.
Result<PacketTemplate> parse_packet_template(std::string_view text);
Result<PacketTemplate> parse_packet_template_v3(std::string_view text);  // has other tags

// Decimal, with white space around it. The label leads the error.
Result<uint64_t> parse_size(std::string_view text, uint64_t most, std::string_view label);

}  // namespace torvale::wireguard
