#pragma once

#include "desktop/appearance.h"
#include "kit/controls/list.h"
#include "kit/glass/style.h"
#include "settings/app_settings.h"
#include "toolkit/boxes/theme.h"

namespace torvale {

// How the program looks, as the user has set it for it or for all of his desktop.
struct Looks {
    Theme theme;
    TextSize text;
    TextFont font;
    GlassRoom glass;
    RowIcons icons;

    bool operator==(const Looks&) const = default;
};

Looks looks_of(const ThemeSettings& settings, const Appearance& desktop);

// For a window that lets through what lies behind it: there, too, all can be read.
Theme see_through(Theme theme);

}  // namespace torvale
