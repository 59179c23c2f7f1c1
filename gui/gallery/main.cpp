// Draws every control in every state as pictures into a folder: gallery FOLDER
#include <cstdio>

#include "gallery/gallery.h"
#include "toolkit/boxes/arrange.h"
#include "toolkit/boxes/roaming.h"
#include "toolkit/boxes/theme.h"
#include "toolkit/view/stage.h"

using namespace torvale;

int main(int count, char** arguments) {
    if (count != 2) return std::fputs("usage: gallery FOLDER\n", stderr), 2;
    for (const auto& [name, size, content] : gallery())
        for (const bool dark : {false, true}) {
            const Cell<bool> side = dark;
            Stage stage(Shade{.dark = &side,
                              .child =
                                  [content] {
                                      return Frame{.width = fill,
                                                   .height = fill,
                                                   .align = {},
                                                   .color = theme().page,
                                                   .child = content};
                                  }},
                        size, 2);
            stage.wait(1);
            const std::string file =
                std::string(arguments[1]) + "/" + name + (dark ? "-dark" : "") + ".png";
            if (!stage.shown.save(file)) return std::perror(file.c_str()), 1;
        }
}
