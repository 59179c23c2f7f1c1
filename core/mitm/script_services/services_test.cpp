/*
 * Tests the script store, the fetching host, the running of user scripts and the JSON that passes
 * to and from them. Where a runtime uses virtual time, hours of sleep cost nothing and waits can
 * be compared exactly. Fetches go to a web inside the process whose plain replies echo the
 * request, so one string shows all that was sent. Script runs are seen through a fake host's
 * store, through their output or through log lines.
 */
#include <fmt/ranges.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "async/race.h"
#include "async/runtime.h"
#include "base/percent.h"
#include "http/testing.h"
#include "log/log_watch.h"
#include "mitm/script_services/answers.h"
#include "mitm/script_services/host.h"
#include "mitm/script_services/user_scripts.h"
#include "mitm/scripts/testing.h"
#include "platform/testing.h"

namespace torvale::mitm {
namespace {

using namespace std::chrono_literals;
using ::testing::HasSubstr;

// Takes the loop that is running, so it is called from within a coroutine or from what one
// constructs. Each call gets a tracker and a token of its own.
TaskScope scope_here() {
    return {Loop::here(), std::make_shared<TaskTracker>(), Token()};
}

TEST(ScriptStore, SavesByItselfAndTriesAgain) {
    const torvale::testing::TemporaryFolder folder;
    Runtime(0, Loop::Time::Virtual).run([](std::shared_ptr<const Home> home) -> Task<> {
        const std::string path = "mitm/store.json";
        auto store = std::make_shared<ScriptStore>(scope_here(), home);
        EXPECT_FALSE(store->write("early", "1"));  // as nobody has opened it
        co_await store->open();
        EXPECT_TRUE(store->write("a", "1"));
        EXPECT_TRUE(store->write("b", "2"));
        EXPECT_TRUE(store->write("b", std::nullopt));
        // 8 MiB is more than the store takes. The file read below shows that the refusal left the
        // other keys alone.
        EXPECT_FALSE(store->write("c", std::string(8 << 20, 'x')));
        // Nothing asks for saving, so the file must appear by itself. The key b was written and
        // removed before that and leaves no trace.
        co_await sleep(1s);
        EXPECT_EQ(home->read(path.c_str()), R"({"a":"1"})");

        // Something is in the way, and goes away later.
        EXPECT_TRUE(home->remove_file(path.c_str()));
        // A folder with a child stands where the file belongs, so no file can be opened at that
        // path or renamed onto it.
        std::filesystem::create_directories(home->path() + "/" + path + "/x");
        EXPECT_TRUE(store->write("a", "2"));
        co_await sleep(10s);
        EXPECT_TRUE(home->remove_tree(path.c_str()));
        // No write happens in between, so the new value can reach the file only if the store tries
        // again by itself.
        co_await sleep(2min);
        EXPECT_EQ(home->read(path.c_str()), R"({"a":"2"})");

        EXPECT_TRUE(store->write("a", "3"));
        // There is no sleep after the write, so closing has to save what is pending. The second
        // store then knows only what the file holds.
        co_await store->close();
        store = std::make_shared<ScriptStore>(scope_here(), home);
        co_await store->open();
        EXPECT_EQ(store->read("a"), "3");
        EXPECT_EQ(store->read("b"), std::nullopt);
    }(*Home::open(folder.path)));
}

// Gives back what it was asked. "/302/there" leads on to "there", "/hop/3" three times.
Task<http::Reply> answer(http::Request* request) {
    const std::string path = request->head.target;
    http::Reply reply;
    if (path.starts_with("/30")) {
        // Characters 1 to 3 are the status and the rest is the location: "/307//other/there" gives
        // 307 and "//other/there", which names another host.
        reply.status = uint16_t(std::stoi(path.substr(1, 3)));
        // Decoded, so that the header carries raw UTF-8 and the client has to encode it again: the
        // é comes back as %C3%A9.
        reply.headers.add("Location", percent_decode(path.substr(4)));
    } else if (path.starts_with("/hop/") && path != "/hop/0") {
        reply.status = 302;
        // Counts down to "/hop/0", which is echoed, so "/hop/20" takes exactly the 20 redirects
        // allowed and "/hop/21" one too many.
        reply.headers.add("Location", "/hop/" + std::to_string(std::stoi(path.substr(5)) - 1));
    } else if (path == "/large") {
        reply.body = std::string(3 << 20, 'x');
    } else if (path == "/slow") {
        // Outlasts both the default limit and the one that a case sets.
        co_await sleep(1h);
    } else if (path == "/gzip") {
        // In capitals, as the coding has to be recognised whatever its case.
        reply.headers.add("Content-Encoding", "GZIP");
        reply.headers.add("Set-Cookie", "a=1");
        reply.headers.add("Set-Cookie", "b=2");
        constexpr uint8_t kPacked[] = {0x1f, 0x8b, 8,    0,    0,    0,    0,    0,    0,
                                       3,    0xcb, 0x48, 0xcd, 0xc9, 0xc9, 0x07, 0x00, 0x86,
                                       0xa6, 0x10, 0x36, 5,    0,    0,    0};
        reply.body = as_text(kPacked);
    } else {
        // Headers are echoed in the order in which they came, so the expected strings also pin
        // down their order and which ones are missing.
        reply.body = request->head.method + " " + path;
        for (const auto [name, value] : request->head.headers)
            reply.body.append("|").append(name).append("=").append(value);
        const auto body = co_await request->body.read();
        reply.body.append("|").append(as_text(body->data()));
    }
    co_return reply;
}

// The servers, as long as they are asked for a script.
struct ScriptWeb final : TunnelDialer {
    http::testing::Web web{scope_here(), answer};

