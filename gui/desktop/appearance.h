#pragma once

#include <functional>
#include <memory>

#include "async/task.h"
#include "desktop/bus.h"

namespace torvale {

// How the user wants all programs to look.
struct Appearance {
    bool dark = false;
    bool still = false;  // no motions

    bool operator==(const Appearance&) const = default;
};

// Tells it, and again whenever it changes. A desktop that doesn't say is light and moves.
Task<> follow_appearance(std::shared_ptr<Bus> bus, std::function<void(Appearance)> tell);

}  // namespace torvale
