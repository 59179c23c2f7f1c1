#pragma once

#include <span>
#include <string>
#include <string_view>

#include "base/error.h"
#include "mesh/node_abi.h"

namespace torvale::mesh {

// The functions of a loaded library. Any thread may call them.
struct NodeLibrary {
    decltype(&tts_start) start = nullptr;
    decltype(&tts_rx_ring_acquire) rx_ring_acquire = nullptr;
    decltype(&tts_rx_ring_release) rx_ring_release = nullptr;
    decltype(&tts_rx_space) rx_space = nullptr;
    decltype(&tts_send) send = nullptr;
    decltype(&tts_query_dns) query_dns = nullptr;
    decltype(&tts_control) control = nullptr;
    decltype(&tts_serve_peerapi) serve_peerapi = nullptr;
    decltype(&tts_link_changed) link_changed = nullptr;
    decltype(&tts_stop) stop = nullptr;
    decltype(&tts_conn_ready) conn_ready = nullptr;
    decltype(&tts_runtime_bytes) runtime_bytes = nullptr;  // stays null where the library lacks it
};

// Loads the first of the files that can be read, if it is the one of this digest, and never unloads
// it. Reads and hashes a large file, so it blocks.
Result<NodeLibrary> load_node_library(std::span<const std::string> candidates,
                                      std::string_view sha256);

// The library that this core was built for, from beside the program or where the environment says.
// The first call loads it and the others wait; what came of it holds for the rest of the process.
Result<const NodeLibrary*> node_library();

const NodeLibrary* loaded_node_library();  // null unless that has happened

}  // namespace torvale::mesh
