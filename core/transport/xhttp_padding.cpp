/*
 * Draws padding lengths, makes padding and checks what the other end sent. Both directions measure
 * alike: "tokenish" text by its packed size with a tolerance, any other by its count of
 * characters. A change to the measure or the tolerance has to suit both padding_text() and
 * is_padding().
 */
#include "transport/xhttp_padding.h"

#include <algorithm>
#include <cstdint>
#include <utility>

#include "base/random.h"

namespace torvale {
namespace {

constexpr std::string_view kTokenish = "tokenish";
constexpr size_t kTolerance = 2;  // of a token's length

// How many bits HTTP/2 packs each character into.
constexpr uint8_t kPackedBits[256] = {
    13, 23, 28, 28, 28, 28, 28, 28, 28, 24, 30, 28, 28, 30, 28, 28, 28, 28, 28, 28, 28, 28, 30, 28,
    28, 28, 28, 28, 28, 28, 28, 28, 6,  10, 10, 12, 13, 6,  8,  11, 10, 10, 8,  11, 8,  6,  6,  6,
    5,  5,  5,  6,  6,  6,  6,  6,  6,  6,  7,  8,  15, 6,  12, 10, 13, 6,  7,  7,  7,  7,  7,  7,
    7,  7,  7,  7,  7,  7,  7,  7,  7,  7,  7,  7,  7,  7,  7,  7,  8,  7,  8,  13, 19, 13, 14, 6,
    15, 5,  6,  5,  6,  5,  6,  6,  6,  5,  7,  7,  6,  6,  6,  5,  6,  7,  6,  5,  5,  6,  7,  7,
    7,  7,  7,  15, 11, 14, 13, 28, 20, 22, 20, 20, 22, 22, 22, 23, 22, 23, 23, 23, 23, 23, 24, 23,
    24, 24, 22, 23, 24, 23, 23, 23, 23, 21, 22, 23, 22, 23, 23, 24, 22, 21, 20, 22, 22, 23, 23, 21,
    23, 22, 22, 24, 21, 22, 23, 23, 21, 21, 22, 21, 23, 22, 23, 23, 20, 22, 22, 22, 23, 22, 22, 23,
    26, 26, 20, 19, 22, 23, 22, 25, 26, 26, 26, 27, 27, 26, 24, 25, 19, 21, 26, 27, 27, 26, 27, 24,
    21, 21, 26, 26, 28, 27, 27, 27, 20, 24, 20, 21, 22, 21, 21, 23, 22, 22, 25, 25, 24, 24, 26, 23,
    26, 27, 26, 26, 27, 27, 27, 27, 27, 28, 27, 27, 27, 27, 27, 26};

size_t packed_length(std::string_view text) {
    size_t bits = 0;
    for (const char c : text)
        bits += kPackedBits[uint8_t(c)];
    // Rounds up to whole bytes: 9 bits take 2.
    return (bits + 7) / 8;
}

}  // namespace

uint64_t draw(ValueRange range) {
    // Both ends are included: 0 to 100 asks for a number below 101. The cap keeps the + 1 from
    // wrapping to 0 for the full 64-bit range. Needs low <= high, or the difference wraps.
    return range.low + random_below(std::min(range.high - range.low, UINT64_MAX - 1) + 1);
}

std::string padding_text(std::string_view method, size_t length) {
    if (method != kTokenish || length == 0) return std::string(length, 'X');
    // Starts with a quarter more letters than asked, rounded up, as packing shrinks them: 100
    // gives 125. The loop then corrects the rest.
    std::string text = random_text(
        (length * 5 + 3) / 4, "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz");
    constexpr int kMostChanges = 150;
    bool is_second = false;
    // Adds or drops one letter at a time until the packed size is within the tolerance. The bound
    // ends the loop even if it isn't reached, and the last letter stays.
    for (int i = 0; i < kMostChanges; ++i) {
        const size_t packed = packed_length(text);
        if (packed + kTolerance < length)
            text += std::exchange(is_second, !is_second) ? 'Z' : 'X';
        else if (packed > length + kTolerance && text.size() > 1)
            text.pop_back();
        else
            break;
    }
    return text;
}

bool is_padding(std::string_view method, std::string_view text, ValueRange length) {
    // Missing padding is refused even where the range starts at 0.
    if (text.empty()) return false;
    if (method != kTokenish) return text.size() >= length.low && text.size() <= length.high;
    const size_t packed = packed_length(text);
    // The tolerance is added to the packed size, since taking it from a low of 0 or 1 would wrap.
    // The cap keeps the other sum from overflowing. A range of 100 to 1000 takes 98 to 1002.
    return packed + kTolerance >= length.low &&
           packed <= std::min<uint64_t>(length.high, INT64_MAX) + kTolerance;
}

}  // namespace torvale
