#include "gallery/gallery.h"

#include "kit/glyphs/glyphs.h"
#include "toolkit/boxes/arrange.h"
#include "toolkit/boxes/text.h"

namespace torvale {
namespace {

View glyph_sheet() {
    const struct {
        const char* name;
        Glyph glyph;
    } all[] = {{"dashboard", glyphs::dashboard},
               {"gear", glyphs::gear},
               {"power", glyphs::power},
               {"refresh", glyphs::refresh},
               {"check", glyphs::check},
               {"chevron", glyphs::chevron},
               {"up_down", glyphs::up_down},
               {"back", glyphs::back},
               {"cross", glyphs::cross},
               {"more", glyphs::more},
               {"more_upright", glyphs::more_upright},
               {"routing", glyphs::routing},
               {"language", glyphs::language},
               {"brush", glyphs::brush},
               {"info", glyphs::info},
               {"warning", glyphs::warning},
               {"pin", glyphs::pin},
               {"eye", glyphs::eye},
               {"crossed_eye", glyphs::crossed_eye},
               {"open_outside", glyphs::open_outside},
               {"no_connection", glyphs::no_connection},
               {"padlock", glyphs::padlock},
               {"left_right", glyphs::left_right},
               {"cut", glyphs::cut},
               {"copy", glyphs::copy},
               {"paste", glyphs::paste},
               {"select_all", glyphs::select_all}};
    std::vector<View> rows;
    for (const auto& [name, glyph] : all) {
        std::vector<View> fills{
            Frame{.width = 110, .align = {0, .5}, .child = Text{name, type::footnote}}};
        for (const double fill : {0., .25, .5, .75, 1.})
            fills.push_back(Icon{glyph, 36, theme().text, fill});
        rows.push_back(Row{.gap = 12, .children = fills});
    }
    std::vector<View> left(rows.begin(), rows.begin() + 14), right(rows.begin() + 14, rows.end());
    return Frame{.left = 16,
                 .top = 16,
                 .child = Row{.gap = 32,
                              .align = 0,
                              .children = {Column{.gap = 6, .children = left},
                                           Column{.gap = 6, .children = right}}}};
}

}  // namespace

std::vector<Sheet> gallery() {
    return {{"glyphs", {800, 620}, [] { return glyph_sheet(); }}};
}

}  // namespace torvale
