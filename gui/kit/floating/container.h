#pragma once

#include "toolkit/view/view.h"

namespace torvale {

// Opens a page that grows out of the control that was tapped, and shrinks back into it. It closes
// as all that floats, or is pulled away to the right or downwards. To be called in an `on_tap`.
void open_container(View page, double radius = 12);  // of the control's corners

}  // namespace torvale
