#pragma once

#include <functional>
#include <memory>

#include "async/task.h"
#include "net/stream.h"

namespace torvale {

// Serves one stream that a client has opened within its connection. `proven` is called once the
// client has shown who it is; it may be null.
using ServeStream =
    std::function<Task<>(std::unique_ptr<Stream> stream, std::function<void()> proven)>;

}  // namespace torvale
