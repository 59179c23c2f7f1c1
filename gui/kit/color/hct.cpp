/*
 * Converts between screen colours and hue, chroma and tone, following the CAM16 model of colour
 * vision for the first two. One way leads from channels to amounts of light, to the responses of
 * the cones and to two opponent values that give hue and chroma; the tone comes from the
 * brightness Y alone. The way back, find(), answers greys directly, then tries find_exactly() and
 * falls back on find_most_colourful(). Both ways share the constants of room(), which are worked
 * out once, and must use the same formulas or colours won't survive the round trip.
 */
#include "kit/color/hct.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <optional>

namespace torvale {
namespace {

using std::numbers::pi;

using Vector = std::array<double, 3>;
using Matrix = std::array<Vector, 3>;

constexpr Vector operator*(const Matrix& m, const Vector& v) {
    Vector product{};
    for (size_t i = 0; i < 3; ++i)
        product[i] = m[i][0] * v[0] + m[i][1] * v[1] + m[i][2] * v[2];
    return product;
}

// The right-hand matrix acts first: (a * b) * v is a * (b * v).
constexpr Matrix operator*(const Matrix& a, const Matrix& b) {
    Matrix product{};
    for (size_t i = 0; i < 3; ++i)
        for (size_t j = 0; j < 3; ++j)
            for (size_t k = 0; k < 3; ++k)
                product[i][j] += a[i][k] * b[k][j];
    return product;
}

constexpr Matrix inverse(const Matrix& m) {
    const auto minor = [&](size_t row, size_t column) {
        // Letting the indices wrap around gives each minor its sign as well: row 0, column 1
        // yields m[1][2] * m[2][0] - m[1][0] * m[2][2], which would otherwise need a minus in
        // front.
        const size_t r = (row + 1) % 3, s = (row + 2) % 3;
        const size_t c = (column + 1) % 3, d = (column + 2) % 3;
        return m[r][c] * m[s][d] - m[r][d] * m[s][c];
    };
    const double whole = m[0][0] * minor(0, 0) + m[0][1] * minor(0, 1) + m[0][2] * minor(0, 2);
    Matrix inverse{};
    // Rows and columns are swapped here on purpose, as the inverse needs. The determinant `whole`
    // must not be 0.
    for (size_t i = 0; i < 3; ++i)
        for (size_t j = 0; j < 3; ++j)
            inverse[i][j] = minor(j, i) / whole;
    return inverse;
}

// Amounts of light: red, green and blue, and a colour's X, Y and Z, all of 100.
constexpr Matrix kXyzOfLight{{{0.41233895, 0.35762064, 0.18051042},
                              {0.2126, 0.7152, 0.0722},
                              {0.01932141, 0.11916382, 0.95034478}}};
// The three weights add up to 1, so equal amounts of light `y` in all channels have exactly the
// brightness `y`.
constexpr Vector kBrightness = kXyzOfLight[1];
constexpr Vector kWhite{95.047, 100, 108.883};

// What the eye's three kinds of cones make of X, Y and Z.
constexpr Matrix kCones{{{0.401288, 0.650173, -0.051461},
                         {-0.250268, 1.204414, 0.045854},
                         {-0.002079, 0.048952, 0.953127}}};

double light_of(double part) {  // of a channel
    return 100 * (part <= 0.040449936 ? part / 12.92 : std::pow((part + 0.055) / 1.055, 2.4));
}

double channel_of(double light) {  // of 255, not rounded
    // The straight part also takes slightly negative light, for which the power would not be a
    // number.
    const double part = light / 100;
    return 255 * (part <= 0.0031308 ? part * 12.92 : 1.055 * std::pow(part, 1 / 2.4) - 0.055);
}

Vector light_of(uint32_t rgb) {
    const auto channel = [&](int shift) { return light_of((rgb >> shift & 255) / 255.0); };
    return {channel(16), channel(8), channel(0)};
}

// Clamps after rounding, since the searches may hand over light a little outside 0 to 100. Red
// comes first and so ends up in the highest byte.
uint32_t rgb_of(const Vector& light) {
    uint32_t rgb = 0;
    for (const double channel : light)
        rgb = rgb << 8 | uint32_t(std::clamp(std::lround(channel_of(channel)), 0L, 255L));
    return rgb;
}

// The straight part and the cube root meet here: at 216 / 24389 both give 24 / 116, which is tone
// 8.
constexpr double kDarkest = 216.0 / 24389,
                 kSlope = 24389.0 / 27;  // the eye's curve starts straight

double seen_of(double part) {
    return part > kDarkest ? std::cbrt(part) : (kSlope * part + 16) / 116;
}

double tone_of_y(double y) {
    return 116 * seen_of(y / 100) - 16;
}

// Undoes tone_of_y(). Tone 50 gives (66 / 116)³, a brightness of about 18.4; tones up to 8 take
// the straight part.
double y_of_tone(double tone) {
    const double root = (tone + 16) / 116, cube = root * root * root;
    return 100 * (cube > kDarkest ? cube : tone / kSlope);
}

// A negative base with a broken exponent has no real power, so the sign is set aside and put back.
double signed_power(double base, double exponent) {
    return std::copysign(std::pow(std::abs(base), exponent), base);
}

// Levels off: however strong the light, the size of the response stays below 400.
double response(double light) {
    const double strength = signed_power(light, 0.42);
    return 400 * strength / (std::abs(strength) + 27.13);
}

// Undoes response(). Sizes above 400 can't come from it and give 0.
double light_of_response(double response) {
    const double size = std::abs(response);
    return std::copysign(std::pow(std::max(0.0, 27.13 * size / (400 - size)), 1 / 0.42), response);
}

// An ordinary screen in an ordinary room, before a grey of tone 50.
struct Room {
    // These members are initialized in the order they are declared, each from earlier ones, so
    // they must not be reordered.
    double background = y_of_tone(50) / 100;
    double light = 200 / pi * background;
    double surround = 0.69;
    double exponent = surround * (1.48 + std::sqrt(background));
    double induction = 0.725 / std::pow(background, 0.2);
    double chroma_factor = std::pow(1.64 - std::pow(0.29, background), 0.73);
    Matrix cones_of_light{}, light_of_cones{};  // as adapted to the room
    double white = 0;