    bool has_outbound(std::string_view) const override { return true; }
    Task<Result<TunnelStream>> dial_tcp(TunnelDial dial) override {
        // Fails if a connection reaches the web without the mark that the host's tunnel sets.
        EXPECT_TRUE(dial.for_script);
        return web.dial_tcp(std::move(dial));
    }
    Task<Result<std::unique_ptr<PacketSession>>> open_udp(TunnelDial) override {
        return fail(ErrorKind::Unsupported);
    }
};

struct Case {
    ScriptRequest request;
    std::string answer;  // its status and body, or the error
};

TEST(ScriptHost, AsksServersAsScriptsExpect) {
    // The false length of 77 must give way to the real 4, and the name with a space and the value
    // with a line break must vanish. Naming "br" keeps the host from offering gzip.
    http::Headers headers;
    for (const auto& [name, value] :
         std::initializer_list<std::pair<const char*, const char*>>{{"Host", "called"},
                                                                    {"Cookie", "c"},
                                                                    {"Content-Type", "t"},
                                                                    {"Content-Length", "77"},
                                                                    {"Bad Name", "x"},
                                                                    {"Bad-Value", "x\ny"},
                                                                    {"User-Agent", "u"},
                                                                    {"Accept-Encoding", "br"}})
        headers.add(name, value);
    const auto ask = [&](std::string method, std::string path) {
        return ScriptRequest{.method = std::move(method),
                             .url = "http://host" + path,
                             .headers = headers,
                             .body = "text",
                             .most = 1000};
    };
    // Sends no headers of its own, so the host's offer of gzip shows up in the echo.
    const auto get = [](std::string url) {
        return ScriptRequest{.method = "GET", .url = std::move(url), .most = 100};
    };
    // The headers that stay the same between Host, which comes first, and the length, which
    // follows if there is a body.
    const std::string sent = "|Cookie=c|Content-Type=t|User-Agent=u|Accept-Encoding=br";
    ScriptRequest stays = get("http://host/302/there");
    // The redirect is then the answer itself: status 302 and an empty body, not an error.
    stays.follows_redirects = false;
    // There is no room for it, but for what is shorter than a megabyte.
    ScriptRequest large = get("http://host/large");
    large.most = 10'000'000;
    ScriptRequest shorter = get("http://host/" + std::string(2000, 'x'));
    shorter.most = large.most;
    ScriptRequest hurried = get("http://host/slow");
    // In milliseconds.
    hurried.timeout = 100;

    // A 302 turns POST into GET and drops the body with its Content-Type, whereas PUT keeps both.
    // The 307 to another host keeps method and body but loses the Cookie, the Content-Type and the
    // Host that the script chose. The path of 100 letters is echoed after "GET /", so the body is
    // longer than the 100 bytes allowed.
    const Case cases[] = {
        {ask("POST", "/there"), "200 POST /there|Host=called" + sent + "|Content-Length=4|text"},
        {ask("PUT", "/302/there"), "200 PUT /there|Host=called" + sent + "|Content-Length=4|text"},
        {ask("POST", "/302/there"),
         "200 GET /there|Host=called|Cookie=c|User-Agent=u|Accept-Encoding=br|"},
        {ask("PUT", "/307//other/there"),
         "200 PUT /there|Host=other|User-Agent=u|Accept-Encoding=br|Content-Length=4|text"},
        {stays, "302 "},
        {get("http://host/gzip"), "200 hello"},
        {get("http://host/302/caf\xc3\xa9"), "200 GET /caf%C3%A9|Host=host|Accept-Encoding=gzip|"},
        {get("http://host/hop/20"), "200 GET /hop/0|Host=host|Accept-Encoding=gzip|"},
        {get("http://host/hop/21"), "stopped after 20 redirects"},
        {get("http://host/" + std::string(100, 'x')),
         "the response exceeds its 100-byte limit or the MITM memory budget is full"},
        {large, "the response exceeds its 10000000-byte limit or the MITM memory budget is full"},
        {shorter, "200 GET /" + std::string(2000, 'x') + "|Host=host|Accept-Encoding=gzip|"},
        {get("http://host/slow"), "the request timed out"},
        {hurried, "the request timed out"},
        {get("ftp://host/"), "not an http or https URL"},
        {get("http://host/302ftp://host/"), "not an http or https URL"},
        {get("http://host/302http://host:x/"), "invalid redirect location: invalid port number"},
        {get("/there"), "invalid URL: relative URL without a base"},
        {ask("a b", "/"), "invalid HTTP method"},
    };
    // Each case has its own loop, pool and web, so no permit, connection or elapsed time carries
    // over to the next.
    for (const Case& test : cases)
        Runtime(0, Loop::Time::Virtual).run([](const Case* test) -> Task<> {
            // The 3 MiB body is below its limit of 10,000,000 bytes, so it is this small pool that
            // stops it. The echo of 2000 letters exceeds the pool too, yet passes because it is
            // shorter than a megabyte.
            CoreScriptHost host(nullptr, nullptr, std::make_shared<BodyPool>(2000),
                                [] { return http::Client::Security(); });
            ScriptRequest request = test->request;
            // Made here and not with the cases, because its web takes the loop that is running.
            request.tunnel = std::make_shared<ScriptWeb>();
            const auto start = Clock::now();
            const auto got = co_await host.fetch(std::move(request));
            EXPECT_EQ(got ? std::to_string(got->status) + " " + got->body : got.error().text(),
                      test->answer);
            // On virtual time the wait is exactly the limit: 100 ms if the case sets it, or else
            // the default of 5 s.
            if (test->request.url.ends_with("/slow"))
                EXPECT_EQ(Clock::now() - start, test->request.timeout ? 100ms : 5s);
            // Both cookies must survive as lines of their own, and the headers that described the
            // packed body must be gone.
            if (test->request.url.ends_with("/gzip")) {
                std::string lines;
                got->headers.write_to(lines);
                EXPECT_THAT(lines, HasSubstr("Set-Cookie: a=1\r\nSet-Cookie: b=2\r\n"));
                EXPECT_FALSE(got->headers.has("Content-Encoding") ||
                             got->headers.has("Content-Length"));
            }
        }(&test));
}

// Makes each outcome distinct: addresses are followed by the ttl if there is one, servers begin
// with "@", a pass is empty and an error is its own text.
std::string text_of(const Result<DnsScriptAnswer>& answer) {
    if (!answer) return answer.error().text();
    std::string text;
    if (const auto* found = std::get_if<ScriptAddresses>(&*answer)) {
        for (const IpAddress& ip : found->addresses)
            text += ip.text() + " ";
        if (found->ttl) text += std::to_string(found->ttl->count());
    } else if (const auto* asked = std::get_if<ScriptServers>(&*answer)) {
        for (const SocketAddress& server : asked->servers)
            text += "@" + server.text() + " ";
    }
    return text;
}

struct TestScripts {
    std::shared_ptr<testing::FakeScriptHost> host = std::make_shared<testing::FakeScriptHost>();
    // Built from the host, which must therefore be declared before it.
    std::shared_ptr<ScriptRunner> runner =
        std::make_shared<ScriptRunner>(host, with_defaults({}).value());
    std::shared_ptr<UserScripts> scripts = std::make_shared<UserScripts>();

