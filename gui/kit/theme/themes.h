#pragma once

#include "kit/color/scheme.h"
#include "toolkit/boxes/theme.h"

namespace torvale {

// What has which colour when all of them come from a scheme.
Theme themed(const Scheme& scheme);

}  // namespace torvale
