/*
 * Draws a sliding puzzle and encodes its two pictures as PNG data URLs. draw() picks the place of
 * the gap, then to_png() asks a function for the color of each pixel: landscape() gives the scene,
 * piece_at() the shape, and mix() blends. Both pictures use the same scene and shape, which is why
 * the piece fits. The gap has to be chosen before either is painted.
 */
#include "account_service/puzzle.h"

#include <zlib.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <span>
#include <vector>

#include "base/base64.h"
#include "base/big_endian.h"
#include "base/bytes.h"
#include "base/random.h"

namespace torvale {
namespace {

struct Color {
    uint8_t red, green, blue, alpha = 255;
};

// A share of 0 gives a and 1 gives b, cut to whole numbers: halfway from 192 to 214 is 203. The
// result is opaque, whatever the alphas were.
Color mix(Color a, Color b, double share) {
    auto between = [&](uint8_t x, uint8_t y) { return uint8_t(x + (y - x) * share); };
    return {between(a.red, b.red), between(a.green, b.green), between(a.blue, b.blue)};
}

Color landscape(int x, int y) {
    const double hills = 105 + 8 * std::sin(x / 45.0), grass = 128 + 6 * std::sin(x / 60.0 + 2);
    const double mountains = 45 + 55 * std::abs(std::sin(x / 62.0 + 0.9));
    // y grows downwards, and the nearest layer is asked first: y = 140 lies below the lines of
    // both grass and hills, and has to become grass. The sky is reached at y up to 100, which
    // keeps its share within 1.
    if (y > grass) return {52, 90, 78};
    if (y > hills) return {76, 124, 107};
    if (std::hypot(x - 222, y - 42) < 17) return {251, 230, 176};
    if (y > mountains) return {128, 166, 186};
    return mix({192, 216, 226}, {214, 229, 235}, y / 100.0);
}

// How much of the pixel the piece covers: a square with a knob at the top and one at the right.
double piece_at(double x, double y) {
    // The square spans 1 to 41 across and 11 to 51 down. The knobs, around (21, 8) and (44, 31),
    // reach up to y = 1 and right to x = 51, so all of it fits into the 52 pixels of kPiece.
    constexpr double kLeft = 1, kTop = 11, kSide = 40, kKnob = 7;
    // Turns a distance from the edge, negative inside, into a soft edge one pixel wide: -0.5 gives
    // 1, 0 gives 0.5 and 0.5 gives 0.
    auto inside = [](double distance) { return std::clamp(0.5 - distance, 0.0, 1.0); };
    const double half = kSide / 2;
    const double square = std::max(std::abs(x - kLeft - half), std::abs(y - kTop - half)) - half;
    const double top = std::hypot(x - kLeft - half, y - kTop + 3) - kKnob;
    const double right = std::hypot(x - kLeft - kSide - 3, y - kTop - half) - kKnob;
    return inside(std::min({square, top, right}));
}

void add_chunk(std::string& png, const std::string& name_and_content) {
    std::array<uint8_t, 4> number;
    // The length leaves out the 4 letters of the name, while the checksum covers them: IEND, which
    // has no content, gets a length of 0.
    write_big_endian(uint32_t(name_and_content.size() - 4), number);
    png += as_text(number);
    png += name_and_content;
    const uLong sum = crc32(0, as_bytes(name_and_content).data(), uInt(name_and_content.size()));
    write_big_endian(uint32_t(sum), number);
    png += as_text(number);
}

std::string to_png(int width, int height, auto&& color_at) {
    std::string rows;
    for (int y = 0; y < height; ++y) {
        rows += '\0';  // as it is, without a filter
        for (int x = 0; x < width; ++x) {
            const Color c = color_at(x, y);
            for (const uint8_t part : {c.red, c.green, c.blue, c.alpha})
                rows += char(part);
        }
    }
    // Room for the worst case. compress() then sets size to what it used, and just that many bytes
    // go into IDAT.
    uLongf size = compressBound(rows.size());
    std::vector<uint8_t> packed(size);
    compress(packed.data(), &size, as_bytes(rows).data(), rows.size());

    std::array<uint8_t, 8> sides;
    write_big_endian(uint32_t(width), std::span(sides).first(4));
    write_big_endian(uint32_t(height), std::span(sides).last(4));
    std::string png = "\x89PNG\r\n\x1a\n";
    // After the sides come 8 bits per channel, type 6 for RGBA and three zeros. The length 5 is
    // needed because the text would otherwise end at the first zero.
    add_chunk(png, "IHDR" + std::string(as_text(sides)) + std::string("\x08\x06\0\0\0", 5));
    add_chunk(png, "IDAT" + std::string(as_text({packed.data(), size})));
    add_chunk(png, "IEND");
    return "data:image/png;base64," + to_base64(as_bytes(png));
}

}  // namespace

DrawnPuzzle DrawnPuzzle::draw() {
    DrawnPuzzle puzzle;
    // Gives 90 to 237, so that the piece ends at 289 at most, inside the width of 300. Downwards
    // it's 15 to 82.
    puzzle.gap_x = 90 + int(random_below(kWidth - kPiece - 100));
    puzzle.gap_y = 15 + int(random_below(kHeight - kPiece - 30));
    puzzle.background = to_png(kWidth, kHeight, [&](int x, int y) {
        // Away from the gap the cover is 0 and the scene stays as it is. In the gap it's darkened:
        // a red of 76 becomes 54.
        return mix(landscape(x, y), {40, 44, 52},
                   0.6 * piece_at(x - puzzle.gap_x, y - puzzle.gap_y));
    });
    puzzle.piece = to_png(kPiece, kPiece, [&](int x, int y) {
        const double cover = piece_at(x, y);
        // A light edge, so that it stands out from the picture.
        const double depth = std::min({piece_at(x - 1.5, y), piece_at(x + 1.5, y),
                                       piece_at(x, y - 1.5), piece_at(x, y + 1.5)});
        // Near the edge one of the four points lies outside the shape, so depth is 0 and the pixel
        // white. Further in it's 1, and the scene at the gap shows.
        Color color = mix({255, 255, 255}, landscape(puzzle.gap_x + x, puzzle.gap_y + y), depth);
        color.alpha = uint8_t(255 * cover);
        return color;
    });
    return puzzle;
}

}  // namespace torvale