    void install(std::vector<std::pair<Script, std::string>> rules) {
        RuleLists lists;
        for (auto& [script, source] : rules)
            lists.scripts.push_back(
                {{std::move(script), ""}, std::make_shared<const std::string>(std::move(source))});
        auto engine = std::make_shared<Engine>();
        engine->rules = RuleIndex(std::move(lists));
        // The engine is new each time, but the runner and its host stay, so values that scripts
        // stored outlast a reload.
        scripts->replace(std::make_shared<const Running>(
            Running{.engine = std::move(engine), .scripts = runner, .scope = scope_here()}));
    }
    std::string stored(const std::string& key) { return host->store[key]; }

    // Its lines, its result and its error.
    Task<std::string> run_now(std::string name) {
        const auto output = co_await scripts->run_now(std::move(name));
        // The mark means that no run took place. A script that ran out of time still has an
        // output, with the error as its third part.
        if (!output) co_return "! " + output.error().text();
        co_return fmt::format("{}|{}|{}", fmt::join(output->logs, ","), output->result,
                              output->error);
    }
};

// Polls for up to 3000 times 10 ms, about 30 s, and then checks once more, so that a condition
// that never holds fails the test instead of hanging it.
Task<> until(std::function<bool()> is_so) {
    for (int i = 0; i < 3000 && !is_so(); ++i)
        co_await sleep(10ms);
    EXPECT_TRUE(is_so());
}

TEST(UserScripts, RunAtEventsAtTheirTimesAndWhenAsked) {
    using enum Script::Kind;
    // Appends the event's name to what is stored, so the text shows the order of the events and
    // whether one came twice.
    constexpr const char* kNote =
        "$persistentStore.write(($persistentStore.read('events') || '') + $event.name + ' ', "
        "'events'); $done()";
    Runtime().run([](const char* note) -> Task<> {
        TestScripts test;
        test.scripts->follow_engine(true);
        // The engine is followed, but no rules have been installed yet.
        EXPECT_EQ(co_await test.run_now("job"), "! decryption is off");
        // The clock's six cron fields let it fire each second, well within what the polling
        // allows. "slow" needs 60 s but has 3. Two scripts share the name "twice", and the one
        // with the unreadable cron still counts as a namesake.
        const std::vector<std::pair<Script, std::string>> rules = {
            {{.kind = Event, .name = "starts", .event = "engine-started"}, note},
            {{.kind = Event, .name = "reloads", .event = "profile-reloaded"}, note},
            {{.kind = Cron, .name = "clock", .cron = "* * * * * *"},
             "$persistentStore.write('x', 'clock'); $done()"},
            {{.kind = Generic, .name = "job"},
             "console.log('a'); console.log('b'); $done({by: $trigger})"},
            {{.kind = Generic, .name = "bad"}, "throw new Error('no')"},
            {{.kind = Generic, .name = "slow", .timeout = 3}, "setTimeout(() => $done(), 60000)"},
            {{.kind = Generic, .name = "twice"}, ""},
            {{.kind = Cron, .name = "twice", .cron = "wrong"}, ""},
            {{.kind = Rule, .name = "rule"}, "$done({matched: $request.hostname == 'a.test'})"},
            {{.kind = Dns, .name = "names"},
             "$done($domain == 'a.test' ? {address: '192.0.2.1', ttl: 5} : {address: 'x'})"},
        };
        test.install(rules);
        // Goes up with each install and is 0 again once nothing is installed, as the end of the
        // test checks.
        EXPECT_EQ(test.scripts->generation(), 1u);
        co_await until([&] { return test.stored("events") == "engine-started "; });
        co_await until([&] { return test.stored("clock") == "x"; });
        // The same rules again count as a reload: the other event fires, and "engine-started"
        // isn't noted a second time.
        test.install(rules);
        EXPECT_EQ(test.scripts->generation(), 2u);
        co_await until([&] { return test.stored("events") == "engine-started profile-reloaded "; });

        EXPECT_EQ(co_await test.run_now("job"), R"(a,b|{"by":"button"}|)");
        EXPECT_THAT(co_await test.run_now("bad"), HasSubstr("no"));
        EXPECT_EQ(co_await test.run_now("rule"),
                  "! no cron, event or generic script is named rule");
        EXPECT_EQ(co_await test.run_now("twice"),
                  "! more than one cron, event or generic script is named twice");
        // The second run is turned away while the first is going on, so it finishes first and the
        // result is at index 1.
        auto both = co_await race(test.run_now("slow"), test.run_now("slow"));
        EXPECT_EQ(std::get<1>(both), "||the script is still running");
        // The run that lost the race must no longer count as running, or this one would be turned
        // away too.
        EXPECT_EQ(co_await test.run_now("slow"), "||the script ran out of time");

        EXPECT_TRUE(co_await test.scripts->rule_script_matches("rule", {.host = "a.test"}));
        EXPECT_FALSE(co_await test.scripts->rule_script_matches("rule", {.host = "b.test"}));
        EXPECT_EQ(text_of(co_await test.scripts->dns_script_answer("names", "a.test")),
                  "192.0.2.1 5");
        // One script answers with something that is no address and the other doesn't exist. Both
        // give an empty text, which means a pass and not an error.
        for (const char* script : {"names", "none"})
            EXPECT_EQ(text_of(co_await test.scripts->dns_script_answer(script, "b.test")), "");
        test.scripts->replace(nullptr);
        EXPECT_EQ(test.scripts->generation(), 0u);
    }(kNote));
}

TEST(UserScripts, LeaveTheServersTimeForANameThatTheyDontAnswer) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        TestScripts test;
        test.install({{{.kind = Script::Kind::Dns, .name = "slow"}, "setTimeout(() => {}, 60000)"},
                      {{.kind = Script::Kind::Dns, .name = "own", .timeout = 20},
                       "setTimeout(() => {}, 60000)"}});
        // Neither script calls $done, so each is waited for until its limit: 4 s without a timeout
        // of its own, or else the 20 s it asks for.
        for (const auto& [script, limit] : {std::pair("slow", 4s), {"own", 20s}}) {
            const auto start = Clock::now();
            (void)co_await test.scripts->dns_script_answer(script, "a.test");
            EXPECT_EQ(Clock::now() - start, limit);
        }
    }());
}

