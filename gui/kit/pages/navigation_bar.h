#pragma once

#include <functional>
#include <vector>

#include "kit/pages/dock.h"

namespace torvale {

// The main places of the program on a bar that is fixed below the page. A pill grows behind the
// selected one.
struct NavigationBar {
    static constexpr double height = 80;
    std::vector<Dock::Item> items;
    size_t selected = 0;
    std::function<void(size_t)> on_select;

    View build() const;
};

}  // namespace torvale
