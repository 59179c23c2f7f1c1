/*
 * Finds the area that an arrow key leads to. Areas are first turned so that the arrow points down,
 * which lets one rule serve all four ways. The lowest rank wins, and of equals the first.
 */
#include "toolkit/view/focus.h"

#include <algorithm>
#include <cmath>
#include <tuple>

namespace torvale {
namespace {

Rect turned(Rect r, std::string_view arrow) {  // so that each arrow points down
    if (arrow == "Up") return {r.x, -r.bottom(), r.width, r.height};
    if (arrow == "Left") return {r.y, -r.right(), r.height, r.width};
    if (arrow == "Right") return {r.y, r.x, r.height, r.width};
    return r;
}

}  // namespace

std::optional<size_t> next_that_way(std::string_view arrow, Rect from,
                                    const std::vector<Rect>& areas) {
    from = turned(from, arrow);
    std::optional<size_t> best;
    std::tuple<bool, double, double> least;
    for (size_t i = 0; i < areas.size(); ++i) {
        const Rect area = turned(areas[i], arrow);
        // The middle counts, not the upper edge, so areas may overlap a little. This also leaves
        // out `from` itself.
        if (area.center().y < from.bottom()) continue;
        const bool aside = area.right() <= from.x || area.x >= from.right();
        if (aside && (arrow == "Up" || arrow == "Down")) continue;
        const double way = std::max(area.y - from.bottom(), 0.0);
        const double shift = std::abs(area.center().x - from.center().x);
        // Whatever lies straight ahead beats what is aside. Ahead, the way counts first; aside,
        // the shift.
        const auto rank = std::tuple(aside, aside ? shift : way, aside ? way : shift);
        if (!best || rank < least) best = i, least = rank;
    }
    return best;
}

}  // namespace torvale