TEST(UserScripts, FollowTheEngine) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        using enum Script::Kind;
        TestScripts test;
        test.runner->set_memory_is_short(true);  // each run ends as it begins
        const std::vector<std::pair<Script, std::string>> rules = {
            {{.kind = Event, .name = "start", .event = "engine-started"}, ""},
            {{.kind = Event, .name = "reload", .event = "profile-reloaded"}, ""},
            {{.kind = Event, .name = "network", .event = "network-changed"}, ""},
            {{.kind = Cron, .name = "hourly", .cron = "0 * * * *"}, ""}};
        const auto install = [&] { test.install(rules); };
        const auto engine = [&](bool is_started) { test.scripts->follow_engine(is_started); };
        // Beside each step stand the scripts that run in the hour after it. The sleep is as long
        // as the cron's period, so "hourly" runs once whenever the engine is on and rules are
        // installed. Rules installed before the engine starts run nothing, and telling it twice
        // that the engine is on fires no second start. An install after a removal is a start
        // again, not a reload.
        const std::pair<std::function<void()>, const char*> steps[] = {
            {install, ""},
            {install, ""},
            {[&] { engine(true); }, "start hourly"},
            {[&] { engine(true); }, "hourly"},
            {install, "reload hourly"},
            {[&] { test.scripts->fire("network-changed"); }, "network hourly"},
            {[&] { engine(false); }, ""},
            {[&] { test.scripts->fire("network-changed"); }, ""},
            {[&] { engine(true); }, "start hourly"},
            {[&] { test.scripts->replace(nullptr); }, ""},
            {install, "start hourly"},
        };
        LogWatch log(LogLevel::Info, LogWatch::Scope::Forced);
        for (const auto& [step, runs] : steps) {
            step();
            co_await sleep(1h);
            constexpr std::string_view kRuns = "[MITM] running script ";
            std::vector<std::string> names;
            // Taking the lines also clears them, as the expected runs rely on: those of an earlier
            // step must not show up again.
            for (const LogLine& line : log.take().lines)
                if (line.text.starts_with(kRuns)) names.push_back(line.text.substr(kRuns.size()));
            EXPECT_EQ(fmt::format("{}", fmt::join(names, " ")), runs);
        }
    }());
}

