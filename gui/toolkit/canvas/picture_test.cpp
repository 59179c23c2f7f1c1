/*
 * Encodes two pixels as a WebP file and checks what decoding makes of the whole file and of its
 * first half.
 */
#include <gmock/gmock.h>
#include <webp/encode.h>

#include <array>

#include "toolkit/canvas/canvas.h"

namespace torvale {
namespace {

TEST(Picture, IsReadFromWebp) {
    // Blue, green, red, alpha. Red at alpha 128 comes out premultiplied: 255 * 128 / 255 = 0x80.
    const std::array<uint8_t, 8> blue_and_half_red{255, 0, 0, 255, 0, 0, 255, 128};
    uint8_t* file = nullptr;
    const size_t size = WebPEncodeLosslessBGRA(blue_and_half_red.data(), 2, 1, 8, &file);
    Picture picture = Picture::decode({file, size});
    Picture cut = Picture::decode({file, size / 2});
    WebPFree(file);
    ASSERT_TRUE(picture);
    const Pixels pixels = picture.pixels();
    EXPECT_THAT(std::vector(pixels.first, pixels.first + 2),
                testing::ElementsAre(0xFF0000FF, 0x80800000));
    EXPECT_FALSE(cut);
}

}  // namespace
}  // namespace torvale
