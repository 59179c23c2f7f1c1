/*
 * Feeds one window a series of numbers and checks each answer; the cases build on each other, so
 * their order matters.
 */
#include "crypto/replay_window.h"

#include <gtest/gtest.h>

namespace torvale {
namespace {

TEST(ReplayWindow, TakesEachNumberOnceAndNoneFarBehind) {
    // This width needs all of its 128 words: if the newest number is the first in its word, the
    // oldest, 8128 behind, is the first in the word that follows it in the ring. 2^20 is such a
    // number.
    ReplayWindow<8129> window;
    const struct {
        uint64_t number;
        bool is_new;
    } kCases[] = {
        {0, true},
        {0, false},
        {1000, true},
        {999, true},
        {999, false},
        {0, false},
        {1, true},
        {9128, true},
        {1000, false},
        {999, false},
        {1001, true},
        {9128 - 8129, false},
        {1 << 20, true},
        {9128, false},
        {(1 << 20) - 1, true},
        {(1 << 20) - 8128, true},
        {(1 << 20) - 8128, false},
        {(1 << 20) - 8129, false},
        {UINT64_MAX, true},
        {UINT64_MAX, false},
        {UINT64_MAX - 8128, true},
        {0, false},
    };
    for (const auto& [number, is_new] : kCases)
        EXPECT_EQ(window.take(number), is_new) << number;
}

}  // namespace
}  // namespace torvale
