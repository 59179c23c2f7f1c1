#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "async/fd.h"
#include "async/task.h"
#include "base/bytes.h"
#include "base/error.h"

namespace torvale {

// At least one byte; 0: the other side has ended.
Task<Result<size_t>> read_some(Fd* from, std::span<uint8_t> room);

// Fills the room, or fails with `UnexpectedEof`.
Task<Result<>> read_exactly(Fd* from, std::span<uint8_t> room);

Task<Result<>> send_all(Fd* socket, Bytes data);

// Waits for the next client of a listening socket. Fails when the system can't take one more.
Task<Result<std::unique_ptr<Fd>>> accept_client(Fd* listener);

}  // namespace torvale
