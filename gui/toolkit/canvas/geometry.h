/*
 * Does the plane arithmetic for points, sizes and boxes, with y growing downwards. Operations
 * return a new value and change nothing in place. A box owns its left and top edges but not its
 * right and bottom ones, and one without positive width and height is empty, which joining and
 * cutting treat as nothing.
 */
#pragma once

#include <algorithm>
#include <cmath>

namespace torvale {

// Logical pixels. They are rounded to those of the screen only where a box asks for it.
struct Point {
    double x = 0, y = 0;

    Point operator+(Point by) const { return {x + by.x, y + by.y}; }
    Point operator-(Point by) const { return {x - by.x, y - by.y}; }
    Point operator*(double by) const { return {x * by, y * by}; }
    bool operator==(const Point&) const = default;
};

struct Size {
    double width = 0, height = 0;

    bool operator==(const Size&) const = default;
};

struct Rect {
    double x = 0, y = 0, width = 0, height = 0;

    double right() const { return x + width; }
    double bottom() const { return y + height; }
    Point center() const { return {x + width / 2, y + height / 2}; }
    bool empty() const { return width <= 0 || height <= 0; }
    bool holds(Point p) const { return p.x >= x && p.y >= y && p.x < right() && p.y < bottom(); }

    // With round corners.
    bool holds(Point p, double upper_radius, double lower_radius) const {
        const double wanted = p.y < center().y ? upper_radius : lower_radius;
        // No corner may reach past the middle of a side: in a box of 100 by 40 a radius of 30
        // becomes 20.
        const double radius = std::min({wanted, width / 2, height / 2});
        // How far the point lies beyond the centre of the nearest corner's circle, 0 along the
        // straight sides. In a box of 100 by 40 with radius 10, (2, 2) gives 8 and 8: 11.3 away,
        // so outside.
        const double across = std::max({x + radius - p.x, p.x - right() + radius, 0.0}),
                     down = std::max({y + radius - p.y, p.y - bottom() + radius, 0.0});
        return holds(p) && std::hypot(across, down) <= radius;
    }

    Rect moved(Point by) const { return {x + by.x, y + by.y, width, height}; }
    Rect grown(double by) const { return {x - by, y - by, width + 2 * by, height + 2 * by}; }

    // The smallest one around both. An empty one adds nothing.
    Rect joined(Rect other) const {
        if (empty()) return other;
        if (other.empty()) return *this;
        const double left = std::min(x, other.x), top = std::min(y, other.y);
        return {left, top, std::max(right(), other.right()) - left,
                std::max(bottom(), other.bottom()) - top};
    }

    // What both have in common, or an empty one.
    Rect cut(Rect other) const {
        const double left = std::max(x, other.x), top = std::max(y, other.y);
        const Rect common{left, top, std::min(right(), other.right()) - left,
                          std::min(bottom(), other.bottom()) - top};
        // Boxes that lie apart give a negative size, as 0 to 10 and 20 to 30 give -10; it becomes
        // the plain zero box.
        return common.empty() ? Rect() : common;
    }

    bool operator==(const Rect&) const = default;
};

inline Rect around(Point middle, double width, double height) {
    width = std::max(width, 0.0), height = std::max(height, 0.0);
    return {middle.x - width / 2, middle.y - height / 2, width, height};
}

}  // namespace torvale
