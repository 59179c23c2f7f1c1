#include "kit/glyphs/glyphs.h"

#include <numbers>

namespace torvale::glyphs {
namespace {

using Shapes = Glyph::Shapes;
using Corners = std::vector<Path::Corner>;
constexpr auto body = Glyph::body, line = Glyph::line, detail = Glyph::detail;
constexpr double pi = std::numbers::pi;

Path box(double left, double top, double right, double bottom, double radius) {
    return Path::box({left, top, right - left, bottom - top}, radius);
}

Path circle(double x, double y, double radius) {
    return Path::circle({x, y}, radius);
}

Path lines(const Corners& corners) {
    return Path::line(corners);
}

Path polygon(const Corners& corners) {
    return Path::polygon(corners);
}

Shapes dots(double x, double y, double x_step, double y_step) {
    Shapes dots;
    for (int i = -1; i <= 1; ++i)
        dots.push_back({line, circle(x + i * x_step, y + i * y_step, 1.7), true});
    return dots;
}

}  // namespace

constinit const Glyph dashboard([] -> Shapes {
    return {{body, box(3.5, 3.5, 10.5, 11.5, 2)},
            {body, box(13.5, 3.5, 20.5, 9.5, 2)},
            {body, box(3.5, 14.5, 10.5, 20.5, 2)},
            {body, box(13.5, 12.5, 20.5, 20.5, 2)}};
});

constinit const Glyph gear([] -> Shapes {
    return {{body, polygon({{9.87, 5.44, 0.6},   {10.09, 3, 0.9},     {13.91, 3, 0.9},
                            {14.13, 5.44, 0.6},  {16.62, 6.87, 0.6},  {18.84, 5.84, 0.9},
                            {20.75, 9.16, 0.9},  {18.75, 10.57, 0.6}, {18.75, 13.43, 0.6},
                            {20.75, 14.84, 0.9}, {18.84, 18.16, 0.9}, {16.62, 17.13, 0.6},
                            {14.13, 18.56, 0.6}, {13.91, 21, 0.9},    {10.09, 21, 0.9},
                            {9.87, 18.56, 0.6},  {7.38, 17.13, 0.6},  {5.16, 18.16, 0.9},
                            {3.25, 14.84, 0.9},  {5.25, 13.43, 0.6},  {5.25, 10.57, 0.6},
                            {3.25, 9.16, 0.9},   {5.16, 5.84, 0.9},   {7.38, 6.87, 0.6}})},
            {detail, circle(12, 12, 3)}};
});

constinit const Glyph power([] -> Shapes {
    return {{line, Path::arc({12, 12.8}, 7.7, -0.3 * pi, 1.6 * pi)},
            {line, lines({{12, 3.5}, {12, 11.5}})}};
});

constinit const Glyph refresh([] -> Shapes {
    return {{line, Path::arc({12, 12}, 7.78, 0.19 * pi, 1.666 * pi)},
            {line, lines({{19, 5}, {19, 8.6, 0.4}, {15.4, 8.6}})}};
});

constinit const Glyph check([] -> Shapes {
    return {{line, lines({{4.8, 12.5}, {9.6, 17.3}, {19.4, 6.7}})}};
});

constinit const Glyph chevron([] -> Shapes {
    return {{line, lines({{8.75, 5.5}, {15.25, 12, 0.4}, {8.75, 18.5}})}};
});

constinit const Glyph up_down([] -> Shapes {
    return {{line, lines({{8, 9.3}, {12, 5.3, 0.4}, {16, 9.3}})},
            {line, lines({{8, 14.7}, {12, 18.7, 0.4}, {16, 14.7}})}};
});

constinit const Glyph back([] -> Shapes {
    return {{line, lines({{10.5, 5.5}, {4, 12, 0.4}, {10.5, 18.5}})},
            {line, lines({{4.6, 12}, {20, 12}})}};
});

constinit const Glyph cross([] -> Shapes {
    return {{line, lines({{6, 6}, {18, 18}})}, {line, lines({{18, 6}, {6, 18}})}};
});

constinit const Glyph more([] -> Shapes { return dots(12, 12, 6.8, 0); });
constinit const Glyph more_upright([] -> Shapes { return dots(12, 12, 0, 6.8); });

constinit const Glyph routing([] -> Shapes {
    Shapes shapes{{body, box(3, 4, 21, 20, 3)}};
    for (const double y : {8, 12, 16}) {
        shapes.push_back({detail, circle(7, y, 1.1), true});
        shapes.push_back({detail, lines({{10.8, y}, {17.2, y}})});
    }
    return shapes;
});

constinit const Glyph language([] -> Shapes {
    return {{body, polygon({{3.2, 3.9, 3},
                            {20.8, 3.9, 3},
                            {20.8, 17.5, 3},
                            {10, 17.5, 0.8},
                            {6.2, 21, 0.6},
                            {6.2, 17.5, 0.6},
                            {3.2, 17.5, 3}})},
            {detail, lines({{8.6, 14.1}, {12, 7.3, 0.4}, {15.4, 14.1}})},
            {detail, lines({{9.85, 11.6}, {14.15, 11.6}})}};
});

constinit const Glyph brush([] -> Shapes {
    return {
        {body, polygon({{9.1, 10.51, 1.2},
                        {13.49, 14.9, 1.2},
                        {9.95, 18.43, 3.6},
                        {4.08, 20.2, 1},
                        {5.57, 14.05, 3.6}})},
        {body, polygon({{12.64, 8.96, 0.6}, {15.04, 11.36, 0.6}, {21.4, 5, 1.7}, {19, 2.6, 1.7}})}};
});

constinit const Glyph info([] -> Shapes {
    return {{body, circle(12, 12, 8.8)},
            {detail, circle(12, 7.5, 1.4), true},
            {detail, lines({{12, 11.8}, {12, 16.7}})}};
});

constinit const Glyph warning([] -> Shapes {
    return {{body, polygon({{12, 2.6, 2.6}, {22, 20, 2.6}, {2, 20, 2.6}})},
            {detail, lines({{12, 9.2}, {12, 13}})},
            {detail, circle(12, 16.4, 1.3), true}};
});

constinit const Glyph pin([] -> Shapes {
    return {{body, polygon({{15.42, 3.5, 1.5},
                            {20.5, 8.58, 1.5},
                            {15.73, 13.35, 1.4},
                            {14.94, 19.55, 1},
                            {4.45, 9.06, 1},
                            {10.65, 8.27, 1.4}})},
            {line, lines({{9.7, 14.3}, {3.5, 20.5}})}};
});

constinit const Glyph eye([] -> Shapes {
    return {
        {body, Path::parse("M3.01 11.32 A10.08 10.08 0 0 1 20.99 11.32 A1.5 1.5 0 0 1 20.99 12.68 "
                           "A10.08 10.08 0 0 1 3.01 12.68 A1.5 1.5 0 0 1 3.01 11.32 Z")},
        {detail, circle(12, 12, 2.8)}};
});

constinit const Glyph crossed_eye([] -> Shapes {
    return {{line, Path::parse("M10.95 5.86 A10.08 10.08 0 0 1 20.99 11.32 "
                               "A1.5 1.5 0 0 1 20.99 12.68 A10.08 10.08 0 0 1 19.71 14.62")},
            {line, Path::parse("M16.92 16.92 A10.08 10.08 0 0 1 3.01 12.68 "
                               "A1.5 1.5 0 0 1 3.01 11.32 A10.08 10.08 0 0 1 7.08 7.08")},
            {line, Path::arc({12, 12}, 2.8, pi / 4, pi)},
            {line, lines({{4, 4}, {20, 20}})}};
});

constinit const Glyph open_outside([] -> Shapes {
    return {{line,
             lines({{11, 4.4}, {4.4, 4.4, 2.6}, {4.4, 19.6, 2.6}, {19.6, 19.6, 2.6}, {19.6, 13}})},
            {line, lines({{14.6, 3.6}, {20.4, 3.6, 0.4}, {20.4, 9.4}})},
            {line, lines({{20, 4}, {11.6, 12.4}})}};
});

constinit const Glyph no_connection([] -> Shapes {
    const auto wave = [](double radius, double start, double sweep) {
        return Path::arc({12, 19.2}, radius, start, sweep);
    };
    return {{line, wave(13.4, -2.356, 0.17)},    {line, wave(13.4, -1.7, 0.915)},
            {line, wave(8.6, -2.356, 0.25)},     {line, wave(8.6, -1.2, 0.415)},
            {line, circle(12, 19.2, 1.5), true}, {line, lines({{4, 4}, {20, 20}})}};
});

constinit const Glyph padlock([] -> Shapes {
    return {{body, box(5, 10.5, 19, 20.8, 2.5)},
            {line, Path::parse("M8.5 10.5 V7 A3.5 3.5 0 0 1 15.5 7 V10.5")},
            {detail, lines({{12, 14.4}, {12, 17}})}};
});

constinit const Glyph left_right([] -> Shapes {
    return {{line, lines({{7.3, 7.5}, {2.8, 12, 0.4}, {7.3, 16.5}})},
            {line, lines({{16.7, 7.5}, {21.2, 12, 0.4}, {16.7, 16.5}})},
            {line, lines({{3.4, 12}, {20.6, 12}})}};
});

constinit const Glyph cut([] -> Shapes {
    return {{body, circle(7, 17.5, 3)},
            {body, circle(17, 17.5, 3)},
            {line, lines({{9.64, 13.73}, {16.8, 3.5}})},
            {line, lines({{14.36, 13.73}, {7.2, 3.5}})}};
});

constinit const Glyph copy([] -> Shapes {
    return {{body, box(8.5, 7.5, 20.5, 21, 2.5)}, {line, lines({{4, 16.5}, {4, 3, 2.5}, {16, 3}})}};
});

constinit const Glyph paste([] -> Shapes {
    return {{body, polygon({{4.5, 5.2, 2.5},
                            {8.5, 5.2},
                            {8.5, 2.9, 1},
                            {15.5, 2.9, 1},
                            {15.5, 5.2},
                            {19.5, 5.2, 2.5},
                            {19.5, 21, 2.5},
                            {4.5, 21, 2.5}})},
            {detail, lines({{8.5, 5.2}, {8.5, 7.3, 1}, {15.5, 7.3, 1}, {15.5, 5.2}})}};
});

constinit const Glyph select_all([] -> Shapes {
    return {{line, lines({{3.5, 7}, {3.5, 3.5, 2.5}, {7, 3.5}})},
            {line, lines({{20.5, 7}, {20.5, 3.5, 2.5}, {17, 3.5}})},
            {line, lines({{20.5, 17}, {20.5, 20.5, 2.5}, {17, 20.5}})},
            {line, lines({{3.5, 17}, {3.5, 20.5, 2.5}, {7, 20.5}})},
            {line, lines({{10.6, 3.5}, {13.4, 3.5}})},
            {line, lines({{20.5, 10.6}, {20.5, 13.4}})},
            {line, lines({{13.4, 20.5}, {10.6, 20.5}})},
            {line, lines({{3.5, 13.4}, {3.5, 10.6}})},
            {line, lines({{8, 12.3}, {10.8, 15.1, 0.4}, {16, 9.2}})}};
});

}  // namespace torvale::glyphs
