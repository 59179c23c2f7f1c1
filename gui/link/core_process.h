#pragma once

#include <sys/types.h>

#include <cstdint>
#include <memory>
#include <string>

#include "async/task.h"
#include "base/error.h"

namespace torvale {

enum class CoreOwner : uint8_t { Gui, Helper };  // who started the core, with his rights

// A core's process, from its start until it is known to have ended.
class CoreProcess {
  public:
    virtual ~CoreProcess() = default;

    virtual CoreOwner owner() const = 0;
    virtual pid_t pid() const = 0;

    // Waits for its end and tells how it came, in words for people: "exit code: 3". One may wait at
    // a time.
    virtual Task<std::string> ended() = 0;

    // Ends it, in order or at once, and returns when it is gone. The caller drops what takes too
    // long, and may try again.
    virtual Task<Result<>> stop() = 0;
    virtual Task<Result<>> kill() = 0;
};

// How a core is started: by the GUI itself, or through the helper service.
class CoreLauncher {
  public:
    struct Request {
        std::string address;        // where the core connects to: see ipc/endpoint.h
        std::string token;          // that it proves to know: see ipc/handshake.h
        bool needs_helper = false;  // for the rights that the network device needs
    };

    virtual ~CoreLauncher() = default;

    // Dropped when the program ends. A core that it has started by then finds nobody to connect to,
    // and ends by itself.
    virtual Task<Result<std::unique_ptr<CoreProcess>>> start(Request request) = 0;
};

}  // namespace torvale
