#pragma once

#include <cstdint>
#include <optional>
#include <variant>
#include <vector>

#include "base/bytes.h"

namespace torvale {

// How a site answers a hello: its own one, and the sizes of the encrypted records behind it, heads
// included. Ours has to look the same.
struct SiteAnswer {
    std::vector<uint8_t> hello;   // the message
    std::vector<size_t> records;  // at least one
    size_t after = 0;             // one more, behind the handshake
};
struct UnfinishedAnswer {
    bool may_end = false;  // here, if nothing more comes
};
struct UnsuitableAnswer {};  // that we can't imitate

// `is_all`: nothing more has come for a while.
std::variant<SiteAnswer, UnfinishedAnswer, UnsuitableAnswer> read_answer(Bytes bytes, bool is_all);

// Puts messages into records of the same sizes, each with at least one byte: what each record
// holds. Absent when there is no room.
std::optional<std::vector<Bytes>> pour(Bytes messages, const std::vector<size_t>& records);

}  // namespace torvale
