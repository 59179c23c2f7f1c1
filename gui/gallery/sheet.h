#pragma once

#include <functional>
#include <string>
#include <vector>

#include "gallery/gallery.h"
#include "kit/controls/switch.h"
#include "toolkit/view/stage.h"

namespace torvale {

using Act = std::function<void(Stage&)>;  // what someone does before the picture is taken

struct Specimen {
    std::string label;
    Size size;
    View view;
    Act act = {};
};

struct Section {
    std::string title;
    std::vector<Specimen> specimens;
};

// Each specimen is a window of its own, used as any other.
Picture draw_sheet(Look look, double width, const std::vector<std::vector<Section>>& columns);

// A switch without its row.
View alone(Switch it);

// On the upper left corner of a specimen.
void hover(Stage& stage);
void press(Stage& stage);
void focus(Stage& stage);

Act tap(std::string name, double seconds = 1);  // and see what it is like after them

// The same again and again, so many frames after what is done with it.
std::vector<Specimen> film(const std::function<Specimen()>& make, std::vector<int> frames);

}  // namespace torvale
