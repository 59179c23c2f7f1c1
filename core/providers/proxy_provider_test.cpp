/*
 * Drives a ProxyProvider through updates with a scripted fetcher and a temporary home, and looks
 * at its entries, its errors and the times at which it fetched. Fixture::load() builds a provider
 * from the same home and budget each time, so a second call plays a restart of the program. The
 * tests of waiting run on virtual time, where hours pass without a real wait.
 */
#include "providers/proxy_provider.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/thread_time.h"
#include "net/testing.h"
#include "outbound/health_check.h"
#include "outbound/testing.h"
#include "providers/testing.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using testing::must;
using testing::ScriptedFetcher;
using testing::UpdateLog;

struct Fixture : testing::TemporaryHome {
    std::shared_ptr<ScriptedFetcher> fetcher = std::make_shared<ScriptedFetcher>();
    std::shared_ptr<UpdateLog> reports = std::make_shared<UpdateLog>();
    ProxyProviderConfig config{.name = "sub", .source = ProviderFetch{.url = "http://a/"}};
    std::function<void()> changed;
    std::shared_ptr<FileOrigins> origins = std::make_shared<FileOrigins>();
    std::shared_ptr<NodeBudget> budget = std::make_shared<NodeBudget>();

    // The config is built by hand, so the match-all pattern that read_proxy_providers() makes of
    // an empty filter has to be added here.
    Fixture() { config.filter_patterns.push_back(must(Pattern::compile(""))); }

    std::shared_ptr<ProxyProvider> load() const {
        return std::make_shared<ProxyProvider>(
            must(load_provider(config, *home, budget)),
            ProxyProvider::Services{home, fetcher, reports, changed, origins},
            testing::plain_supplies());
    }
    static std::string names(const ProxyProvider& provider) {
        std::string text;
        for (const EntryPtr& entry : provider.entries())
            text += entry->name + " ";
        return text;
    }
};

constexpr const char* kOne = "proxies: [{name: one, type: direct}]";
constexpr const char* kTwo = "proxies: [{name: one, type: direct}, {name: two, type: direct}]";

TEST(ProxyProvider, KeepsWhatWorksAndSurvivesARestart) {
    Runtime().run([]() -> Task<> {
        Fixture f;
        auto provider = f.load();
        f.fetcher->response.headers = {{"subscription-userinfo", "upload=1; total=1.5e2;x=y"}};
        f.fetcher->body = kOne;
        must(co_await provider->update());
        // The same body again is reported as `unchanged` and installs nothing, so version() stays
        // at 1.
        must(co_await provider->update());
        EXPECT_EQ(f.names(*provider), "one ");
        EXPECT_EQ(provider->version(), 1);
        EXPECT_EQ(f.reports->seen,
                  (std::vector<std::string>{"updating", "updated", "updating", "unchanged"}));

        // The first body has no list. The second breaks off inside an entry, and then even the
        // whole node `two` before it isn't taken.
        for (const char* broken :
             {"proxies: 5", "proxies:\n- {name: two, type: direct}\n- {name: t"}) {
            f.fetcher->body = broken;
            EXPECT_FALSE(co_await provider->update());
        }
        f.fetcher->body = kTwo;
        f.fetcher->response.status = 404;
        EXPECT_EQ((co_await provider->update()).error().text(), "404 Not Found");
        f.fetcher->error = Error(ErrorKind::ConnectionReset);
        EXPECT_FALSE(co_await provider->update());
        EXPECT_EQ(f.names(*provider), "one ");

        // Reads what the last good update left on disk. In the header 1.5e2 gives 150, and the
        // unknown x=y is passed over.
        const auto again = f.load();
        EXPECT_EQ(f.names(*again), "one ");
        EXPECT_EQ(again->subscription(), (SubscriptionInfo{.upload = 1, .total = 150}));
    }());
}

