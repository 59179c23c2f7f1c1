#include "gallery/gallery.h"

namespace torvale {

const std::vector<Sheet>& gallery() {
    static const std::vector<Sheet> sheets{
        {"glyphs", draw_glyphs}, {"controls", draw_controls}, {"forms", draw_forms},
        {"floats", draw_floats}, {"places", draw_places},     {"page", draw_page},
    };
    return sheets;
}

}  // namespace torvale
