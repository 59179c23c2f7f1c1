#pragma once

#include <cstdint>

#include "options/section_reader.h"

namespace torvale {

// How many bytes may come in before they are taken. Neither is ever 0.
struct HysteriaWindows {
    uint64_t stream = 0;
    uint64_t connection = 0;
};

// A profile may give first and highest values, but windows don't grow here: the larger one counts.
HysteriaWindows read_hysteria_windows(SectionReader& reader);

}  // namespace torvale
