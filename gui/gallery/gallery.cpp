/*
 * Lists the sheets by name and draws those whose digests are compared with the known ones. The
 * sheets are drawn in the default look, and two of them once more in dark and Chinese.
 */
#include "gallery/gallery.h"

#include <fmt/format.h>

namespace torvale {

const std::vector<Sheet>& gallery() {
    static const std::vector<Sheet> sheets{
        {"glyphs", draw_glyphs}, {"controls", draw_controls}, {"forms", draw_forms},
        {"floats", draw_floats}, {"places", draw_places},     {"sheets", draw_sheets},
        {"page", draw_page},     {"glass", draw_glass},
    };
    return sheets;
}

std::vector<Known> draw_known() {
    std::vector<Known> known;
    for (const auto& [name, draw] : gallery())
        known.push_back({name, draw({.scale = 1})});  // which takes a third of the time
    known.push_back({"controls-dark-chinese", draw_controls({true, true, 1.5})});
    known.push_back({"page-dark-chinese", draw_page({true, true, 1})});
    return known;
}

std::string Known::line() const {
    // Padded to 16 hexadecimal digits, so 0x1f becomes 000000000000001f.
    return fmt::format("{} {:016x}", name, picture.digest());
}

}  // namespace torvale
