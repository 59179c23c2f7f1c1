#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "base/address.h"
#include "base/bytes.h"
#include "base/error.h"
#include "net/stream_reader.h"

// What Snell's ends say in their frames, beside the payload.
namespace torvale::snell {

enum class Command : uint8_t { Ping = 0, Connect = 1, ConnectAgain = 5, Datagrams = 6 };

struct Request {
    Command command;
    std::string user;     // may be empty
    Address destination;  // of connections

    Result<std::vector<uint8_t>> write() const;
};

// Absent: the client has nothing more to ask for.
Task<Result<std::optional<Request>>> read_request(StreamReader* reader);

inline constexpr uint8_t kReady = 0, kPong = 1, kRefused = 2;

// The destination has closed without a word. Those that take an upload do that too.
inline constexpr uint8_t kRemoteEof = 101;
std::vector<uint8_t> remote_eof();

// The server's answer that these bytes begin with; absent: it isn't whole. A refusal is an error,
// except for one with the code that is given.
Result<std::optional<size_t>> read_answer(Bytes bytes, std::optional<uint8_t> accepted = {});

}  // namespace torvale::snell
