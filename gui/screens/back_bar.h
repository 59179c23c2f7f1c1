#pragma once

#include <functional>
#include <string>
#include <utility>

#include "kit/glyphs/glyphs.h"
#include "kit/pages/page.h"
#include "texts/texts.h"

namespace torvale {

// Of a page that was opened over others.
inline PageBar back_bar(std::string title, std::function<void()> back, View action = {}) {
    return {.lead = BarButton{texts::back(), glyphs::back, std::move(back)},
            .title = Heading{std::move(title)},
            .action = std::move(action)};
}

}  // namespace torvale
