#pragma once

#include "kit/color/scheme.h"
#include "toolkit/boxes/theme.h"

namespace torvale {

// What has which colour when all of them come from a scheme.
Theme themed(const Scheme& scheme);

// For a panel above the pages: there the dark side is a step lighter.
Theme raised(Theme theme);

}  // namespace torvale
