#pragma once

#include <string>
#include <vector>

#include "toolkit/canvas/canvas.h"

namespace torvale {

struct Look {
    bool dark = false, chinese = false;
    double scale = 2;

    const char* say(const char* english, const char* chinese_text) const {
        return chinese ? chinese_text : english;
    }
};

// All controls of the kit in each of their states, as pictures.
struct Sheet {
    std::string name;
    Picture (*draw)(Look);
};
const std::vector<Sheet>& gallery();

// Those whose pictures are known: a line of `pictures.txt` for each.
struct Known {
    std::string name;
    Picture picture;
    std::string line() const;
};
std::vector<Known> draw_known();

Picture draw_glyphs(Look look);
Picture draw_controls(Look look);
Picture draw_forms(Look look);
Picture draw_floats(Look look);
Picture draw_places(Look look);
Picture draw_sheets(Look look);
Picture draw_glass(Look look);
Picture draw_page(Look look);

}  // namespace torvale