// It may have been wrong when they began to wait.
TEST(UserScripts, KeepTheirTimesWhenTheClockIsSetBack) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        // Only the time of day is changed through this reference; sleeps still last as long as
        // they say.
        auto& now = const_cast<VirtualTime*>(Clock::replaced_by)->wall;
        now = std::chrono::sys_days(2026y / 1 / 5) + 10h + 30min;
        TestScripts test;
        test.scripts->follow_engine(true);
        test.runner->set_memory_is_short(true);  // each run ends as it begins
        test.install({{{.kind = Script::Kind::Cron, .name = "hourly", .cron = "0 * * * *"}, ""}});
        LogWatch log(LogLevel::Info, LogWatch::Scope::Forced);
        const auto count_runs = [&log] {
            return std::ranges::count(log.take().lines, "[MITM] running script hourly",
                                      &LogLine::text);
        };
        // From 10:30 on, two hours take in 11:00 and 12:00.
        co_await sleep(2h);
        EXPECT_EQ(count_runs(), 2);
        // The clock goes from 12:30 to 12:30 of the day before. A script still waiting for 13:00
        // of the first day would not run for another 24 hours.
        now -= 24h;
        co_await sleep(2h);
        EXPECT_EQ(count_runs(), 2);
        // Now 14:29:59. Such a small step must neither repeat a run nor lose one, so 15:00 and
        // 16:00 are the two expected.
        now -= 1s;
        co_await sleep(2h);
        EXPECT_EQ(count_runs(), 2);
    }());
}

