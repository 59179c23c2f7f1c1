#include <gtest/gtest.h>
#include <malloc.h>

#include <deque>
#include <random>

#include "quic/brutal.h"
#include "quic/controllers.h"
#include "quic/pacer.h"

namespace torvale::quic {
namespace {

using namespace std::chrono_literals;

constexpr size_t kSize = 1200;

struct Link {
    double rate = 5e6;  // bytes a second
    Clock::duration round_trip = 40ms;
    double loss = 0;
    uint64_t queue = 200'000;       // bytes that wait before more are dropped
    Clock::duration pause = 200us;  // between two looks of the senders
};

// A sender that always has more to send.
struct Flow {
    struct OnWay {
        SentPacket packet;
        Clock::time_point arrives;  // its acknowledgement, or word of its loss
        bool is_lost;
    };

    std::unique_ptr<CongestionController> controller;
    Pacer pacer{};
    RoundTrip trip{};
    std::deque<OnWay> on_way{};
    uint64_t in_flight = 0;
    int64_t next = 0;
    uint64_t delivered = 0;
};

// Lets the flows share the link for this long, and gives what each got through, in bytes a second.
std::vector<double> share(const Link& link, std::vector<ControllerFactory> factories,
                          std::chrono::seconds length) {
    const Clock::time_point start{1000s};
    std::vector<Flow> flows;
    for (const ControllerFactory& factory : factories)
        flows.push_back({factory(start, kSize)});
    std::minstd_rand random(1);
    std::uniform_real_distribution<> chance(0, 1);
    Clock::time_point free_at = start;
    for (Clock::time_point now = start; now < start + length; now += link.pause) {
        for (Flow& flow : flows) {
            CongestionController& controller = *flow.controller;
            bool has_acks = false;
            while (!flow.on_way.empty() && flow.on_way.front().arrives <= now) {
                const auto [packet, arrives, is_lost] = flow.on_way.front();
                flow.on_way.pop_front();
                flow.in_flight -= packet.size;
                has_acks = true;
                if (is_lost) {
                    controller.lost(packet, now);
                    controller.congested(packet.sent, false, now);
                    continue;
                }
                flow.delivered += packet.size;
                flow.trip.latest = now - packet.sent;
                flow.trip.smoothed = flow.trip.smoothed.count()
                                         ? (7 * flow.trip.smoothed + flow.trip.latest) / 8
                                         : flow.trip.latest;
                controller.acked(packet, flow.trip, now);
            }
            if (has_acks) controller.end_acks(flow.in_flight, now);
            const auto pace =
                controller.pace().value_or(pace_of(controller.window(), flow.trip.smoothed, kSize));
            uint64_t budget = 0;
            while (flow.in_flight + kSize <= controller.window()) {
                if (budget < kSize) budget = flow.pacer.budget(pace, now);
                if (budget < kSize) break;
                const SentPacket packet{flow.next++, kSize, now};
                budget -= kSize;
                flow.pacer.spend(kSize);
                flow.in_flight += kSize;
                controller.sent(packet, flow.in_flight);
                free_at = std::max(free_at, now);
                const double waiting = std::chrono::duration<double>(free_at - now).count();
                const bool is_lost =
                    waiting * link.rate > double(link.queue) || chance(random) < link.loss;
                if (!is_lost) free_at += Clock::duration(int64_t(kSize / link.rate * 1e9));
                flow.on_way.push_back({packet, free_at + link.round_trip, is_lost});
            }
        }
    }
    std::vector<double> rates;
    for (const Flow& flow : flows)
        rates.push_back(double(flow.delivered) / double(length.count()));
    return rates;
}

ControllerFactory brutal(uint64_t rate) {
    return [rate](Clock::time_point now, size_t size) {
        return std::make_unique<Brutal>(rate, size, now);
    };
}

TEST(Congestion, FillsTheLink) {
    const struct {
        const char* name;
        ControllerFactory controller;
        double loss;
        double least;  // of the link's rate
        Clock::duration pause = 200us;
    } kCases[] = {
        {"cubic", find_controller("cubic", 0, ""), 0, 0.85},
        {"reno", find_controller("new_reno", 0, ""), 0, 0.8},
        {"bbr", find_controller("bbr", 0, ""), 0, 0.85},
        {"careful bbr", make_bbr("conservative", 0), 0, 0.85},
        {"eager bbr", make_bbr("aggressive", 0), 0, 0.85},
        {"bbr with losses", make_bbr("", 0), 0.03, 0.8},
        {"bbr on a busy machine", make_bbr("", 0), 0, 0.8, 10ms},
    };
    for (const auto& [name, controller, loss, least, pause] : kCases) {
        const double rate = share({.loss = loss, .pause = pause}, {controller}, 20s)[0] / 5e6;
        EXPECT_GT(rate, least) << name;
        EXPECT_LE(rate, 1.01) << name;
    }
}

TEST(Congestion, SharesTheLink) {
    for (const ControllerFactory& controller : {find_controller("cubic", 0, ""), make_bbr("", 0)}) {
        const auto rates = share({}, {controller, controller}, 60s);
        EXPECT_GT(std::min(rates[0], rates[1]), 0.25 * (rates[0] + rates[1]));
        EXPECT_GT(rates[0] + rates[1], 0.8 * 5e6);
    }
}

TEST(Congestion, BrutalHoldsItsRateUnderLoss) {
    for (const double loss : {0.0, 0.05, 0.15}) {
        const double rate = share({.rate = 10e6, .loss = loss}, {brutal(2'000'000)}, 20s)[0];
        EXPECT_NEAR(rate, 2e6, 0.06 * 2e6) << loss;
    }
}

TEST(Congestion, BbrForgetsWhatHasArrived) {
    const auto heap = [] { return mallinfo2().uordblks; };
    const size_t before = heap();
    const Clock::time_point start{1000s};
    const auto controller = make_bbr("", 0)(start, kSize);
    for (int64_t number = 0; number < 50'000; ++number) {
        const Clock::time_point sent = start + number * 1ms;
        const SentPacket packet{number, kSize, sent};
        controller->sent(packet, kSize);
        if (number % 100 == 0)
            controller->lost(packet, sent + 1ms);
        else
            controller->acked(packet, {1ms, 1ms, 1ms}, sent + 1ms);
        controller->end_acks(0, sent + 1ms);
    }
    EXPECT_LT(heap(), before + 50'000);
}

TEST(Congestion, BrutalWeighsLosses) {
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