// Guards the handing over of health in install(): 3000 nodes with 16 URLs each have 48000 results
// when the last update comes.
TEST(ProxyProvider, TakesNoLongerForNodesThatWereTestedOften) {
    Runtime().run([]() -> Task<> {
        constexpr int kNodes = 3000, kUrls = 16;
        Fixture f;
        const auto provider = f.load();
        // It outlives its calls. NOLINTNEXTLINE(*-avoid-capturing-lambda-coroutines)
        const auto time_to_update = [&f, &provider](int version) -> Task<std::chrono::nanoseconds> {
            // The number in a YAML comment makes each body differ, or the update would end as
            // `unchanged`.
            f.fetcher->body = fmt::format("# {}\nproxies:\n", version);
            for (int i = 0; i < kNodes; ++i)
                f.fetcher->body += fmt::format("- {{name: '{}', type: direct}}\n", i);
            const auto begun = thread_time();
            must(co_await provider->update());
            co_return thread_time() - begun;
        };
        (void)co_await time_to_update(0);
        // The round before had no earlier entries to take over from, so this one is the measure of
        // an ordinary update.
        const auto usual = co_await time_to_update(1);
        for (const EntryPtr& entry : provider->entries())
            for (int i = 0; i < kUrls; ++i)
                entry->health.record(std::to_string(i), Health::Measured{1ms}, true);
        provider->entries().back()->was_used = true;
        const auto tested = co_await time_to_update(2);
        EXPECT_LT(tested, 15 * usual);
        EXPECT_EQ(provider->entries().back()->health.last_delay("7"), 1);
        EXPECT_TRUE(provider->entries().back()->was_used);
    }());
}

// As in subscriptions, where one bad link must not take a thousand good ones away.
TEST(ProxyProvider, LeavesOutBrokenNodesOnly) {
    Runtime().run([]() -> Task<> {
        Fixture f;
        const auto provider = f.load();
        f.fetcher->body = "vless://u@a:1?security=reality&pbk=x#bad\nsocks5://a:1#good";
        must(co_await provider->update());
        EXPECT_EQ(f.names(*provider), "bad good ");
        EXPECT_EQ(provider->find("bad")->unsupported()->reason, "invalid REALITY public key");
        EXPECT_TRUE(provider->find("good")->outbound());
        // Beside a good node the bad link was only marked; alone it fails the whole update.
        f.fetcher->body = "vless://u@a:1?security=reality&pbk=x#bad";
        EXPECT_EQ((co_await provider->update()).error().text(),
                  "proxy 0: invalid REALITY public key");
    }());
}

TEST(ProxyProvider, StaysAsItIsWhereTheProfileHasNoRoomForMore) {
    Runtime().run([]() -> Task<> {
        Fixture f;
        const auto provider = f.load();
        f.fetcher->body = kOne;
        must(co_await provider->update());
        // Leaves 5 bytes: enough for `one` with 3, not for `one` and `two` with 6.
        must(f.budget->set("another one", NodeBudget::kMost - 5));
        f.fetcher->body = kTwo;
        EXPECT_EQ((co_await provider->update()).error().text(),
                  "length limit exceeded (limit 268435456 bytes)");
        EXPECT_EQ(f.names(*provider), "one ");
        EXPECT_EQ(f.names(*f.load()), "one ");
        // The setting adds 4 bytes to the node's 3, which is over the 5 left, so even the stored
        // node isn't loaded.
        f.config.override.up = "1000";  // is written into each node
        EXPECT_EQ(f.names(*f.load()), "");
    }());
}

TEST(ProxyProvider, LeavesOutNodesWithEndlessNames) {
    Runtime().run([]() -> Task<> {
        Fixture f;
        // Each rule makes a matching name 8 times as long: `one` would grow from 3 bytes to 24,
        // 192, 1536 and 12288, past the limit of 4096 at the fourth of six rules. `two` doesn't
        // begin with an o and stays as it is.
        for (int i = 0; i < 6; ++i)
            f.config.override.proxy_names.push_back(
                {must(Pattern::compile("^o.*$")), "$&$&$&$&$&$&$&$&"});
        const auto provider = f.load();
        f.fetcher->body = kTwo;
        must(co_await provider->update());
        const Entry& first = *provider->entries().at(0);
        EXPECT_LT(first.name.size(), 5000u);
        EXPECT_EQ(first.unsupported()->reason, "its name has more than 4096 bytes");
        EXPECT_TRUE(provider->find("two")->outbound());
    }());
}

TEST(ProxyProvider, WaitsLongerAfterEachFailure) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        Fixture f;
        f.config.interval = 60;
        f.fetcher->error = Error(ErrorKind::ConnectionReset);
        const auto provider = f.load();
        (void)co_await timeout(200s, provider->keep_up_to_date());
        // The waits are 10, 20, 40 and then 60 seconds: they double until the interval caps them.
        EXPECT_EQ(f.fetcher->asked, (std::vector<int64_t>{0, 10, 30, 70, 130, 190}));
        f.fetcher->error.reset();
        f.fetcher->body = kOne;
        f.fetcher->asked.clear();
        (void)co_await timeout(150s, provider->keep_up_to_date());
        // Begins at 200, where the first run was cut off. After a success the interval of 60 holds
        // again.
        EXPECT_EQ(f.fetcher->asked, (std::vector<int64_t>{200, 260, 320}));
    }());
}

