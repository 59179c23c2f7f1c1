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

// Averages each byte with those around it in its line, of which the next is `step` away.
void average(uint8_t* line, int count, ptrdiff_t step, int width, std::vector<uint8_t>& old) {
    old.resize(size_t(count));
    for (int i = 0; i < count; ++i)
        old[size_t(i)] = line[i * step];
    const int reach = width / 2;
    const auto at = [&](int i) { return i < 0 || i >= count ? 0 : int(old[size_t(i)]); };
    int sum = 0;
    for (int i = -reach; i < reach; ++i)
        sum += at(i);
    for (int i = 0; i < count; ++i) {
        sum += at(i + reach);
        line[i * step] = uint8_t((sum + reach) / width);
        sum -= at(i - reach);
    }
}

}  // namespace

void blur(QImage& mask, double deviation) {
    std::vector<uint8_t> old;
    for (const int width : widths_for(deviation)) {
        for (int y = 0; y < mask.height(); ++y)
            average(mask.scanLine(y), mask.width(), 1, width, old);
        for (int x = 0; x < mask.width(); ++x)
            average(mask.bits() + x, mask.height(), mask.bytesPerLine(), width, old);
    }
}

}  // namespace torvale
