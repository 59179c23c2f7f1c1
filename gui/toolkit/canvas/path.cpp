/*
 * Builds outlines from path data, corner lists, circles, arcs and boxes, and combines them as
 * areas. Each builder fills a QPainterPath and hands it to a Path, whose outline is only read from
 * then on: without() and united() return a new one. Callers give angles in radians that grow
 * clockwise on screen, while Qt counts degrees counterclockwise, so signs are turned on the way.
 */
#include "toolkit/canvas/path.h"

#include <QPainterPath>
#include <cmath>
#include <numbers>
#include <sstream>
#include <stdexcept>

namespace torvale {
namespace {

constexpr double kDegree = std::numbers::pi / 180;

QRectF around(Point center, double radius) {
    return {center.x - radius, center.y - radius, 2 * radius, 2 * radius};
}

// Reads path data with the few commands that icons use, all in absolute places: M, L, H, V, Q, C,
// Z, and A for parts of a circle.
class Reader {
  public:
    explicit Reader(std::string_view data) : in_(std::string(data)) {}

    QPainterPath read() {
        for (char command; in_ >> command;) {
            if (std::string_view("MLHVQCAZ").find(command) == std::string_view::npos)
                throw std::invalid_argument("path data can't say " + std::string(1, command));
            // One letter serves all the numbers that follow it: "L1,2 3,4" draws two lines. Z
            // takes none.
            if (command == 'Z')
                path_.closeSubpath();
            else
                do
                    step(command);
                while (more());
        }
        return std::move(path_);
    }

  private:
    bool more() {
        while (in_.peek() == ',' || std::isspace(in_.peek()))
            in_.get();
        // The end of the data is none of these, so reading stops there. A minus needs no space
        // before it: "1-2" is two numbers.
        return std::isdigit(in_.peek()) || in_.peek() == '-' || in_.peek() == '.';
    }
    double number() {
        double number = 0;
        if (!more() || !(in_ >> number)) throw std::invalid_argument("path data lacks a number");
        return number;
    }
    QPointF point() {
        const double x = number();
        return {x, number()};
    }

    void step(char command) {
        const QPointF from = path_.currentPosition();
        if (command == 'M') path_.moveTo(point());
        if (command == 'L') path_.lineTo(point());
        if (command == 'H') path_.lineTo(number(), from.y());
        if (command == 'V') path_.lineTo(from.x(), number());
        if (command == 'Q') {
            // Read before the call, since the order in which a call's arguments are worked out
            // isn't fixed.
            const QPointF bend = point();
            path_.quadTo(bend, point());
        }
        if (command == 'C') {
            const QPointF first = point(), second = point();
            path_.cubicTo(first, second, point());
        }
        if (command == 'A') {
            const double radius = number();
            number(), number();  // the other radius, and a turn that a circle doesn't show
            const bool is_long = number(), clockwise = number();
            arc(from, point(), radius, is_long, clockwise);
        }
    }

    void arc(QPointF from, QPointF to, double radius, bool is_long, bool clockwise) {
        const QPointF half = (to - from) / 2;
        const double reach = std::hypot(half.x(), half.y());
        // If the ends are too far apart for the radius, the smallest circle through both is taken;
        // the root below needs that too.
        radius = std::max(radius, reach);
        // From the chord's middle to the centre, as a share of half the chord. From (0, 0) to (6,
        // 8) with radius 13, half the chord is 5 and the centre 12 aside: 2.4, so across is (-9.6,
        // 7.2).
        const double aside = std::sqrt(radius * radius - reach * reach) / reach;
        const QPointF across(-half.y() * aside, half.x() * aside);
        // Two circles fit, one on either side of the chord. The long way clockwise and the short
        // way counterclockwise share a centre.
        const QPointF center = from + half + (is_long == clockwise ? -across : across);
        const auto angle = [&](QPointF at) {
            return std::atan2(center.y() - at.y(), at.x() - center.x()) / kDegree;
        };
        double sweep = std::remainder(angle(to) - angle(from), 360);
        // The shorter turn is made to go the wanted way: 20 becomes -340 if clockwise, which is
        // negative for Qt.
        if (clockwise ? sweep > 0 : sweep < 0) sweep += clockwise ? -360 : 360;
        path_.arcTo(around({center.x(), center.y()}, radius), angle(from), sweep);
    }

