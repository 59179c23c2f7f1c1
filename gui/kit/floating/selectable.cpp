/*
 * Offers the editing commands of a text field in a floating menu, leaving out those that have no
 * function at the moment, and builds a fixed text that opens the same menu.
 */
#include "kit/floating/selectable.h"

#include <utility>
#include <vector>

#include "kit/floating/menu.h"
#include "kit/glyphs/glyphs.h"
#include "texts/texts.h"

namespace torvale {

namespace {

std::vector<MenuItem> items_of(const FieldCommands& can) {
    std::vector<MenuItem> possible;
    for (const MenuItem& item : {MenuItem{texts::cut(), can.cut, false, glyphs::cut},
                                 {texts::copy(), can.copy, false, glyphs::copy},
                                 {texts::paste(), can.paste, false, glyphs::paste},
                                 {texts::select_all(), can.select_all, false, glyphs::select_all}})
        if (item.on_tap) possible.push_back(item);
    return possible;
}

}  // namespace

void open_editing_menu(Rect place, std::function<FieldCommands()> commands) {
    // Without a possible command no menu opens. The lambda asks for the commands again, so the
    // list follows what can be done while it's open.
    if (items_of(commands()).empty()) return;
    open_menu_at(place, [commands = std::move(commands)] { return items_of(commands()); });
}

View SelectableText::build() const {
    return Field{.fixed = text,
                 .name = name,
                 .style = style,
                 .color = color,
                 .has_lines = true,
                 .on_menu = open_editing_menu};
}

}  // namespace torvale
