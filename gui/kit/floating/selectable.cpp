#include "kit/floating/selectable.h"

#include <vector>

#include "kit/floating/menu.h"
#include "kit/glyphs/glyphs.h"
#include "texts/texts.h"

namespace torvale {

void open_editing_menu(const FieldCommands& can) {
    std::vector<MenuItem> possible;
    for (const MenuItem& item : {MenuItem{texts::cut(), can.cut, false, glyphs::cut},
                                 {texts::copy(), can.copy, false, glyphs::copy},
                                 {texts::paste(), can.paste, false, glyphs::paste},
                                 {texts::select_all(), can.select_all, false, glyphs::select_all}})
        if (item.on_tap) possible.push_back(item);
    if (!possible.empty()) open_menu_at(can.place, possible);
}

View SelectableText::build() const {
    return Field{.fixed = text,
                 .name = name,
                 .style = style,
                 .color = color,
                 .lines = any_lines,
                 .on_menu = open_editing_menu};
}

}  // namespace torvale