TEST(UserScripts, KeepLocalTimeOnJourneysAndWhenSummerTimeEnds) {
    struct Row {
        const char* from;
        const char* to;
        std::chrono::sys_seconds at;  // 90 minutes before the end
        const char* cron;
        int runs;
    };
    // Time zones in POSIX form: the sign counts westwards, so "CET-1" is an hour ahead of UTC, and
    // "M10.5.0/3" is the last Sunday of October at 3:00. The last zone has no summer time.
    const char *const london = "GMT0BST,M3.5.0/1,M10.5.0",
                      *const berlin = "CET-1CEST,M3.5.0,M10.5.0/3", *const tunis = "CET-1";
    // 10:15 UTC, which is 11:15 in London, 12:15 in Berlin and 11:15 in Tunis.
    const auto summer = std::chrono::sys_days(2026y / 7 / 6) + 10h + 15min;
    // Runs are counted from two minutes after `at`, for 90 minutes. In the first row 13:00 in
    // Berlin is 11:00 UTC and falls inside, though 13:00 in London would not. In the second, 13:00
    // in Tunis is 12:00 UTC, too late, and the old 11:00 must not fire. In the third, clocks go
    // back at 1:00 UTC, so 2:30 comes at 0:30 and again at 1:30 UTC, but the script may run only
    // once.
    const Row rows[] = {
        {london, berlin, summer, "0 13 * * *", 1},
        {berlin, tunis, summer, "0 13 * * *", 0},
        {berlin, berlin, std::chrono::sys_days(2026y / 10 / 25) + 15min, "30 2 * * *", 1},
    };
    for (const Row& row : rows) {
        setenv("TZ", row.from, 1);
        Runtime(0, Loop::Time::Virtual).run([](const Row* row) -> Task<> {
            auto& now = const_cast<VirtualTime*>(Clock::replaced_by)->wall;
            now = row->at - std::chrono::days(180);  // the core has run for long
            TestScripts test;
            test.scripts->follow_engine(true);
            test.runner->set_memory_is_short(true);  // each run ends as it begins
            test.install({{{.kind = Script::Kind::Cron, .name = "daily", .cron = row->cron}, ""}});
            // Lets the script begin to wait under the old zone and date before the clock jumps.
            co_await sleep(1min);
            now = row->at;
            co_await sleep(2min);
            setenv("TZ", row->to, 1);
            // Opened only now, so that a run caused by the jump of 180 days isn't counted.
            LogWatch log(LogLevel::Info, LogWatch::Scope::Forced);
            co_await sleep(90min);
            EXPECT_EQ(
                std::ranges::count(log.take().lines, "[MITM] running script daily", &LogLine::text),
                row->runs)
                << row->from << " to " << row->to;
        }(&row));
    }
    // The environment belongs to the whole process, so later tests would otherwise keep the last
    // row's zone.
    unsetenv("TZ");
}

