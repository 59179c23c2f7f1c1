#pragma once

#include <cstdint>
#include <string>

#include "options/section_reader.h"

namespace torvale {

// A node's server.
struct Endpoint {
    std::string server;
    uint16_t port = 0;
};

inline Endpoint read_endpoint(SectionReader& reader) {
    reader.require("server");
    std::string server = reader.text("server");
    reader.require("port");
    return {std::move(server), reader.number<uint16_t>("port")};
}

// The same for types of nodes that can do without `port` because they have other keys for ports.
inline Endpoint read_server(SectionReader& reader) {
    std::string server = reader.required_text("server");
    return {std::move(server), reader.number<uint16_t>("port")};
}

// The text of such a key. It or the port of `server` must be there.
std::string read_ports(SectionReader& reader, const Endpoint& server, std::string_view key,
                       std::string_view type);

}  // namespace torvale
