#include "net/pipe.h"

#include <gtest/gtest.h>

#include "async/race.h"
#include "net/testing.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using namespace testing;

TEST(Pipe, HoldsTheWriterBackAndTellsHowItEnded) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        auto [a, b] = make_pipe();
        const std::string text(Buffer::kStreamRead, 'x');
        must(co_await a->write(as_bytes(text)));
        EXPECT_EQ((co_await timeout(1h, a->write(as_bytes("y")))).error().kind,
                  ErrorKind::TimedOut);
        EXPECT_TRUE(co_await read_all(b.get(), text.size()) == text);

        must(co_await b->write(as_bytes("last")));
        must(co_await b->shutdown());
        b.reset();
        EXPECT_EQ(co_await read_all(a.get()), "last");
        EXPECT_EQ((co_await a->write(as_bytes("y"))).error().kind, ErrorKind::BrokenPipe);

        auto [c, d] = make_pipe();
        must(co_await d->write(as_bytes("half")));
        co_await d->break_off(0s);
        EXPECT_EQ(co_await read_all(c.get(), 4), "half");
        EXPECT_EQ((co_await c->read()).error().kind, ErrorKind::ConnectionReset);
    }());
}

}  // namespace
}  // namespace torvale
