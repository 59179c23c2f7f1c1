#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

#include "async/task.h"
#include "desktop/bus.h"

namespace torvale {

// How the user wants all programs to look.
struct Appearance {
    bool dark = false;
    bool still = false;  // no motions
    double text_scale = 1;
    std::optional<uint32_t> accent = {};  // red, green and blue

    bool operator==(const Appearance&) const = default;
};

// Tells it, and again whenever it changes. A desktop that doesn't say is light and moves.
Task<> follow_appearance(std::shared_ptr<Bus> bus, std::function<void(Appearance)> tell);

}  // namespace torvale
