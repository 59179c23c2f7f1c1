#pragma once

#include <chrono>
#include <cstdint>

#include "quic/congestion.h"

namespace torvale::quic {

// How one end of a connection behaves. Sizes are in bytes.
struct TransportOptions {
    uint64_t most_streams = 100;                     // that the peer may have open, of either kind
    std::chrono::milliseconds idle_timeout{30'000};  // 0: none
    std::chrono::milliseconds keep_alive{0};         // 0: lets the connection end when idle
    uint64_t stream_window = 8 * 1024 * 1024;        // that the peer may send ahead of the reader
    uint64_t connection_window = 20 * 1024 * 1024;
    bool trusts_peer = true;  // else only from `trust` on: until then, he may not say more ahead
    uint64_t send_window = 10'000'000;   // of all streams together, until it is acknowledged
    uint64_t largest_datagram = 16'383;  // with its frame, that the peer may send; 0: none
    bool probes_mtu = true;
    size_t id_size = 0;            // of the ids of a client, whose socket has just one connection
    ControllerFactory controller;  // null: Cubic

    // What the peer is told at first. Of a stranger's, each byte out of order may take up 8 KB.
    uint64_t first_window() const;  // of the connection
    uint64_t first_streams() const;
};

// What a node with these receive windows may have on its way.
uint64_t scaled_send_window(uint64_t stream_window, uint64_t connection_window);

}  // namespace torvale::quic
