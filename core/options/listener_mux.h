#pragma once

#include <optional>

#include "options/bandwidth.h"

namespace torvale {

// How a listener takes clients that carry many connections over one stream.
struct ListenerMux {
    bool padding = false;
    std::optional<BrutalRates> brutal;
};

inline ListenerMux read_listener_mux(SectionReader& reader) {
    auto block = reader.section("mux-option");
    if (!block) return {};
    return {block->flag("padding"), read_brutal(*block, "brutal")};
}

}  // namespace torvale
