#pragma once

#include <optional>
#include <string>

#include "options/section_reader.h"
#include "options/xhttp_listener.h"

namespace torvale {

// Where a listener takes its protocol over WebSocket or gRPC, too, and in ordinary requests. Empty
// or absent: it doesn't.
struct ListenerPaths {
    std::string web_socket;
    std::string grpc_service;
    std::optional<XhttpListener> xhttp;

    bool are_empty() const { return web_socket.empty() && grpc_service.empty() && !xhttp; }
};

inline ListenerPaths read_listener_paths(SectionReader& reader) {
    return {reader.text("ws-path"), reader.text("grpc-service-name"), {}};
}

}  // namespace torvale
