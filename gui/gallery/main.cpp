// Draws every control in every state as pictures into a folder: gallery FOLDER
// Prints what gallery/pictures.txt has to say when all of them look right: gallery --known
#include <cstdio>
#include <string_view>

#include "gallery/gallery.h"

using namespace torvale;

int main(int count, char** arguments) {
    if (count != 2) return std::fputs("usage: gallery FOLDER | --known\n", stderr), 2;
    if (std::string_view(arguments[1]) == "--known") {
        for (const Known& known : draw_known())
            std::puts(known.line().c_str());
        return 0;
    }
    const struct {
        const char* name;
        Look look;
    } looks[] = {{"light", {}},
                 {"dark", {.dark = true}},
                 {"chinese", {.chinese = true}},
                 {"scale-1", {.scale = 1}},
                 {"scale-1.5", {.scale = 1.5}}};
    for (const auto& [sheet, draw] : gallery())
        for (const auto& [name, look] : looks) {
            const std::string file = std::string(arguments[1]) + "/" + sheet + "-" + name + ".png";
            if (!draw(look).save(file)) return std::perror(file.c_str()), 1;
        }
}