    Room() {
        const double k = 1 / (5 * light + 1), k4 = k * k * k * k;
        const double level = k4 * light + 0.1 * (1 - k4) * (1 - k4) * std::cbrt(5 * light);
        // The share of the room's light that the eye discounts, about 0.845 here. At 1, white
        // would have no chroma at all.
        const double adapted = std::clamp(1 - std::exp((-light - 42) / 92) / 3.6, 0.0, 1.0);
        const Vector cones_of_white = kCones * kWhite;
        cones_of_light = kCones * kXyzOfLight;
        Vector seen{};
        for (size_t i = 0; i < 3; ++i) {
            // A mix of full adaptation, which brings white to 100 for each kind of cone, and none.
            // Scaling the rows of the matrix makes one multiplication do both the conversion and
            // the adaptation.
            const double factor = (adapted * 100 / cones_of_white[i] + 1 - adapted) * level / 100;
            for (double& part : cones_of_light[i])
                part *= factor;
            seen[i] = response(cones_of_white[i] * factor);
        }
        // Has to wait until the rows are scaled, or the way back would not undo the adaptation.
        light_of_cones = inverse(cones_of_light);
        // The same weighting as `sum` in Hct's constructor, so that white itself gets the
        // lightness 1.
        white = (2 * seen[0] + seen[1] + seen[2] / 20) * induction;
    }
};

const Room& room() {
    // Built on the first call, so colours can also be computed while other globals are still being
    // initialized.
    static const Room ordinary;
    return ordinary;
}

struct Opponents {  // red against green, yellow against blue
    double a, b;
    double hue() const { return std::atan2(b, a); }
};

Vector responses_to(const Vector& light) {
    Vector seen = room().cones_of_light * light;
    for (double& part : seen)
        part = response(part);
    return seen;
}

// Equal responses cancel out in both values, which is how a grey gets no chroma.
Opponents opponents_of(const Vector& seen) {
    return {(11 * seen[0] - 12 * seen[1] + seen[2]) / 11, (seen[0] + seen[1] - 2 * seen[2]) / 9};
}

double hue_of(const Vector& light) {
    return opponents_of(responses_to(light)).hue();
}

double round_trip(double angle, double full) {  // into 0 to `full`
    // fmod keeps the sign of the angle: -30 of 360 stays -30 and becomes 330 below.
    const double rest = std::fmod(angle, full);
    return rest < 0 ? rest + full : rest;
}

double chroma_pace(double hue) {
    return 50000 / 13.0 * 0.25 * (std::cos(hue + 2) + 3.8) * room().induction;
}

// Follows the brightness towards `y`. Finds nothing where no screen is as colourful.
std::optional<uint32_t> find_exactly(double hue, double chroma, double y) {
    const double pace = chroma_pace(hue), sine = std::sin(hue), cosine = std::cos(hue);
    double lightness = 11 * std::sqrt(y);
    for (int round = 0; round < 5; ++round) {
        const double part = lightness / 100;
        // This and the next lines undo the chroma and lightness of Hct's constructor. With the hue
        // fixed, `a` and `b` are one length times cosine and sine, so `reach` is all that is left
        // to solve for.
        const double t = std::pow(chroma / std::sqrt(part) / room().chroma_factor, 1 / 0.9);
        const double sum = room().white * std::pow(part, 1 / room().exponent) / room().induction;
        const double reach =
            23 * (sum + 0.305) * t / (23 * pace + 11 * t * cosine + 108 * t * sine);
        const double a = reach * cosine, b = reach * sine;
        const Vector light = room().light_of_cones *
                             Vector{light_of_response((460 * sum + 451 * a + 288 * b) / 1403),
                                    light_of_response((460 * sum - 891 * a - 261 * b) / 1403),
                                    light_of_response((460 * sum - 220 * a - 6300 * b) / 1403)};
        // A negative amount of light means the colour lies outside what a screen can mix.
        if (std::ranges::min(light) < 0) return {};
        const double found =
            kBrightness[0] * light[0] + kBrightness[1] * light[1] + kBrightness[2] * light[2];
        // Written this way round so that it also catches a result that is not a number.
        if (!(found > 0)) return {};
        // The fifth round accepts what it has. The small excess allowed over 100 is rounding,
        // which rgb_of() clamps.
        if (round == 4 || std::abs(found - y) < 0.002) {
            if (std::ranges::max(light) > 100.01) return {};
            return rgb_of(light);
        }
        // A Newton step that takes brightness to grow about as the square of the lightness, which
        // makes the slope 2 * found / lightness.
        lightness -= (found - y) * lightness / (2 * found);
    }
    return {};
}

// True if, turning upwards from `first`, one meets `second` before `third`. From 350 degrees, 10
// comes before 30, as 20 is less than 40.
bool in_order(double first, double second, double third) {  // on the way around
    return round_trip(second - first, 2 * pi) < round_trip(third - first, 2 * pi);
}

// All colours of brightness `y` lie in a plane, which cuts the cube of red, green and blue. The
// most colourful ones are on the edge of the cut: this finds the one of the hue there.
uint32_t find_most_colourful(double hue, double y) {
    struct Corner {
        Vector light;
        double hue;
    };
    std::optional<Corner> left, right;
    // With a single corner the range between left and right is still the full circle, so the
    // second corner is taken without a test.
    bool whole = true;
    for (size_t n = 0; n < 12; ++n) {  // the edges of the cube
        // Four edges run along each axis: `free` varies on them while the two other channels are
        // fixed at 0 or 100.
        const size_t free = n / 4, one = (free + 1) % 3, other = (free + 2) % 3;
        Vector light{};
        light[one] = n % 4 < 2 ? 0 : 100;
        light[other] = n % 2 ? 100 : 0;
        // Solves the brightness for the free channel. For y = 50 with red and blue at 0, green is
        // 50 / 0.7152, about 69.9. Beyond 0 to 100 the plane misses this edge.
        light[free] = (y - light[one] * kBrightness[one] - light[other] * kBrightness[other]) /
                      kBrightness[free];
        if (light[free] < 0 || light[free] > 100) continue;
        const Corner corner{light, hue_of(light)};
        if (!left) {
            left = right = corner;
        } else if (whole || in_order(left->hue, corner.hue, right->hue)) {
            // The new corner splits the range in two, and the part that contains the wanted hue is
            // kept.
            whole = false;
            (in_order(left->hue, hue, corner.hue) ? right : left) = corner;
        }
    }

    // Halves the way between the two corners until no channel can be told apart any more.
    for (size_t axis = 0; axis < 3; ++axis) {
        const double from = left->light[axis], to = right->light[axis];
        // The channel is the same at both ends, so there is nothing to halve, and `part` below
        // would divide by 0.
        if (from == to) continue;
        const auto below = [](double light) { return int(std::floor(channel_of(light) - 0.5)); };
        const auto above = [](double light) { return int(std::ceil(channel_of(light) - 0.5)); };
        // Numbers of the steps between channel values, widened outwards. They run from left to
        // right, so `low` may be the larger one; hence the absolute distance in the loop.
        int low = from < to ? below(from) : above(from), high = from < to ? above(to) : below(to);
        while (std::abs(high - low) > 1) {
            const int middle = int(std::floor((low + high) / 2.0));
            const double edge =
                light_of((middle + 0.5) / 255);  // where the channel's value changes
            // How far along the present line the step lies. All channels move by the same share,
            // which keeps the point in the plane of brightness `y`.
            const double part =
                (edge - left->light[axis]) / (right->light[axis] - left->light[axis]);
            Vector light{};
            for (size_t i = 0; i < 3; ++i)
                light[i] = std::lerp(left->light[i], right->light[i], part);
            const Corner corner{light, hue_of(light)};
            if (in_order(left->hue, hue, corner.hue))
                right = corner, high = middle;
            else
                left = corner, low = middle;
        }
    }
    Vector light{};
    for (size_t i = 0; i < 3; ++i)
        light[i] = (left->light[i] + right->light[i]) / 2;
    return rgb_of(light);
}

uint32_t find(double hue, double chroma, double tone) {
    const double y = y_of_tone(std::clamp(tone, 0.0, 100.0));
    // Without chroma, or at black and white, the hue doesn't matter. This also keeps a brightness
    // of 0 away from the searches.
    if (chroma < 1e-4 || tone < 1e-4 || tone > 99.9999) return rgb_of({y, y, y});
    const double angle = round_trip(hue, 360) * pi / 180;
    const auto found = find_exactly(angle, chroma, y);
    return found ? *found : find_most_colourful(angle, y);
}

}  // namespace

Hct::Hct(uint32_t rgb) : rgb(rgb) {
    const Vector light = light_of(rgb), seen = responses_to(light);
    const Opponents colour = opponents_of(seen);
    const double sum = (40 * seen[0] + 20 * seen[1] + seen[2]) / 20;
    const double strength = (20 * seen[0] + 20 * seen[1] + 21 * seen[2]) / 20;
    const double lightness = std::pow(sum * room().induction / room().white, room().exponent);
    // The 0.305 keeps the division away from 0 for black, whose chroma comes out as 0.
    const double t =
        chroma_pace(colour.hue()) * std::hypot(colour.a, colour.b) / (strength + 0.305);
    hue = round_trip(colour.hue() * 180 / pi, 360);
    chroma = std::pow(t, 0.9) * room().chroma_factor * std::sqrt(lightness);
    // Taken from Y and not from the model's lightness, so that contrast() can work with tones
    // alone.
    tone = tone_of_y((kXyzOfLight * light)[1]);
}

// Goes through the screen colour that was found, so the fields describe that one and may differ
// from what was asked.
Hct::Hct(double hue, double chroma, double tone) : Hct(find(hue, chroma, tone)) {}

uint32_t shift_tone(uint32_t rgb, double by) {
    const Hct color(rgb);
    return Hct(color.hue, color.chroma, std::clamp(color.tone + by, 0.0, 100.0)).rgb;
}

double warmth(uint32_t rgb) {
    const Vector xyz = kXyzOfLight * light_of(rgb);
    const double x = seen_of(xyz[0] / kWhite[0]), y = seen_of(xyz[1] / kWhite[1]),
                 z = seen_of(xyz[2] / kWhite[2]);
    const double red = 500 * (x - y), yellow = 200 * (y - z);
    const double warmest = 50 * pi / 180;
    // Largest at 50 degrees, smallest opposite at 230, and near 0 for greys, which have almost no
    // distance from the centre.
    return 0.02 * std::pow(std::hypot(red, yellow), 1.07) *
           std::cos(std::atan2(yellow, red) - warmest);
}

double contrast(double tone, double other) {
    const double y = y_of_tone(std::clamp(tone, 0.0, 100.0));
    const double other_y = y_of_tone(std::clamp(other, 0.0, 100.0));
    // Black and white give (100 + 5) / (0 + 5) = 21. The order of the two tones doesn't matter.
    return (std::max(y, other_y) + 5) / (std::min(y, other_y) + 5);
}

// A little more than asked, so that rounding doesn't take it away again.
constexpr double kMargin = 0.4;

double lighter(double tone, double contrast) {
    const double y = contrast * (y_of_tone(tone) + 5) - 5, found = tone_of_y(y) + kMargin;
    return tone < 0 || found > 100 ? 100 : found;
}

double darker(double tone, double contrast) {
    const double y = (y_of_tone(tone) + 5) / contrast - 5, found = tone_of_y(y) - kMargin;
    return tone > 100 || found < 0 ? 0 : found;
}

}  // namespace torvale
