#pragma once

#include <functional>

#include "toolkit/view/view.h"

namespace torvale {

enum class SheetKind {
    side,    // as high as the window, at its end
    bottom,  // as high as the page in it
    form,    // likewise, in the middle
};

// Opens a panel over the window that has pages of its own. In a sheet, the page comes on top of the
// one that is there. To be called in an `on_tap`.
void open_sheet(SheetKind kind, View page);

// One step back: to the page before, or out of the sheet. Likewise.
void leave_sheet_page();

}  // namespace torvale
