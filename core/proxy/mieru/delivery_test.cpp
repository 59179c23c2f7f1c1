#include "proxy/mieru/delivery.h"

#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <random>
#include <string>
#include <utility>

#include "async/runtime.h"

namespace torvale::mieru {
namespace {

using namespace std::chrono_literals;

struct Way {
    double loss = 0;
    Clock::duration delay = 10ms;
    Clock::duration most_detour{0};  // by which a datagram may be overtaken
    Clock::duration per_datagram{0};
};

// The two ends of a session with a line between them, in a time of its own.
struct Line {
    struct End {
        End(const Role& role, Clock::time_point now)
            : delivery({.role = role,
                        .session = 1,
                        .has_low_entropy = false,
                        .most_in_segment = 1312,
                        .most_in_low_entropy = 1312,
                        .round_trip = {}},
                       inbox, now) {}

        Inbox inbox;
        Delivery delivery;
        Clock::time_point is_free{};  // its way out
        std::string to_say;           // by its user
        std::string heard;
        bool ends = false;  // after that
        bool is_there = false;
    };

    explicit Line(const Way& w) : way(w) { client.is_there = true; }

    // Until then, or until something holds.
    bool run(Clock::duration longest, const std::function<bool()>& is_done) {
        const auto end = now + longest;
        while (!is_done()) {
            use(client);
            use(server);
            auto next = std::min(client.delivery.due(), server.delivery.due());
            if (!on_way.empty()) next = std::min(next, on_way.begin()->first);
            now = std::max(now, std::min(next, end));
            if (next > end) return false;
            while (!on_way.empty() && on_way.begin()->first <= now) {
                auto [to, segment] = std::move(on_way.extract(on_way.begin()).mapped());
                to->is_there = true;
                to->delivery.take(segment.head, std::move(segment.payload), now);
            }
        }
        return true;
    }

    void use(End& end) {
        if (!end.is_there) return;
        while (!end.to_say.empty() && end.delivery.has_room()) {
            const size_t size = std::min<size_t>(end.to_say.size(), 32768);
            end.delivery.write(as_bytes(end.to_say).first(size));
            end.to_say.erase(0, size);
        }
        if (end.to_say.empty() && end.ends) end.delivery.end();
        while (end.inbox.size() > 0)
            end.heard += as_text(end.inbox.take().data());
        End& peer = &end == &client ? server : client;
        end.delivery.send_due(now, [&](const SegmentHead& head, Bytes payload, bool) {
            if (drops && drops(head)) return;
            if (std::uniform_real_distribution()(random) < way.loss) return;
            end.is_free = std::max(end.is_free, now) + way.per_datagram;
            const auto detour = Clock::duration(
                std::uniform_int_distribution<Clock::rep>(0, way.most_detour.count())(random));
            on_way.emplace(end.is_free + way.delay + detour,
                           std::pair(&peer, Segment{head, Buffer::copy_of(payload)}));
        });
    }

