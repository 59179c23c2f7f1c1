#pragma once

#include <string>

#include "options/section_reader.h"

namespace torvale {

// Where a listener takes its protocol over WebSocket or gRPC, too. Empty: it doesn't.
struct ListenerPaths {
    std::string web_socket;
    std::string grpc_service;

    bool are_empty() const { return web_socket.empty() && grpc_service.empty(); }
};

inline ListenerPaths read_listener_paths(SectionReader& reader) {
    return {reader.text("ws-path"), reader.text("grpc-service-name")};
}

}  // namespace torvale
