#pragma once

#include <chrono>

namespace torvale {

struct ListenOptions {
    bool ipv4_too = false;     // for "::" alone: accept from both families
    bool any_address = false;  // what the system steers here, whomever it is meant for

    // How long a client may take nothing of what it is sent before its connection breaks; 0: for
    // ever. Clients that are only slow stay.
    std::chrono::seconds longest_stall{};
};

}  // namespace torvale
