#include <gtest/gtest.h>

#include "quic/brutal.h"

namespace torvale::quic {
namespace {

using namespace std::chrono_literals;

TEST(Brutal, KeepsItsRateThroughLosses) {
    const Clock::time_point start{};
    Brutal controller(1'000'000, 1252, start);
    EXPECT_EQ(controller.window(), 10'240u + 1252 + 1);
    const RoundTrip trip{.latest = 100ms, .smoothed = 100ms, .shortest = 100ms};
    const auto report = [&](int acked, int lost, Clock::duration at) {
        for (int i = 0; i < acked; ++i)
            controller.acked({}, trip, start + at);
        for (int i = 0; i < lost; ++i)
            controller.lost({}, start + at);
        controller.end_acks(0, start + at);
    };
    report(49, 0, 0s);
    EXPECT_EQ(controller.pace()->rate, 1'000'000u);
    EXPECT_EQ(controller.window(), 200'000u + 1252 + 1);
    report(41, 10, 1s);  // one in ten is lost: as many more leave
    EXPECT_NEAR(double(controller.pace()->rate), 1'000'000 / 0.9, 1);
    report(0, 100, 2s);  // but never more than a quarter
    EXPECT_EQ(controller.pace()->rate, 1'250'000u);
    report(100, 0, 9s);  // what was long ago no longer counts
    EXPECT_EQ(controller.pace()->rate, 1'000'000u);
}

}  // namespace
}  // namespace torvale::quic
