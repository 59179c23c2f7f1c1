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

}  // namespace torvale
