#pragma once

#include <deque>

#include "net/buffer.h"

namespace torvale {

// Adds what isn't read yet. Little data in much memory are copied together, so that nobody can make
// this end keep far more than he sends.
void keep(std::deque<Buffer>& unread, Buffer data);

// The same with hardly any memory around the data, where that is counted.
void keep_copy(std::deque<Buffer>& unread, Bytes data);

}  // namespace torvale
