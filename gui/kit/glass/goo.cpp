/*
 * Describes a pane and a pill that flow together where they are close, both as a distance and as
 * an outline. `Goo::distance` blends the distances of the two shapes, and `outline` follows its
 * zero line by sending rays from the pill's middle. The plain union of both shapes is the base;
 * what the rays find near the pane is added to it as fans, which fill in the bridge between them.
 */
#include "kit/glass/goo.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <optional>
#include <vector>

namespace torvale {
namespace {

double roundest(Rect area) {
    return std::min(area.width, area.height) / 2;
}

// How far a point is outside of a rectangle with round corners; inside it's negative.
double distance(Rect area, double radius, Point at) {
    radius = std::min(radius, roundest(area));
    // Measured from the centers of the round corners. For a 100 by 40 area with radius 10, a point
    // 60 right of the middle gives x = 20 and y = -10, so 20 + 0 - 10 = 10 outside.
    const double x = std::abs(at.x - area.center().x) - area.width / 2 + radius;
    const double y = std::abs(at.y - area.center().y) - area.height / 2 + radius;
    return std::hypot(std::max(x, 0.0), std::max(y, 0.0)) + std::min(std::max(x, y), 0.0) - radius;
}

// How much deeper than `reach` the other rectangle lies in the pane, judged by its outermost
// corner. If that is 12 inside and the reach is 8, the result is 4; a negative one means that it
// still affects the edge or sticks out.
double depth_in(Rect pane, double radius, Rect other, double reach) {
    double farthest = -std::numeric_limits<double>::infinity();
    for (const double x : {other.x, other.right()})
        for (const double y : {other.y, other.bottom()})
            farthest = std::max(farthest, distance(pane, radius, {x, y}));
    return -farthest - reach;
}

// The shorter of two distances, but rounded off where both are about the same.
double smooth_least(double a, double b, double reach) {
    // Where the two differ by `reach` or more, this is exactly the shorter one. Where they are
    // equal, it's a quarter of the reach less: 4 and 4 with a reach of 8 give 2. The reach must be
    // above 0, as it divides.
    const double part = std::clamp(0.5 + 0.5 * (b - a) / reach, 0.0, 1.0);
    return std::lerp(b, a, part) - reach * part * (1 - part);
}

// The corners of a line that stay when it may be off by so much.
void simplify(const std::vector<Point>& line, size_t first, size_t last,
              std::vector<Path::Corner>& kept) {
    constexpr double kOff = 0.05;
    // Keeps the point farthest from the straight line and splits there, until all are within
    // `kOff`. Only the last point of each part is added, so a split point isn't there twice and
    // the caller has to add the very first one.
    const Point from = line[first], way = line[last] - from;
    const double length = std::hypot(way.x, way.y);
    size_t farthest = first;
    double most = kOff;
    for (size_t i = first + 1; i < last; ++i) {
        const Point to = line[i] - from;
        // If both ends coincide there is no line to measure from, so the distance to that point
        // counts.
        const double off =
            length ? std::abs(to.x * way.y - to.y * way.x) / length : std::hypot(to.x, to.y);
        if (off > most) most = off, farthest = i;
    }
    if (farthest != first) {
        simplify(line, first, farthest, kept);
        simplify(line, farthest, last, kept);
    } else {
        kept.push_back({line[last].x, line[last].y});
    }
}

struct Hit {  // where a ray from the pill's middle leaves both shapes
    Point at;
    double to_pane;
};

// `way` must have length 1, since the steps along it are compared with distances.
Hit cast(const Goo& goo, Point way) {
    const Point middle = goo.pill.center();
    const double end = std::max(goo.pill.width, goo.pill.height) / 2 +
                       std::max(goo.pane.width, goo.pane.height) + goo.reach;
    const auto outside = [&](double t) { return goo.distance(middle + way * t); };
    double inner = 0, outer = 0;
    while (outer < end) {
        const double to_pane = distance(goo.pane, goo.radius, middle + way * outer);
        if (to_pane < -goo.reach)
            return {middle + way * outer, to_pane};  // the pane covers the rest
        const double left = outside(outer);
        if (left >= 0) break;
        inner = outer;
        // Goes as far as the distance allows without leaving the shapes, and no further than to
        // where the pane may cover the rest. The least step of 0.5 keeps it from creeping near the
        // edge.
        outer += std::max(std::min(-left, to_pane + goo.reach), 0.5);
    }
    // Four halvings narrow the last step to a sixteenth, 0.5 to about 0.03. `inner` stays inside
    // throughout, so the hit does too.
    for (int round = 0; round < 4 && outer < end; ++round) {
        const double half = (inner + outer) / 2;
        (outside(half) < 0 ? inner : outer) = half;
    }
    const Point at = middle + way * inner;
    return {at, distance(goo.pane, goo.radius, at)};
}

}  // namespace

double Goo::distance(Point at) const {
    const double to_pane = torvale::distance(pane, radius, at);
    if (pill.empty()) return to_pane;
    const double to_pill = torvale::distance(pill, roundest(pill), at);
    // Without a reach there is nothing to round off, and `smooth_least` would divide by 0.
    return reach > 0 ? smooth_least(to_pane, to_pill, reach) : std::min(to_pane, to_pill);
}

double Goo::depth() const {
    return depth_in(pane, radius, pill, reach);
}

Path Goo::outline() const {
    const Path around_pane = Path::box(pane, radius), around_pill = Path::box(pill, roundest(pill));
    // A pill deeper in the pane than the reach no longer bends its edge, so one shape is enough;
    // the next case is the reverse.
    if (pill.empty() || depth() >= 0) return around_pane;
    if (depth_in(pill, roundest(pill), pane, reach) >= 0) return around_pill;
    Path both = around_pane.united(around_pill);
    if (reach <= 0) return both;

    constexpr size_t kRays = 128;
    std::array<Hit, kRays> hits;
    for (size_t i = 0; i < kRays; ++i) {
        const double angle = 2 * std::numbers::pi * double(i) / kRays;
        hits[i] = cast(*this, {std::cos(angle), std::sin(angle)});
    }
    // The bridge is a fan for all rays that end near the pane.
    const auto meets = [&](size_t i) { return hits[i % kRays].to_pane < reach; };
    const auto deep = [&](size_t i) { return hits[i % kRays].to_pane < -reach; };
    // Begins at a ray that doesn't meet the pane, so that a bridge across angle 0 isn't cut in
    // two: if rays 120 to 127 and 0 to 8 meet it, the start is 9 and they come as one run. If all
    // meet it, the start is 0, and going up to `start + kRays` takes the first ray again to close
    // the circle.
    size_t start = 0;
    while (start < kRays && meets(start))
        ++start;
    start %= kRays;
    for (size_t i = start; i <= start + kRays; ++i) {
        // Of hits deep in the pane only those at the ends of their run are kept, as the pane
        // covers what lies between.
        std::vector<Point> line;
        for (; i <= start + kRays && meets(i); ++i)
            if (line.empty() || !deep(i - 1) || !deep(i) || !deep(i + 1))
                line.push_back(hits[i % kRays].at);
        if (line.size() < 2) continue;
        const Point middle = pill.center();
        // The pill's middle, from which the rays came, and the first hit; `simplify` adds the
        // others up to the last.
        std::vector<Path::Corner> fan{{middle.x, middle.y}, {line[0].x, line[0].y}};
        simplify(line, 0, line.size() - 1, fan);
        both = both.united(Path::polygon(fan));
    }
    return both;
}

}  // namespace torvale
