// Draws every control in every state as pictures into a folder: gallery FOLDER
// Writes gallery/pictures.txt anew, when all of them look right: gallery --known
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string_view>

#include "gallery/gallery.h"

using namespace torvale;

namespace {

// Writes a new file beside the old one and renames it at the end, so a run that fails half way
// leaves the known pictures as they were.
bool save_known() {
    constexpr const char* kNew = PICTURES ".new";
    std::ofstream file(kNew);
    for (const Known& known : draw_known())
        file << known.line() << "\n";
    // Closing writes out what is still buffered. Only after that does `file` tell whether
    // everything was written.
    file.close();
    return file && std::rename(kNew, PICTURES) == 0;
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 2) return std::fputs("usage: gallery FOLDER | --known\n", stderr), 2;
    if (std::string_view(arguments[1]) == "--known") {
        if (!save_known()) return std::perror(PICTURES), 1;
        return 0;
    }
    std::filesystem::create_directories(arguments[1]);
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
            // For example, "glyphs-scale-1.5.png" in the given folder.
            const std::string file = std::string(arguments[1]) + "/" + sheet + "-" + name + ".png";
            // The first picture that can't be saved ends the run. Those before it stay in the
            // folder.
            if (!draw(look).save(file)) return std::perror(file.c_str()), 1;
        }
}
