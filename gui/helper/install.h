#pragma once

#include <cstdint>
#include <string>

#include "async/task.h"
#include "base/clock.h"
#include "helper/client.h"

namespace torvale {

// Whether the core can be started with the rights for the network device.
enum class HelperState : uint8_t {
    Ready,           // as it was before
    Installed,       // just now
    Refused,         // by the user
    Failed,          // it didn't work
    NobodyAsks,      // pkexec is missing, or the part of the desktop that shows its question
    InsecureFolder,  // others could replace what is installed, so it wasn't
    NeedsReinstall,  // this program is incomplete; the user should be told to install it again
};

struct HelperOutcome {
    HelperState state = HelperState::Ready;
    std::string reason = {};  // of a failure, in the installer's words
};

// Installs the service that came with this program, unless a good one runs. The system asks for an
// administrator's password meanwhile, for as long as the user likes. `pkexec` is its program for
// that.
Task<HelperOutcome> install_helper(HelperClient* client, std::string pkexec = "/usr/bin/pkexec");

// Asks about once a second; false: it wasn't ready in time.
Task<bool> wait_for_helper(HelperClient* client, Clock::duration limit = std::chrono::seconds(6));

}  // namespace torvale