TEST(ProxyProvider, FetchesAnewWhatGrewOldWhileTheComputerSlept) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        Fixture f;
        f.config.interval = 3600;
        f.fetcher->body = kOne;
        const auto sleep_and_wake = []() -> Task<> {
            co_await sleep(30s);
            // Moves the wall clock alone, as when a computer sleeps; the loop's own time doesn't
            // see the 2 hours.
            const_cast<VirtualTime*>(Clock::replaced_by)->wall += 2h;
            co_await sleep(2min);
        };
        const auto provider = f.load();
        (void)co_await race(provider->keep_up_to_date(), sleep_and_wake());
        // By the loop's time the next fetch would be due at 3600. It comes at 60, as by the wall
        // clock the nodes are more than an hour old.
        EXPECT_EQ(f.fetcher->asked, (std::vector<int64_t>{0, 60}));
    }());
}

TEST(ProxyProvider, FetchesAnewFromAnotherUrl) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        Fixture f;
        const auto run = [](Fixture* f, std::string url) -> Task<std::string> {
            // The path is the same for both URLs, so the second finds the nodes of the first on
            // disk.
            f->config.source = ProviderFetch{.url = std::move(url), .path = "sub.yaml"};
            const auto provider = f->load();
            (void)co_await timeout(15s, provider->keep_up_to_date());
            co_return f->names(*provider);
        };
        f.fetcher->body = kOne;
        EXPECT_EQ(co_await run(&f, "http://a/"), "one ");
        f.fetcher->body = kTwo;
        // The file still belongs to this URL, and an interval of 0 asks for no updates, so nothing
        // is fetched and kTwo isn't seen.
        EXPECT_EQ(co_await run(&f, "http://a/"), "one ");
        f.fetcher->error = Error(ErrorKind::ConnectionReset);
        // The new URL is tried at once and again after 10 seconds, within the 15 of the run. Both
        // fail, and the old nodes stay in use.
        EXPECT_EQ(co_await run(&f, "http://b/"), "one ");
        f.fetcher->error.reset();
        // The first round fetches; the second finds a file that is already from this URL. With the
        // two failures that makes three requests to b.
        for (int i = 0; i < 2; ++i)
            EXPECT_EQ(co_await run(&f, "http://b/"), "one two ");
        EXPECT_EQ(f.fetcher->urls,
                  (std::vector<std::string>{"http://a/", "http://b/", "http://b/", "http://b/"}));
    }());
}

TEST(ProxyProvider, FollowsItsFile) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        Fixture f;
        f.config.source = ProxyProviderConfig::File{"nodes.yaml"};
        f.write("nodes.yaml", kOne);
        const auto provider = f.load();
        // The file is read while the provider is loaded, ahead of any update.
        EXPECT_EQ(f.names(*provider), "one ");
        must(co_await provider->update());
        EXPECT_EQ(provider->updated_at(), Clock::wall());
        const auto change = [](const Fixture* f) -> Task<> {
            co_await sleep(5s);
            // Written while the provider watches, which then has 5 seconds to notice before the
            // race ends.
            f->write("nodes.yaml", kTwo);
            co_await sleep(5s);
        };
        (void)co_await race(provider->keep_up_to_date(), change(&f));
        EXPECT_EQ(f.names(*provider), "one two ");

        f.config.source = ProxyProviderConfig::File{"missing.yaml"};
        f.reports->seen.clear();
        (void)co_await timeout(5s, f.load()->keep_up_to_date());
        // A missing file is reported once in these 5 seconds, not over and over.
        EXPECT_EQ(f.reports->seen,
                  (std::vector<std::string>{"updating", "failed No such file or directory"}));

        // What changes while it is being read isn't missed.
        f.changed = [&f] { f.write("missing.yaml", kTwo); };
        // `changed` has to be set before load(), which passes it on. The file is still missing
        // here, so the nodes can only come from the watching below.
        const auto late = f.load();
        f.write("missing.yaml", kOne);
        (void)co_await timeout(5s, late->keep_up_to_date());
        EXPECT_EQ(f.names(*late), "one two ");
    }());
}

}  // namespace
}  // namespace torvale
