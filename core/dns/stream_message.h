#pragma once

#include <cstdint>
#include <vector>

#include "async/task.h"
#include "base/error.h"
#include "net/stream.h"
#include "net/stream_reader.h"

// DNS messages as streams carry them: each behind its length.
namespace torvale::dns {

Task<Result<std::vector<uint8_t>>> read_message(StreamReader* reader);

// Fails for one that is longer than 64 KiB.
Task<Result<>> write_message(Stream* stream, std::vector<uint8_t> message);

}  // namespace torvale::dns
