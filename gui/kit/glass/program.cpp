#include "kit/glass/program.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

namespace torvale {
namespace {

struct Light {
    float red = 0, green = 0, blue = 0;

    Light operator+(Light other) const {
        return {red + other.red, green + other.green, blue + other.blue};
    }
    Light operator*(float by) const { return {red * by, green * by, blue * by}; }
    Light towards(Light other, float part) const { return *this * (1 - part) + other * part; }
    float luma() const { return 0.2126F * red + 0.7152F * green + 0.0722F * blue; }
};

constexpr Light kWhite{255, 255, 255}, kBlack;

Light light_of(uint32_t rgb) {
    return {float(rgb >> 16 & 255), float(rgb >> 8 & 255), float(rgb & 255)};
}

Light inside_range(Light light) {
    const auto inside = [](float value) { return std::clamp(value, 0.0F, 255.0F); };
    return {inside(light.red), inside(light.green), inside(light.blue)};
}

class Sampler {
  public:
    explicit Sampler(const Behind& behind)
        : pixels_(behind.pixels),
          x_(float(behind.place.x)),
          y_(float(behind.place.y)),
          across_(float(behind.pixels.width / behind.place.width)),
          down_(float(behind.pixels.height / behind.place.height)) {}

    Light at(float x, float y) const {  // beyond its edges, what is there
        x = std::clamp((x - x_) * across_ - 0.5F, 0.0F, float(pixels_.width - 1));
        y = std::clamp((y - y_) * down_ - 0.5F, 0.0F, float(pixels_.height - 1));
        const int left = int(x), top = int(y);
        const int right = std::min(left + 1, pixels_.width - 1),
                  bottom = std::min(top + 1, pixels_.height - 1);
        const float part = x - float(left);
        const auto line = [&](int y) {
            return light_of(pixels_.at(left, y)).towards(light_of(pixels_.at(right, y)), part);
        };
        return line(top).towards(line(bottom), y - float(top));
    }

  private:
    Pixels pixels_;
    float x_, y_, across_, down_;
};

// Light runs along the upper and the lower edge, brightest in their middle.
float shine_at(float depth, float x, float y) {
    static constexpr std::array<std::pair<float, float>, 9> kBands{{{1 / 3.0F, 1},
                                                                    {2 / 3.0F, 0.7F},
                                                                    {1, 0.47F},
                                                                    {5 / 3.0F, 0.18F},
                                                                    {7 / 3.0F, 0.12F},
                                                                    {3, 0.085F},
                                                                    {11 / 3.0F, 0.065F},
                                                                    {13 / 3.0F, 0.045F},
                                                                    {5, 0.035F}}};
    for (const auto& [end, light] : kBands)
        if (depth < end) return light * std::abs(y) / std::hypot(x, y);
    return 0;
}

class Painter {
  public:
    explicit Painter(const Pane& pane)
        : pane_(pane),
          style_(pane.style),
          behind_(pane.behind),
          haze_(pane.haze.pixels.first ? pane.haze : pane.behind) {
        const Rect& area = pane.shape.pane;
        const double thin = std::min(area.width, area.height);
        bezel_ = std::min(style_.bezel, thin / 4);
        // A thin pane has no room for all of the bend.
        bend_ = std::clamp(style_.refraction, -thin / 2, thin / 2);
        // Where it's as light as what is written on it, the pane helps.
        const double wanted = style_.contrast > 0 ? 1 - pane.light : pane.light;
        contrast_ = float(std::abs(style_.contrast) * wanted * 0.6);
        tint_ = light_of(style_.tint.color);
    }

    uint32_t at(Point at, double pixel) const {
        const double outside = pane_.shape.distance(at);
        const float covered = float(std::clamp(0.5 - outside / pixel, 0.0, 1.0));
        const float line = line_at(at, outside, pixel);
        if (covered == 0 && line == 0) return 0;
        const Light light = covered ? inside_range(through(at, -outside)) : kBlack;
        // The line lies outside of the pane, over what is there.
        const float alpha = covered + (1 - covered) * line;
        const auto byte = [&](float value, int shift) {
            return uint32_t(std::clamp(value * covered, 0.0F, 255.0F) + 0.5F) << shift;
        };
        return uint32_t(alpha * 255 + 0.5F) << 24 | byte(light.red, 16) | byte(light.green, 8) |
               byte(light.blue, 0);
    }

