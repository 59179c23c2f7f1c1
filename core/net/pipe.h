#pragma once

#include <memory>
#include <utility>

#include "net/stream.h"

namespace torvale {

// Two streams in memory, each the far end of the other, for two coroutines of one loop. A writer
// waits once its peer has a buffer full to read. An end that goes without `shutdown` is an error
// for its peer, so that nobody takes half a transfer for a whole one.
std::pair<std::unique_ptr<Stream>, std::unique_ptr<Stream>> make_pipe();

}  // namespace torvale
