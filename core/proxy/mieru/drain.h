#pragma once

#include "net/stream.h"

namespace torvale::mieru {

// Hears a stranger out for some time, or up to some number of bytes, before the connection may be
// closed: the moment would tell him where his first wrong byte was. `unread` ones were read
// already.
Task<> drain(Stream* connection, size_t unread);

}  // namespace torvale::mieru
