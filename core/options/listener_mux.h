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
    ListenerMux mux{block->flag("padding"), read_brutal(*block, "brutal")};
    if (mux.brutal)
        block->note(kNotApplied, "brutal",
                    "this system can't send at a fixed rate. Nodes that ask for one can't connect",
                    ProfileWarning::Level::Warning);
    return mux;
}

}  // namespace torvale
