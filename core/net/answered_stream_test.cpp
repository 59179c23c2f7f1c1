#include "net/answered_stream.h"

#include <gtest/gtest.h>

#include "net/pipe.h"
#include "net/testing.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

TEST(AnsweredStream, GivesUpAnAnswerThatStopsHalfway) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        auto [client, server] = make_pipe();
        const auto read_answer = [](Bytes bytes) -> Result<std::optional<size_t>> {
            return bytes.size() < 3 ? std::nullopt : std::optional<size_t>(3);
        };
        AnsweredStream stream(read_answer, std::move(client), AnsweredStream::Tells::Nothing,
                              AnsweredStream::Patience{10s, "too late"});
        testing::must(co_await server->write(as_bytes("ab")));
        EXPECT_EQ((co_await timeout(1min, stream.wait_for_answer())).error().text(), "too late");
        EXPECT_EQ((co_await timeout(1min, stream.read())).error().text(), "too late");
    }());
}

}  // namespace
}  // namespace torvale
