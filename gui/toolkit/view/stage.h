#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "toolkit/canvas/canvas.h"
#include "toolkit/view/ui.h"

namespace torvale {

// A window without a display and in a time of its own: for tests, and for pictures of screens. Its
// picture is the same on every machine.
class Stage {
  public:
    explicit Stage(View root, Size size = {420, 720}, double scale = 2);

    Rect frame(double seconds = 0);  // gives what had to be painted
    void wait(double seconds);       // at 60 frames a second
    void drag(Point from, Point by, double seconds, bool release = true);

    // Whether all that was painted bit by bit is the same as everything painted at once. Ask it for
    // each new kind of box, in the midst of its motions: it finds forgotten repaints.
    bool is_painted_right();

    // What a screen reader tells by that name. A tap is that of a pointer: it fails where something
    // else is in the way.
    Box& find(Role role, std::string_view name) const;
    void tap(Role role, std::string_view name);

    Ui ui;
    Picture shown;

  private:
    void paint(Rect part);

    const Size size_;
};

// The texts that are cut, though no tooltip tells all of them.
std::vector<std::string> cut_texts(const Ui& ui);

}  // namespace torvale
