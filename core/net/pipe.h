#pragma once

#include <memory>
#include <utility>

#include "net/stream.h"

namespace torvale {

// Two streams in memory, each the far end of the other, for two coroutines of one loop. A writer
// waits once its peer has a buffer full to read. They end as sockets do: one that is dropped has
// ended for its peer, one that is broken off before has failed.
std::pair<std::unique_ptr<Stream>, std::unique_ptr<Stream>> make_pipe();

}  // namespace torvale