    std::istringstream in_;
    QPainterPath path_;
};

// A bend starts its radius away from the corner, but at most half way to the neighbour, so two
// never overlap: on a side of 10 a radius of 8 becomes 5. A closed path begins behind the bend of
// corner 0 and draws that bend last, when i is count; an open one keeps its ends sharp.
QPainterPath joined(const std::vector<Path::Corner>& corners, bool closed) {
    const size_t count = corners.size();
    const auto at = [&](size_t i) { return QPointF(corners[i % count].x, corners[i % count].y); };
    // Where the bend of a corner begins or ends, on the way to a neighbour.
    const auto towards = [&](size_t corner, size_t neighbour) {
        const QPointF way = at(neighbour) - at(corner);
        const double length = std::hypot(way.x(), way.y());
        return at(corner) + way / length * std::min(corners[corner % count].radius, length / 2);
    };
    QPainterPath path;
    path.moveTo(closed ? towards(0, 1) : at(0));
    for (size_t i = 1; i < count + (closed ? 1 : -1); ++i) {
        path.lineTo(towards(i, i - 1));
        if (corners[i % count].radius) path.quadTo(at(i), towards(i, i + 1));
    }
    if (closed)
        path.closeSubpath();
    else
        path.lineTo(at(count - 1));
    return path;
}

// From one side to the next, in two curves that meet in the corner's middle.
void bend(QPainterPath& path, QPointF corner, QPointF in, QPointF out, double radius, double room) {
    // How the curve leaves the side: at once, as a circle does, or over half as long again.
    const double soft = std::clamp((room / radius - 1) * 2, 0.0, 1.0);
    // Stays within the room as long as the radius does: 10 with a room of 12 gives soft 0.4 and
    // start 12.
    const double start = radius * std::lerp(1, 1.5, soft),
                 first = radius * std::lerp(0.7348, 0.95, soft);
    const double second = radius * std::lerp(0.4804, 0.5858, soft);
    const double rise = radius * std::lerp(0.1054, 0, soft), middle = radius * 0.2929;
    const auto at = [&](double before, double after) { return corner - in * before + out * after; };
    path.lineTo(at(start, 0));
    // The second curve swaps the distances along the two sides, so it mirrors the first.
    path.cubicTo(at(first, 0), at(second, rise), at(middle, middle));
    path.cubicTo(at(rise, second), at(0, first), at(0, start));
}

}  // namespace

Path::Path(QPainterPath outline) : outline_(std::make_shared<QPainterPath>(std::move(outline))) {}

Path Path::parse(std::string_view svg) {
    return Path(Reader(svg).read());
}

Path Path::line(const std::vector<Corner>& corners) {
    return Path(joined(corners, false));
}

Path Path::polygon(const std::vector<Corner>& corners) {
    return Path(joined(corners, true));
}

Path Path::circle(Point center, double radius) {
    QPainterPath path;
    path.addEllipse(around(center, radius));
    return Path(path);
}

Path Path::arc(Point center, double radius, double start, double sweep) {
    QPainterPath path;
    // Without this a line would join the origin to the arc.
    path.arcMoveTo(around(center, radius), -start / kDegree);
    path.arcTo(around(center, radius), -start / kDegree, -sweep / kDegree);
    return Path(path);
}

Path Path::box(Rect area, double upper, double lower) {
    // Bounds each corner, so that the bends of two neighbours meet in the middle of a side at
    // most.
    const double half = std::min(area.width, area.height) / 2;
    const auto corner = [&](QPainterPath& path, double x, double y, QPointF in, QPointF out,
                            double radius) {
        radius = std::min(radius, half);
        if (radius > 0)
            bend(path, {x, y}, in, out, radius, half);
        else
            path.lineTo(x, y);
    };
    QPainterPath path;
    // Clockwise from the middle of the upper side, which no bend reaches past; closing draws the
    // rest of that side.
    path.moveTo(area.center().x, area.y);
    corner(path, area.right(), area.y, {1, 0}, {0, 1}, upper);
    corner(path, area.right(), area.bottom(), {0, 1}, {-1, 0}, lower);
    corner(path, area.x, area.bottom(), {-1, 0}, {0, -1}, lower);
    corner(path, area.x, area.y, {0, -1}, {1, 0}, upper);
    path.closeSubpath();
    return Path(path);
}

Path Path::without(const Path& hole) const {
    return Path(outline_->subtracted(*hole.outline_));
}

Path Path::united(const Path& other) const {
    return Path(outline_->united(*other.outline_));
}

bool Path::holds(Point at) const {
    return outline_->contains({at.x, at.y});
}

bool Path::operator==(const Path& other) const {
    // A shared outline is equal at once, without comparing its points.
    return outline_ == other.outline_ || *outline_ == *other.outline_;
}

}  // namespace torvale
