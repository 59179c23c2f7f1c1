#pragma once

#include <functional>
#include <string>
#include <utility>

#include "kit/glyphs/glyphs.h"
#include "kit/pages/page.h"
#include "texts/texts.h"

namespace torvale {

// Offered to what is in the window: which layout it has room for.
struct Room {
    bool is_wide = false;
    bool operator==(const Room&) const = default;
};

// Of a page that was opened over others.
inline PageBar back_bar(std::string title, std::function<void()> back, View action = {}) {
    const TextStyle style = above<Room>().is_wide ? type::page_title : type::headline;
    return {.lead = BarButton{texts::back(), glyphs::back, std::move(back)},
            .title = Heading{std::move(title), style},
            .action = std::move(action)};
}

}  // namespace torvale