TEST(ScriptAnswers, ShowsRulesWhatIsKnown) {
    // Each key is there even if nothing is known, as null, so scripts can tell the unknown from a
    // misspelled key.
    EXPECT_EQ(to_script({.host = "a.test", .protocol = "TCP", .destination_port = 443}),
              R"({"hostname":"a.test","destPort":443,"protocol":"TCP","sourceIP":null,)"
              R"("sourcePort":null,"listenPort":null,"processPath":null,"userAgent":null,)"
              R"("url":null,"dnsResult":null})");
    // With results at hand, a family without addresses is an empty list and not null.
    EXPECT_THAT(to_script({.source = SocketAddress{*IpAddress::parse("::1"), 7},
                           .dns_result = {{*IpAddress::parse("1.2.3.4")}}}),
                HasSubstr(R"("dnsResult":{"v4Addresses":["1.2.3.4"],"v6Addresses":[]})"));
}

TEST(ScriptAnswers, ReadsWhatScriptsSay) {
    // An address wins over servers beside it. A ttl that is negative or too large is dropped while
    // the addresses stay, and 0.5 is rounded up to 1. An empty list is a pass, but a list with a
    // number in it is an error. "null" is readable JSON without keys and so a pass, whereas empty
    // text can't be read.
    const std::pair<const char*, const char*> cases[] = {
        {R"({"address":"1.2.3.4","servers":["9.9.9.9"],"ttl":60})", "1.2.3.4 60"},
        {R"({"addresses":["1.2.3.4","::1"],"ttl":-1})", "1.2.3.4 ::1 "},
        {R"({"addresses":["1.2.3.4"],"ttl":0.5})", "1.2.3.4 1"},
        {R"({"addresses":["1.2.3.4"],"ttl":1e300})", "1.2.3.4 "},
        {R"({"addresses":[]})", ""},
        {R"({"addresses":[1]})", "an answer that is not an address"},
        {R"({"server":"9.9.9.9"})", "@9.9.9.9:53 "},
        {R"({"servers":["[::1]:5353","::2"]})", "@[::1]:5353 @[::2]:53 "},
        {R"({"servers":["dns.test"]})", "an answer that is not an address"},
        {"{}", ""},
        {"null", ""},
        {"", "$done was given nothing readable"},
    };
    for (const auto& [value, answer] : cases)
        EXPECT_EQ(text_of(read_dns_answer(value)), answer) << value;

    EXPECT_EQ(read_rule_answer(R"({"matched":true})"), true);
    // The text "true" isn't taken for a boolean.
    EXPECT_EQ(read_rule_answer(R"({"matched":"true"})").error().text(),
              "$done has no matched boolean");
}

}  // namespace
}  // namespace torvale::mitm
