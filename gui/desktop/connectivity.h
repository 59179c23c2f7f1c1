#pragma once

namespace torvale {

// How the machine is connected. Read it anew whenever platform/network_notices.h tells of a change.
struct Connectivity {
    bool wifi = false;
    bool vpn = false;  // this program's own device counts too

    bool operator==(const Connectivity&) const = default;

    static Connectivity now();
};

}  // namespace torvale
