#pragma once

#include <string>
#include <vector>

#include "toolkit/view/view.h"

namespace torvale {

struct Sheet {
    std::string name;
    Size size;
    View content;
};

// Every control of the kit in every state.
std::vector<Sheet> gallery();

}  // namespace torvale
