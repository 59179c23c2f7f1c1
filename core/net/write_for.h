#pragma once

#include "async/task.h"
#include "base/error.h"
#include "net/stream.h"

namespace torvale {

// A write of what a client has said. While it waits, nobody reads from him, and so nobody would
// hear that he has left, for whom the upload would stay stuck for ever: it fails then. What he said
// before still arrives, as long as the destination takes some of it now and again.
Task<Result<>> write_for(Stream& client, Task<Result<>> write);

}  // namespace torvale
