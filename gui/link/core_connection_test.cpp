/*
 * Runs a connection and its streams against a fake core and compares the messages that the fake
 * has received, mostly text for text. Each test gets its connection from `connect`, then awaits
 * calls or frames. The start has already used an id, so the expected requests count from 2.
 */
#include "link/core_connection.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "async/race.h"
#include "ipc/proxies.h"
#include "ipc/stats.h"
#include "link/core_stream.h"
#include "link/testing.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using testing::FakeCore;
using testing::run_virtual;

Task<std::shared_ptr<CoreConnection>> connect(TaskScope scope, std::shared_ptr<FakeCore> fake) {
    const auto started = co_await std::make_shared<Core>(scope, fake)->start();
    // Without this the messages of the start would be counted among those that the tests compare.
    fake->messages.clear();
    co_return started->session->connection;
}

TEST(CoreConnection, TellsTheCoreWhichAnswersNobodyWaitsFor) {
    run_virtual([](TaskScope scope) -> Task<> {
        const auto fake = std::make_shared<FakeCore>(scope);
        const auto core = co_await connect(scope, fake);
        fake->answer<ipc::DelayTest>([](auto params) -> Task<ipc::ApiResult<ipc::DelayResult>> {
            co_await sleep(std::chrono::seconds(*params.timeout));
            co_return ipc::DelayResult{.value = 42};
        });
        // The answer takes 5 s and the limit is 4 s, so the call fails by itself and its request,
        // id 2, is cancelled.
        const auto late = co_await core->call<ipc::DelayTest>({.timeout = 5}, 4s);
        EXPECT_EQ(late.error().kind, ErrorKind::TimedOut);
        (void)co_await timeout(1s, core->call<ipc::DelayTest>({.timeout = 5}));
        EXPECT_EQ((co_await core->call<ipc::DelayTest>({.timeout = 5}))->value, 42);
        // The second call is dropped from outside after 1 s and cancelled as id 3. The third is
        // answered within the default limit of three minutes, so no cancel follows it.
        EXPECT_THAT(fake->messages,
                    ElementsAre(EndsWith(R"("timeout":5}})"),
                                R"({"jsonrpc":"2.0","method":"$/cancel","params":{"id":2}})",
                                EndsWith(R"("timeout":5}})"),
                                R"({"jsonrpc":"2.0","method":"$/cancel","params":{"id":3}})",
                                EndsWith(R"("timeout":5}})")));
    });
}

TEST(CoreConnection, TellsRefusalsFromTheRest) {
    run_virtual([](TaskScope scope) -> Task<> {
        const auto fake = std::make_shared<FakeCore>(scope);
        // Set before `connect`, since the hello is exchanged there and brings the size limit for
        // later calls.
        fake->answer<ipc::CoreHello>(
            [](auto) { return ipc::HelloResult{.limits = {.max_message = 1000}}; });
        const auto core = co_await connect(scope, fake);
        fake->answer<ipc::EngineStart>([](auto) { return fail(ipc::ApiError::cancelled()); });
        const auto refused = co_await core->call<ipc::EngineStart>();
        EXPECT_TRUE(refused.error().find<CoreRefusal>());
        const auto unreadable = co_await core->call<ipc::CoreCapabilities>();
        EXPECT_EQ(unreadable.error().kind, ErrorKind::InvalidData);
        // The proxy text alone has 1000 characters, so the JSON around it takes the message beyond
        // the limit. The call fails on this side, and the count below stays at two.
        const auto long_one =
            co_await core->call<ipc::DelayTest>({.proxy = std::string(1000, 'x')});
        EXPECT_EQ(long_one.error().kind, ErrorKind::InvalidInput);
        EXPECT_EQ(fake->messages.size(), 2u);
    });
}

TEST(CoreStream, GivesCreditAsFramesAreTaken) {
    run_virtual([](TaskScope scope) -> Task<> {
        const auto fake = std::make_shared<FakeCore>(scope);
        const auto core = co_await connect(scope, fake);
        fake->set_snapshot<ipc::EngineState>({.state = ipc::EngineStatus::State::Running});
        {
            CoreStream<ipc::EngineState> states(core);
            const auto first = co_await states.next();
            EXPECT_EQ(first->snapshot->state, ipc::EngineStatus::State::Running);
            for (int i = 0; i < 4; ++i)
                fake->send<ipc::EngineState>({.state = ipc::EngineStatus::State::Failed});
            // This fifth event carries two items. The one that can't be read is logged and left
            // out, so its frame too has one item.
            fake->send("engine.state",
                       {.data = {{{R"({"state":"odd"})"}, {R"({"state":"failed"})"}}}});
            co_await sleep(1s);
            // These are the subscribing call and the first credit of 4; nothing more is granted
            // while frames lie untaken.
            EXPECT_EQ(fake->messages.size(), 2u);
            for (int i = 0; i < 5; ++i)
                EXPECT_EQ((co_await states.next())->items.size(), 1u);
            EXPECT_FALSE(co_await timeout(1s, states.next()));
        }
        co_await sleep(1s);
        // Credit goes back after the second and the fourth event; the fifth alone doesn't reach
        // the refill of 2. The cancel comes from the stream's destructor.
        EXPECT_THAT(
            fake->messages,
            ElementsAre(R"({"jsonrpc":"2.0","id":2,"method":"engine.state","params":{"credit":0}})",
                        R"({"jsonrpc":"2.0","method":"$/credit","params":{"sub":1,"n":4}})",
                        R"({"jsonrpc":"2.0","method":"$/credit","params":{"sub":1,"n":2}})",
                        R"({"jsonrpc":"2.0","method":"$/credit","params":{"sub":1,"n":2}})",
                        R"({"jsonrpc":"2.0","method":"$/cancel","params":{"id":2}})"));
    });
}

TEST(CoreStream, BeginsAnewWhenTooMuchWasLost) {
    run_virtual([](TaskScope scope) -> Task<> {
        const auto fake = std::make_shared<FakeCore>(scope);
        const auto core = co_await connect(scope, fake);
        CoreStream<ipc::LogWatch> log(core);
        EXPECT_FALSE((co_await log.next())->is_anew);
        fake->send<ipc::LogWatch>({.text = "before"});
        fake->send("log.watch", {.resync = true});
        EXPECT_EQ((co_await log.next())->items[0].text, "before");
        // After the resync `next` pauses for 50 ms before it subscribes again. This call is
        // dropped 1 ms earlier, and the following one must still report that it begins anew.
        EXPECT_FALSE(co_await timeout(49ms, log.next()));
        EXPECT_TRUE((co_await log.next())->is_anew);
        fake->send<ipc::LogWatch>({.text = "after"});
        const auto frame = co_await log.next();
        EXPECT_EQ(frame->items[0].text, "after");
        EXPECT_FALSE(frame->is_anew);

        fake->die();
        EXPECT_EQ((co_await log.next()).error().kind, ErrorKind::NotConnected);
    });
}

}  // namespace
}  // namespace torvale
