#pragma once

#include <optional>

#include "async/task.h"
#include "base/address.h"
#include "base/credential.h"
#include "base/error.h"
#include "net/stream.h"
#include "net/stream_reader.h"
#include "proxy/socks5/protocol.h"

namespace torvale {

// What a client says to a SOCKS5 server before anything else. Gives the address that the server has
// bound; a refusal of the request itself is a `DialRefusal`. What follows stays in the reader,
// which reads from `stream`.
Task<Result<Address>> ask_socks5(Stream* stream, StreamReader* reader,
                                 std::optional<Credential> login, SocksCommand command,
                                 Address target);

}  // namespace torvale