    Way way;
    Clock::time_point now{1h};
    End client{kClientRole, now};
    End server{kServerRole, now};
    std::function<bool(const SegmentHead&)> drops;
    std::multimap<Clock::time_point, std::pair<End*, Segment>> on_way;
    std::mt19937 random{1};
};

std::string random_bytes(size_t size) {
    std::string bytes(size, 0);
    std::mt19937 random{2};
    for (char& byte : bytes)
        byte = char(random());
    return bytes;
}

std::string end_of(Inbox* inbox) {
    const auto end = Runtime(0, Loop::Time::Virtual).run(inbox->read());
    return end ? as_text(end->data()).empty() ? "end" : "data" : end.error().text();
}

TEST(Delivery, BringsEverythingOverAnyLine) {
    const struct {
        const char* name;
        Way way;
        Clock::duration limit;
        size_t most_kept = SIZE_MAX;
    } cases[] = {
        {"clean", {}, 1s},
        {"lossy", {.loss = 0.1}, 15s},
        {"lossy and far", {.loss = 0.02, .delay = 100ms}, 60s},
        {"out of order", {.most_detour = 5ms}, 10s},
        {"slow", {.delay = 20ms, .per_datagram = 1ms}, 10s},
        {"the link keeps too much", {.loss = 0.02}, 60s, 100'000},
    };
    const std::string data = random_bytes(4 << 20);
    for (const auto& [name, way, limit, most_kept] : cases) {
        Line line(way);
        line.client.inbox.stock().most = line.server.inbox.stock().most = most_kept;
        line.client.to_say = line.server.to_say = data;
        EXPECT_TRUE(line.run(limit,
                             [&] {
                                 return line.client.heard.size() >= data.size() &&
                                        line.server.heard.size() >= data.size();
                             }))
            << name << ' ' << line.client.heard.size() << ' ' << line.server.heard.size();
        EXPECT_TRUE(line.client.heard == data) << name;
        EXPECT_TRUE(line.server.heard == data) << name;
    }
}

// A server ends as soon as it has written the last byte, most of which may still wait.
TEST(Delivery, EndsOnlyWhenAllHasArrived) {
    const std::string data = random_bytes(1'300'000);
    Line line({.loss = 0.01, .delay = 20ms, .per_datagram = 2ms});
    line.client.to_say = "get";
    line.server.to_say = data;
    line.server.ends = true;
    EXPECT_TRUE(line.run(10s, [&] { return line.client.delivery.is_over(); }));
    line.use(line.client);
    EXPECT_TRUE(line.client.heard == data);
    EXPECT_EQ(end_of(&line.client.inbox), "end");
}

TEST(Delivery, TellsTheEndAgainWhereItGetsLost) {
    Line line({});
    line.client.to_say = "get";
    line.server.ends = true;
    unsigned closes = 0;
    line.drops = [&](const SegmentHead& head) {
        return head.type == SegmentType::CloseRequest && ++closes < 3;
    };
    EXPECT_TRUE(line.run(1s, [&] { return line.client.delivery.is_over(); }));
    EXPECT_TRUE(line.run(1s, [&] { return line.server.delivery.is_over(); }));
    EXPECT_TRUE(line.server.delivery.is_complete());
}

// One that gives up says how much there should have been.
TEST(Delivery, DoesNotTakeACutAnswerForAWholeOne) {
    Line line({});
    line.client.to_say = "get";
    EXPECT_TRUE(line.run(1s, [&] { return line.server.heard == "get"; }));
    line.client.delivery.take({.type = SegmentType::CloseRequest, .session = 1, .number = 5}, {},
                              line.now);
    EXPECT_EQ(end_of(&line.client.inbox), "mieru connection closed");

    Line other({});
    other.client.to_say = "get";
    other.server.to_say = "half of the ans";
    EXPECT_TRUE(other.run(1s, [&] { return other.server.heard == "get"; }));
    other.server.delivery.break_off();
    EXPECT_TRUE(other.run(1s, [&] { return other.client.delivery.is_over(); }));
    other.use(other.client);
    EXPECT_EQ(other.client.heard, "half of the ans");
    EXPECT_EQ(end_of(&other.client.inbox), "mieru connection closed");
}

TEST(Delivery, WaitsForASlowReaderAndGoesOnAtOnce) {
    const std::string data = random_bytes(12 << 20);
    Line line({});
    line.client.to_say = "get";
    EXPECT_TRUE(line.run(1s, [&] { return line.server.heard == "get"; }));
    size_t sent = 0;
    std::string left = data;
    // The client's user reads nothing for a while.
    for (int i = 0; i < 3000; ++i) {
        while (!left.empty() && line.server.delivery.has_room()) {
            const size_t size = std::min<size_t>(left.size(), 32768);
            line.server.delivery.write(as_bytes(left).first(size));
            left.erase(0, size);
        }
        line.now += 1ms;
        const auto to = [&](Line::End& end) {
            return [&](const SegmentHead& head, Bytes payload, bool) {
                ++sent;
                end.delivery.take(head, Buffer::copy_of(payload), line.now);
            };
        };
        line.server.delivery.send_due(line.now, to(line.client));
        line.client.delivery.send_due(line.now, to(line.server));
    }
    EXPECT_EQ(line.client.inbox.size(), 4096);
    EXPECT_LT(sent, 12'000);  // nobody sends what has no room
    line.server.to_say = left;
    EXPECT_TRUE(line.run(3s, [&] { return line.client.heard.size() == data.size(); }));
    EXPECT_TRUE(line.client.heard == data);
}

// A connection that isn't made within five seconds counts as failed.
TEST(Delivery, OpensInTimeWhereMuchGetsLost) {
    int late = 0;
    for (unsigned seed = 0; seed < 2000; ++seed) {
        Line line({.loss = 0.1});
        line.random.seed(seed);
        line.client.to_say = "get";
        line.run(5s, [&] {
            if (line.server.heard == "get")
                line.server.to_say = std::exchange(line.server.heard, {});
            return line.client.heard == "get";
        });
        late += line.client.heard != "get";
    }
    EXPECT_LT(late, 5);
}

TEST(Delivery, GivesUpAPeerThatIsSilent) {
    Line line({});
    line.client.to_say = "get";
    line.drops = [](const SegmentHead&) { return true; };
    EXPECT_TRUE(line.run(61s, [&] { return line.client.delivery.is_over(); }));
    EXPECT_GE(line.now.time_since_epoch() - 1h, 60s);
    EXPECT_FALSE(line.client.delivery.is_complete());
}

}  // namespace
}  // namespace torvale::mieru