  private:
    Light through(Point at, double depth) const {
        const Rect& area = pane_.shape.pane;
        Point way;  // towards the edge, as strong as the light is bent
        if (depth < bezel_) {
            constexpr double step = 0.5;
            const double here = -depth;
            const Point out{pane_.shape.distance(at + Point{step, 0}) - here,
                            pane_.shape.distance(at + Point{0, step}) - here};
            const double length = std::max(std::hypot(out.x, out.y), 1e-6);
            const double part = 1 - std::max(depth, 0.0) / bezel_;
            const double bent =
                style_.seamless ? part * (1 - part) : 1 - std::sqrt(1 - part * part);
            way = out * (bent / 2 / length);
        }
        Light light = seen(at, way);
        light = colored(light);
        light = light.towards(tint_, float(style_.tint.alpha));
        const float x = float((at.x - area.center().x) / (area.width / 2)),
                    y = float((at.y - area.center().y) / (area.height / 2));
        if (style_.shade)
            light = light * (1 - float(style_.shade) * 0.3F * std::clamp(y, 0.0F, 1.0F) *
                                     float(std::hypot(way.x, way.y)));
        if (style_.end_shade) light = light * (1 - float(style_.end_shade) * x * x);
        if (style_.rim && depth < style_.rim_width) {
            const float lit = std::abs(x + y) / 2;  // from the upper left, and out again
            light =
                light.towards(kWhite, float(style_.rim) * (0.25F + 0.75F * std::min(lit, 1.0F)));
        }
        if (style_.edge.shine && depth < 5) {
            const Point from = at - area.center();
            light = light + kWhite * (float(style_.edge.shine) *
                                      shine_at(float(depth), float(from.x), float(from.y)));
        }
        if (pane_.glow.strength) {
            const Point from = at - pane_.glow.middle;
            const double far = std::hypot(from.x, from.y) / pane_.glow.radius;
            light = light + kWhite * float(pane_.glow.strength * std::exp(-far * far));
        }
        return light;
    }

    Light seen(Point at, Point way) const {
        const auto from = [&](const Sampler& sampler, double bend) {
            const Point there = at - way * bend;
            return sampler.at(float(there.x), float(there.y));
        };
        Light light = from(behind_, bend_);
        if (style_.dispersion && (way.x || way.y)) {
            light.red = from(behind_, bend_ - style_.dispersion / 2).red;
            light.blue = from(behind_, bend_ + style_.dispersion / 2).blue;
        }
        return style_.haze ? light.towards(from(haze_, bend_), float(style_.haze)) : light;
    }

    Light colored(Light light) const {
        const float gray = light.luma(), full = float(style_.saturation);
        light = Light{gray, gray, gray}.towards(light, full) * float(style_.brightness);
        return inside_range(light).towards(style_.contrast > 0 ? kWhite : kBlack, contrast_);
    }

    // A thin dark line around it.
    float line_at(Point at, double outside, double pixel) const {
        constexpr double width = 0.67;
        const double part = std::clamp(outside / pixel + 0.5, 0.0, 1.0) *
                            std::clamp((width - outside) / pixel + 0.5, 0.0, 1.0);
        if (part == 0) return 0;
        const Rect& area = pane_.shape.pane;
        const double to_end = std::min(at.x - area.x, area.right() - at.x);
        const double shoulder = std::min(pane_.shape.radius, 0.4 * area.width) / 4;
        const GlassRim& rim = style_.edge;
        const double along =
            to_end < shoulder
                ? std::lerp(rim.ends, rim.shoulders, std::clamp(to_end / shoulder, 0.0, 1.0))
                : std::lerp(rim.shoulders, rim.middle,
                            std::clamp((to_end - shoulder) / (3 * shoulder + 1e-6), 0.0, 1.0));
        const double upright = std::abs(at.y - area.center().y) / (area.height / 2);
        const double hair = 0.3 * std::lerp(style_.hairline_side.value_or(style_.hairline),
                                            style_.hairline, std::min(upright, 1.0));
        return float(part * std::max(along, hair));
    }

    const Pane& pane_;
    const GlassStyle& style_;
    Sampler behind_, haze_;
    double bezel_, bend_;
    float contrast_;
    Light tint_;
};

class OnProcessor final : public GlassProgram {
    void draw(const Pane& pane, Pixels to) const override {
        const Painter painter(pane);
        const double across = pane.place.width / to.width, down = pane.place.height / to.height;
        for (int y = 0; y < to.height; ++y)
            for (int x = 0; x < to.width; ++x)
                to.at(x, y) = painter.at(
                    {pane.place.x + (x + 0.5) * across, pane.place.y + (y + 0.5) * down}, across);
    }
};

}  // namespace

const GlassProgram& glass_on_processor() {
    static const OnProcessor program;
    return program;
}

}  // namespace torvale
