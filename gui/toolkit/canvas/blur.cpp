#include "toolkit/canvas/blur.h"

#include <QImage>
#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

namespace torvale {
namespace {

// Three averages over so many pixels come close to a bell curve.
std::array<int, 3> widths_for(double deviation) {
    const double ideal = std::sqrt(4 * deviation * deviation + 1);
    const int lower = std::max(1, int(ideal) - (int(ideal) + 1) % 2), upper = lower + 2;
    const double more =
        (12 * deviation * deviation - 3 * lower * lower - 12 * lower - 9) / (-4.0 * lower - 4);
    const long lower_ones = std::lround(more);
    return {lower_ones > 0 ? lower : upper, lower_ones > 1 ? lower : upper,
            lower_ones > 2 ? lower : upper};
}

// The whole number next to the mean of so many bytes, from their sum. It takes no division.
struct Mean {
    explicit Mean(int width)
        : half(uint32_t(width) / 2), inverse((1ULL << 32) / uint32_t(width) + 1) {}
    uint8_t of(uint32_t sum) const { return uint8_t((sum + half) * inverse >> 32); }

    uint32_t half;
    uint64_t inverse;
};

// Averages each byte with those around it in its line, of which the next is `channels` away.
void average_across(uint8_t* line, int count, int channels, int width, Beyond beyond,
                    std::vector<uint8_t>& old) {
    const int reach = width / 2;
    const Mean mean(width);
    // Room on both sides, so that the sum below needs no question.
    const size_t room = size_t(reach) + 1;
    old.assign(size_t(count) + 2 * room, 0);
    for (int channel = 0; channel < channels; ++channel) {
        uint8_t* const bytes = line + channel;
        for (int i = 0; i < count; ++i)
            old[room + size_t(i)] = bytes[i * channels];
        if (beyond == Beyond::edge) {
            std::fill_n(old.begin(), room, bytes[0]);
            std::fill_n(old.end() - ptrdiff_t(room), room, bytes[(count - 1) * channels]);
        }
        uint32_t sum = 0;
        for (int i = 0; i < width - 1; ++i)
            sum += old[size_t(i) + 1];
        for (int i = 0; i < count; ++i) {
            sum += old[size_t(i + width)];
            bytes[i * channels] = mean.of(sum);
            sum -= old[size_t(i) + 1];
        }
    }
}

// The same with those above and below. All sums of a line are kept side by side.
void average_down(QImage& image, int width, Beyond beyond) {
    const int reach = width / 2, height = image.height();
    const QImage old = image.copy();
    const size_t count = size_t(old.bytesPerLine());
    const std::vector<uint8_t> nothing(count, 0);
    const auto line = [&](int y) {
        if (beyond == Beyond::nothing && (y < 0 || y >= height)) return nothing.data();
        return old.constScanLine(std::clamp(y, 0, height - 1));
    };
    std::vector<uint32_t> sums(count);
    const auto add = [&](const uint8_t* from) {
        for (size_t i = 0; i < count; ++i)
            sums[i] += from[i];
    };
    for (int y = -reach; y < reach; ++y)
        add(line(y));
    const Mean mean(width);
    for (int y = 0; y < height; ++y) {
        add(line(y + reach));
        uint8_t* const to = image.scanLine(y);
        const uint8_t* const past = line(y - reach);
        for (size_t i = 0; i < count; ++i) {
            to[i] = mean.of(sums[i]);
            sums[i] -= past[i];
        }
    }
}

}  // namespace

void blur(QImage& image, double deviation, Beyond beyond) {
    const int channels = image.depth() / 8;
    std::vector<uint8_t> old;
    for (const int width : widths_for(deviation)) {
        if (width < 2) continue;
        for (int y = 0; y < image.height(); ++y)
            average_across(image.scanLine(y), image.width(), channels, width, beyond, old);
        average_down(image, width, beyond);
    }
}

}  // namespace torvale
