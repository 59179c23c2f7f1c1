#pragma once

namespace torvale {

struct ListenOptions {
    bool ipv4_too = false;     // for "::" alone: accept from both families
    bool any_address = false;  // what the system steers here, whomever it is meant for
};

}  // namespace torvale
