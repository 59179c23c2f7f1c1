#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "kit/controls/key_target.h"

namespace torvale {

// The main places of the program, on a bar that floats above the page. A lens lies over the
// selected one. It can be pressed, dragged along and thrown.
struct Dock {
    static constexpr std::string_view name = "Dock";
    static constexpr double above_edge = 21, cell = 86;
    static double height() { return 52 + 10 * above<TextSize>().factor; }
    static constexpr double slop = 8;
    struct Item {
        std::string name;
        Glyph glyph;
        bool operator==(const Item&) const = default;
    };
    std::vector<Item> items;
    size_t selected = 0;
    std::function<void(size_t)> on_select;

    std::vector<View> children = make_keys();

    double bleed() const { return 72; }
    Rect looks_at(Box& box) const;
    Size layout(Box& box, Size offered) const;
    void paint(Box& box, Canvas& canvas) const;
    Claim press(Box& box, const Input& input) const;
    void hover(Box& box, std::optional<Point> at) const;

  private:
    double place_at(double x) const;
    std::vector<View> make_keys() const;
    TextStyle name_style() const;
    void paint_items(Canvas& canvas, const std::vector<double>& shifts, Color color,
                     double zoom) const;
};

}  // namespace torvale
