// Draws every control in every state as pictures into a folder: gallery FOLDER
#include <fmt/format.h>

#include <cstdio>

#include "gallery/gallery.h"

using namespace torvale;

int main(int count, char** arguments) {
    if (count != 2) return std::fputs("usage: gallery FOLDER\n", stderr), 2;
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
            const std::string file = fmt::format("{}/{}-{}.png", arguments[1], sheet, name);
            if (!draw(look).save(file)) return std::perror(file.c_str()), 1;
        }
}
