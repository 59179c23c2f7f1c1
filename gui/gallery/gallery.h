#pragma once

#include <string>
#include <vector>

#include "toolkit/canvas/canvas.h"

namespace torvale {

struct Look {
    bool dark = false, chinese = false;
    double scale = 2;
};

// Every control of the kit in every state, as a picture.
struct Sheet {
    std::string name;
    Picture (*draw)(Look);
};
const std::vector<Sheet>& gallery();

}  // namespace torvale
