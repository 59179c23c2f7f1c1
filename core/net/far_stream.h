#pragma once

#include <memory>

#include "net/stream.h"

namespace torvale {

// A stream that another loop serves, for an owner who can't go there. It is read ahead and written
// behind, a little of both, and meanwhile the owner's loop has time for what nobody else can do.
// `stream` has left its loop, and has nothing left to say before the first payload.
std::unique_ptr<Stream> serve_on(Loop& loop, std::unique_ptr<Stream> stream);

}  // namespace torvale
