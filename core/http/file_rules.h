#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "http_head/headers.h"

// What a server of files has to know of HTTP, without the files.
namespace torvale::http {

using FileTime = std::optional<std::chrono::sys_seconds>;  // when it was last changed, if known

// Whether the client has the newest state already, as far as dates tell it.
bool is_unchanged(std::string_view method, const Headers& request, FileTime changed);

// What the client's conditions make of its request.
struct Verdict {
    uint16_t status = 200;  // or 304, or 412: the answer then has nothing else to say
    std::string range;      // that is wanted; empty: all of it
};
Verdict judge_conditions(std::string_view method, const Headers& request, FileTime changed);

struct WantedRange {
    enum class Kind : uint8_t {
        Whole,  // also for several ranges at once
        Part,
        Malformed,
        Outside,
    };

    Kind kind = Kind::Whole;
    uint64_t start = 0;
    uint64_t length = 0;

    bool operator==(const WantedRange&) const = default;
};
WantedRange read_range(std::string_view text, uint64_t size);

// What a file holds, by its first 512 bytes.
std::string_view media_type_of_content(Bytes start);

}  // namespace torvale::http
