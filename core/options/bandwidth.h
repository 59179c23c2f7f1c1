#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "options/section_reader.h"

namespace torvale {

// Bytes per second of a text such as "100", "100 Mbps" or "12 MBps"; without a unit it counts
// megabits. 0: it can't be read.
uint64_t parse_bandwidth(std::string_view text);

// The rates at which Brutal sends, whatever gets lost; 0: not given.
struct BrutalRates {
    uint64_t up = 0;  // bytes per second
    uint64_t down = 0;

    bool operator==(const BrutalRates&) const = default;
};

// The block `key` of a multiplexer's options. Absent: there is none, or it is off.
std::optional<BrutalRates> read_brutal(SectionReader& reader, std::string_view key);

}  // namespace torvale
