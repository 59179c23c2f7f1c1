/*
 * Puts scripts and jq programs through a real ScriptRunner and compares what comes back with
 * expected text. A test sets its limits first; in_loop then starts a Runtime, builds the runner
 * from those limits and awaits the test's coroutine. Inside it, run hands a source to the runner
 * and show flattens the outcome into one line, so that many tests are tables of sources and texts.
 * A fake host answers the scripts in place of the core and keeps the notifications that they post.
 * Several tests also look at the worker processes themselves, which testing::children lists: they
 * count them, kill them or read their state under /proc.
 */
#include "mitm/scripts/runner.h"

#include <gmock/gmock.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <fstream>
#include <set>
#include <sstream>

#include "async/race.h"
#include "async/runtime.h"
#include "mitm/scripts/testing.h"
#include "mitm/scripts/texts.h"

namespace torvale::mitm {
namespace {

// The lambdas stand as long as the loops in which they run.
// NOLINTBEGIN(cppcoreguidelines-avoid-capturing-lambda-coroutines)

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

// Keeps "no headers" apart from "headers, but none in them": the first gives an empty text, the
// second " {}". Repeated names are printed one by one, so the tables also check that they weren't
// merged.
std::string show(const std::optional<http::Headers>& headers) {
    std::string text = headers ? " {" : "";
    if (headers)
        for (const auto [name, value] : *headers)
            text += fmt::format("{}: {};", name, value);
    return text + (headers ? "}" : "");
}

// The order of the parts is fixed, and the expected texts rely on it. An error begins with "! ",
// which a table can tell from success. A status of 0 counts as absent and isn't printed: a 404
// with one trailer gives " 404 then {T: 1;}", and an outcome with nothing set gives an empty text.
std::string show(const Result<ScriptOutcome>& outcome) {
    if (!outcome) return "! " + outcome.error().text();
    std::string text = outcome->aborts ? "abort" : "";
    if (outcome->url) text += " " + *outcome->url;
    if (outcome->status) text += fmt::format(" {}", outcome->status);
    text += show(outcome->headers);
    if (outcome->trailers) text += " then" + show(outcome->trailers);
    // Unlike the status above, that of an answer is printed even when it is 0, since an answer
    // without a usable status is still an answer.
    if (outcome->answer)
        text +=
            fmt::format(" answer {}{}", outcome->answer->status, show(outcome->answer->headers));
    if (outcome->body) text += " '" + *outcome->body + "'";
    return text + outcome->value;
}

// Adds the fields one at a time, so that a name given twice stays as two fields in the order
// given.
http::Headers headers(std::initializer_list<std::pair<std::string, std::string>> fields) {
    http::Headers headers;
    for (const auto& [name, value] : fields)
        headers.add(name, value);
    return headers;
}

std::shared_ptr<const std::string> share(std::string text) {
    return std::make_shared<const std::string>(std::move(text));
}

// Limits have to be changed before in_loop is called, because the runner is built from them there.
// The runner exists only while in_loop runs; the host belongs to the fixture and can still be
// looked at afterwards.
struct ScriptTest : ::testing::Test {
    // What it hands to `$done`, or "! " and why it has failed.
    Task<std::string> run(std::string source, Script rule = {.name = "test"},
                          ScriptCall call = {}) {
        // Applies only to rules that bring no timeout. Tests that are about time set their own,
        // such as the 0.7 in HostileScripts, and it is left alone.
        if (!rule.timeout) rule.timeout = 60;  // where the machine is busy
        co_return show(
            co_await runner->run(std::move(rule), share(std::move(source)), std::move(call)));
    }

    // Builds a new runner at each call, so two calls within one test share no workers. The
    // coroutine gets a pointer to `test`, which is this function's own parameter and so outlives
    // the loop.
    template <class T>
    void in_loop(T test) {
        Runtime runtime;
        runtime.run([](ScriptTest* self, T* test) -> Task<> {
            // The runner expects limits that already have their defaults, so those that the test
            // left unset are filled in here.
            self->runner.emplace(self->host, *with_defaults(self->limits));
            co_await (*test)();
            // The runner belongs to the main loop, so it has to go while the loop still runs and
            // not later with the fixture. HostileScripts counts on this when it looks for leftover
            // processes after in_loop.
            self->runner.reset();
        }(this, &test));
    }

    Limits limits;
    std::shared_ptr<testing::FakeScriptHost> host = std::make_shared<testing::FakeScriptHost>();
    std::optional<ScriptRunner> runner;
};

// The result is in the form that show writes, or is the bare error text in Checks.
struct Case {
    std::string source;
    std::string result;
};

// Each source is an expression that the loop wraps in `$done(...)`. No exchange has started these
// scripts, so the value comes back as JSON: strings keep their quotes and undefined shows up as
// null in a list.
TEST_F(ScriptTest, FunctionsThatScriptsFind) {
    // Some rows need tracing. In the first, RegExp.$1 is still empty at the start, the match of
    // "ab" sets $1, $2 and lastMatch, and the failed /q/ leaves them alone: "" + "a" + "b" + "ab"
    // is "abab". In the row of the store, write('v') names no key, yet read('test') finds it,
    // since the script's name is the key then; one character over 4 MiB is refused with false.
    const Case cases[] = {
        {"RegExp.$1 + (/(a)(b)?/.exec('xab'), /q/.test('x'), RegExp.$1 + RegExp.$2 + "
         "RegExp.lastMatch)",
         R"("abab")"},
        {"['HTTP://U:p@Ex.COM:80/a/./b/../c?', 'https://h:8443?q=1#f', 'mailto:a', "
         "'http://[::1]/'].map(text => { const u = new URL(text); return [u.href, u.host, u.port, "
         "u.pathname, u.search].join(' ') })",
         R"(["http://U:p@ex.com/a/c ex.com  /a/c ","https://h:8443/?q=1#f h:8443 8443 / ?q=1",)"
         R"("mailto://a   a ","http://[::1]/ [::1]  / "])"},
        {"['http:/x', 'x', 'http://h:a/'].map(text => { try { return new URL(text).href } catch "
         "(e) "
         "{ return String(e) } })",
         R"(["TypeError: Invalid URL: http:/x","TypeError: Invalid URL: x",)"
         R"("TypeError: Invalid URL: http://h:a/"])"},
        {"['../d', '?q=1', '//o/p', '#x', '/e/../f', 'g', ''].map(text => "
         "new URL(text, 'http://h/a/b/c?z').href)",
         R"(["http://h/a/d","http://h/a/b/c?q=1","http://o/p","http://h/a/b/c?z#x","http://h/f",)"
         R"("http://h/a/b/g","http://h/a/b/c?z"])"},
        {"[...new URLSearchParams('?a=1&b=%zz&c+d=e+f')].concat(String(new URLSearchParams("
         "'?a=1&b=%zz&c+d=e+f')))",
         R"([["a","1"],["b","%zz"],["c d","e f"],"a=1&b=%25zz&c+d=e+f"])"},
        {"(() => { const u = new URL('http://h/?a=1&a=2&b=3'); u.searchParams.set('a', \"it's\"); "
         "const before = u.search; u.searchParams.delete('a'); u.searchParams.delete('b'); "
         "return [before, u.search, u.href] })()",
         R"(["?a=it%27s&b=3","","http://h/"])"},
        {"(() => { const u = new URL('http://h/?a=1'), p = u.searchParams; u.search = 'b=2'; "
         "p.append('c', 3); const before = u.search; u.href = 'http://g/?d'; p.set('d', 4); "
         "return [before, u.href, String(u.searchParams)] })()",
         R"(["?b=2&c=3","http://g/?d=4","d=4"])"},
        {"[btoa('\\u00e9'), atob('QQ'), atob(btoa('\\0\\xff~')) === '\\0\\xff~'].concat("
         "[() => btoa('\\u20ac'), () => atob('Q')].map(f => { try { f() } catch (e) { return "
         "String(e) } }))",
         R"(["6Q==","A",true,"RangeError: btoa: the string has characters outside Latin1",)"
         R"("RangeError: atob: the string is not valid base64"])"},
        {"[new TextDecoder().decode(new Uint8Array([0xef, 0xbb, 0xbf, 65])), "
         "new TextDecoder('UTF8 ', {ignoreBOM: true}).decode(new Uint8Array([0xef, 0xbb, 0xbf, "
         "65]).buffer).length, [...new TextEncoder().encode('\\u00e9\\ud800')].join()]",
         R"(["A",2,"195,169,239,191,189"])"},
        {"[() => new TextDecoder('latin1'), () => new TextDecoder('utf-8', {fatal: true}).decode("
         "new Uint8Array([0xc3, 0x28]))].map(f => { try { f() } catch (e) { return String(e) } })",
         R"(["RangeError: TextDecoder supports utf-8 only, not latin1",)"
         R"("TypeError: The encoded data was not valid utf-8"])"},
        {"[$persistentStore.read(), $persistentStore.write('v'), $persistentStore.read('test'), "
         "$persistentStore.write(null, 'test'), $persistentStore.read('test'), "
         "$persistentStore.write('x'.repeat(4 * 1024 * 1024 + 1), 'big')]",
         "[null,true,\"v\",true,null,false]"},
        {"'\\ud800' + typeof __native + typeof __begin + typeof $request + typeof WebAssembly",
         "\"\xef\xbf\xbdundefinedundefinedundefinedundefined\""},
        {"[$environment.system, $script.name, $script.type, $script.sessionID.length]",
         R"(["Windows","test","generic",8])"},
        {"new TextDecoder().decode($utils.ungzip(new Uint8Array([31,139,8,0,0,0,0,0,0,3,75,4,0,67,"
         "190,183,232,1,0,0,0]))) + $utils.ungzip(new Uint8Array([1, 2]))",
         R"("anull")"},
    };
    in_loop([&]() -> Task<> {
        for (const Case& row : cases)
            EXPECT_EQ(co_await run("$done(" + row.source + ")"), row.result) << row.source;
    });
}

// Covers how a script comes to its end: the first `$done` counts and whatever is called or thrown
// after it changes nothing, while a script that has nothing left to wait for fails if it never
// called it.
TEST_F(ScriptTest, TimeAndEnd) {
    // In the row with three timers, the first pushes 1, the second is called with 2 and
    // concatenates it, and the third is cleared before it can push 3: [1,2]. Of an error's text
    // only the first line is kept, so 'a\nb' ends as "a". The last two rows go one beyond what may
    // be pending: 65 timers where 64 may be, 21 requests where 20 may run.
    const Case cases[] = {
        {"$done(1); $done(2); throw 1", "1"},
        {"return $done(3)", "3"},
        {"$done(); ", ""},
        {"let a = []; setTimeout(() => a.push(1), 5); setTimeout(x => $done(a.concat(x)), 10, 2); "
         "clearTimeout(setTimeout(() => a.push(3), -5))",
         "[1,2]"},
        {"setTimeout(() => { $done(1); null.x }, 0)", "1"},
        {"(async () => { await null; $done(4) })()", "4"},
        {"1", "! the script ended without calling $done"},
        {"x.y", "! ReferenceError: x is not defined"},
        {"throw new RangeError('a\\nb')", "! RangeError: a"},
        {"let o = {}; for (let i = 0; i < 1e5; ++i) o = {o}; JSON.stringify(o)",
         "! InternalError: too much recursion"},
        {"throw {a: 1}", "! Object was thrown: ({a:1})"},
        {"let x = ;", "! SyntaxError: expected expression, got ';'"},
        {"setTimeout(() => { throw 'late' })", "! string was thrown: \"late\""},
        {"for (let i = 0; i < 65; ++i) setTimeout(() => {}, 1e9)",
         "! Error: more than 64 timers are pending"},
        {"for (let i = 0; i < 21; ++i) $httpClient.get('http://slow/')",
         "! Error: more than 20 requests are running"},
    };
    in_loop([&]() -> Task<> {
        for (const Case& row : cases)
            EXPECT_EQ(co_await run(row.source), row.result) << row.source;
    });
}

// The text of a date contains the name of the time zone. Both texts go into a set, so a size of 1
// means that the two ways of setting TZ gave the same one.
TEST_F(ScriptTest, TheTimeZoneHasItsNameHoweverItIsSet) {
    std::set<std::string> seen;
    for (const char* zone : {"", ":/etc/localtime"}) {
        // Has to come before in_loop, which builds a new runner for each value.
        setenv("TZ", zone, 1);
        in_loop([&]() -> Task<> { seen.insert(co_await run("$done(String(new Date(0)))")); });
    }
    // The environment belongs to the whole process, so the value would otherwise stay for the
    // tests that run after this one.
    unsetenv("TZ");
    EXPECT_EQ(seen.size(), 1u);
}

// What a script that is started by a request may hand back. Without an answer the fields change
// the request; a status makes them an answer, which takes the place of the server's.
TEST_F(ScriptTest, Requests) {
    const Case cases[] = {
        {"$done({})", ""},
        {"$done()", ""},
        {"$done('text')", " 'text'"},
        {"$done({abort: true})", "abort"},
        {"$done({path: '/b?c'})", " http://h:81/b?c"},
        {"$done({headers: $request.headers, body: $request.body + '!'})",
         " {Accept: a;Accept: b;X-One: 1;} 'body!'"},
        {"$request.headers['x-ONE'] = 2; delete $request.headers.accept; $done($request)",
         " http://h:81/a?b {X-One: 2;} 'body'"},
        {"$done({headers: {'x-a': ['1', '2'], 'b c': '3', d: null}})", " {X-A: 1;X-A: 2;}"},
        {"$done({status: 'HTTP/1.1 302 Found', headers: {Location: '/x'}, body: {a: 1}})",
         R"( {Location: /x;} answer 302 {Location: /x;} '{"a":1}')"},
        {"$done({response: {status: 70000, body: new Uint8Array([65, 66])}})", " answer 0 'AB'"},
        {"$done({body: [$request.scheme, $request.path, $request.method, $request.id].join(' ')})",
         " 'http /a?b GET 7'"},
    };
    in_loop([&]() -> Task<> {
        for (const Case& row : cases) {
            // Made anew for each row, because run takes the call over. It has no response, so the
            // body is that of the request.
            ScriptCall call{.request = {{.id = "7",
                                         .url = "http://h:81/a?b",
                                         .method = "GET",
                                         .headers = headers(
                                             {{"x-one", "1"}, {"accept", "a"}, {"Accept", "b"}})}},
                            .body = share("body")};
            EXPECT_EQ(
                co_await run(row.source, {.kind = Script::Kind::HttpRequest}, std::move(call)),
                row.result)
                << row.source;
        }
    });
}

TEST_F(ScriptTest, Responses) {
    // The body of these calls is 'a' and the byte 0xff, which is not valid UTF-8. As text the byte
    // turns into U+FFFD, so handing the text back changes the body. As bytes it survives: the row
    // that sets b[0] to 66 gets 'B' and the untouched 0xff.
    struct {
        Script rule;
        std::string source;
        std::string result;
    } const cases[] = {
        {{}, "$done({status: 404, trailers: $response.trailers})", " 404 then {T: 1;}"},
        {{}, "$done({status: 200.5})", " 200"},
        {{.full_headers = true},
         "$response.headers[0].value = '2'; $done({headers: $response.headers})",
         " {A: 2;}"},
        {{.binary_body = true},
         "$done({body: String($response.body instanceof Uint8Array)})",
         " 'true'"},
        {{}, "$done({body: $response.body})", " 'a\xef\xbf\xbd'"},
        // The other set of functions, which a script gets that names no function of the first.
        {{},
         "$prefs.setValueForKey('v', 'k'); $response.bodyBytes[0]; const b = new Uint8Array("
         "$response.bodyBytes); b[0] = 66; $done($response)",
         " 200 {A: 1;} then {T: 1;} 'B\xff'"},
        {{},
         "$task.fetch('http://h/').then(r => $done({body: r.statusCode + r.body}))",
         " '200GET http://h/'"},
    };
    in_loop([&]() -> Task<> {
        for (const auto& [rule, source, result] : cases) {
            // The rows are const, so the rule is copied before its kind is set.
            Script script = rule;
            script.kind = Script::Kind::HttpResponse;
            ScriptCall call{.request = {{.url = "http://h/"}},
                            .response = {{.status = 200,
                                          .headers = headers({{"a", "1"}}),
                                          .trailers = headers({{"t", "1"}})}},
                            .body = share("a\xff")};
            EXPECT_EQ(co_await run(source, script, std::move(call)), result) << source;
        }
    });
}

// What only a worker would say that a script has taken over.
TEST_F(ScriptTest, UnsoundResults) {
    // No worker takes part; the reader gets the texts directly. Each is wrong in its own way: a
    // fraction as status, a string as flag, a header without its values, a second document after
    // the first, and a name given twice. In Responses a script's own 200.5 still came out as 200,
    // while here the fraction is refused.
    for (const std::string text : {R"({"status":200.5})", R"({"abort":"no"})",
                                   R"({"header":[["a"]]})", "{} {}", R"({"status":1,"status":1})"})
        EXPECT_EQ(show(read_outcome(text)), "! the script's result is unreadable") << text;
    // Not everything odd is refused: the negative status, the null value and the list as body are
    // simply dropped. The two spellings of the header name become one, and both values stay.
    EXPECT_EQ(show(read_outcome(R"({"status":-1,"value":null,"body":[1],
                                    "header":[["content-type",["a"]],["Content-Type",["b"]]]})")),
              " {Content-Type: a;Content-Type: b;}");
    EXPECT_FALSE(read_request(R"({"method":"GET","url":"","headers":[],"redirect":true})"));
}

// Follows one script through console, notifications and requests, with a second request nested in
// the callback of the first. The 5 that the script gives as timeout reaches the host as 5000,
// because ScriptRequest counts milliseconds. The header whose value has a line break doesn't reach
// the host, and the object sent as body brings its own Content-Type.
TEST_F(ScriptTest, AsksTheCore) {
    in_loop([&]() -> Task<> {
        std::vector<std::string> lines;
        ScriptCall call{.exchange = 7, .log = [&](auto line) { lines.emplace_back(line); }};
        EXPECT_EQ(co_await run("console.log('a', {b: 1}, null, 'x'.repeat(5000)); "
                               "$notification.post('t', '', 'b', {url: 'u'.repeat(5000)});"
                               "$notification.post('t', '', 'b'.repeat(65536));"
                               "$httpClient.post({url: 'http://h/', headers: {'x-a': 'b\\n'}, "
                               "body: {c: 1}, timeout: 5}, (error, response, body) => "
                               "$httpClient.get('http://bad/', (error) => "
                               "$done([response.status, response.headers['x-HOW'], body, error])))",
                               {.name = "test"}, std::move(call)),
                  R"([200,"fast","POST http://h/ Content-Type: application/json; {\"c\":1} 5000",)"
                  R"("no such host"])");
        // The arguments are joined with spaces and null prints as nothing, hence the two spaces.
        // What stands before the x's is 11 bytes long; with 4085 of them the line has 4096 and is
        // cut there, with an ellipsis to show it. The empty subtitle leaves no line in the text of
        // the notification.
        EXPECT_THAT(lines, ElementsAre("a {\"b\":1}  " + std::string(4085, 'x') + "…", "t\nb"));
        EXPECT_EQ(host->notifications.at(0).url, std::string(5000, 'u'));
        EXPECT_EQ(host->notifications.at(0).exchange, 7u);
        // The script posts two notifications, but the one with a body of 65536 characters never
        // arrives. The long URL of the other is kept whole.
        EXPECT_EQ(host->notifications.size(), 1u);
    });
}

// Each ends in time with its error, and the next script works.
TEST_F(ScriptTest, HostileScripts) {
    const std::string late = "! the script ran out of time";
    // They use up different things: time, memory, stack, the parser, the output, the queue of
    // promises, and the built-in functions that may be needed to hand over a result.
    const std::string cases[] = {
        "for (;;);",
        "/^(a+)+$/.test('a'.repeat(40) + '!'); for (;;);",
        "const a = []; for (;;) a.push(new Uint8Array(1e7).fill(1))",
        "const a = []; for (;;) a.push([a.length])",
        "JSON.parse('['.repeat(5e6))",
        "(3n ** (1n << 28n)).toString()",
        "new RegExp('('.repeat(1e6))",
        "let s = 'x'; for (;;) s += s",
        "for (;;) console.log('x'.repeat(4000))",
        "(function f() { f() })()",
        "const again = () => Promise.resolve().then(again); again()",
        "Array.prototype.join = Object.keys = JSON.stringify = () => { for (;;); }; $done({})",
        std::string(300'000, '('),
    };
    // The multiplication comes before the shift, so this is 400 << 20, or 400 MiB.
    limits.script_memory = 4 * 100 << 20;
    in_loop([&]() -> Task<> {
        for (const std::string& source : cases) {
            const auto begin = Clock::now();
            const std::string result = co_await run(source, {.timeout = 0.7});
            // Far above the timeout of 0.7, so that a busy machine doesn't fail the test while a
            // script that is never stopped does.
            EXPECT_LT(Clock::now() - begin, 10s) << source.substr(0, 80);
            EXPECT_TRUE(result.starts_with("! ")) << source.substr(0, 80) << result;
            // Only plain endless loops have a predictable error. The others may hit the limit of
            // time, memory or recursion first, so any error will do for them.
            if (source.starts_with("for (;;)")) EXPECT_EQ(result, late) << source;
            EXPECT_EQ(co_await run("$done(1)"), "1") << source.substr(0, 80);
        }
        EXPECT_EQ(co_await run("for (;;);", {.timeout = 0.1}), late);
    });
    // The runner is gone by now, and it must have left no process behind, not even a zombie.
    EXPECT_THAT(testing::children(), IsEmpty());
}

// There is a single slot, and each race drops a script that still holds it. Were it not given
// back, the scripts that come next would wait in vain.
TEST_F(ScriptTest, DroppedRunsFreeTheirSlots) {
    limits.script_concurrency = 1;
    in_loop([&]() -> Task<> {
        (void)co_await race(run("setTimeout(() => {}, 1e9)"), sleep(50ms));
        (void)co_await race(run("for (;;);"), [](auto* self) -> Task<> {
            // The endless loop was started first and holds the only slot, so this run spends its
            // 0.2 waiting. When this coroutine ends it wins the race, which drops the loop long
            // before its own timeout of 60.
            EXPECT_EQ(co_await self->run("$done(1)", {.timeout = 0.2}),
                      "! every script slot stayed taken");
            // Others have slots of their own.
            EXPECT_EQ(co_await self->run("$done(1)", {.kind = Script::Kind::Dns}), "1");
        }(this));
        EXPECT_EQ(co_await run("$done(1)"), "1");
        // Scripts without a special kind are refused at once, while those of rules still run,
        // since connections wait for their verdict.
        runner->set_memory_is_short(true);
        EXPECT_EQ(co_await run("$done(1)"), "! scripts are paused, memory is short");
        EXPECT_EQ(co_await run("$done(1)", {.kind = Script::Kind::Rule}), "1");
    });
}

TEST_F(ScriptTest, NobodyGetsAWorkerThatHasDied) {
    in_loop([&]() -> Task<> {
        // Leaves an idle worker behind, which the loop below then kills while the runner still
        // counts on it.
        EXPECT_EQ(co_await run("$done(1)"), "1");
        for (const pid_t worker : testing::children()) {
            kill(worker, SIGKILL);
            siginfo_t death{};
            // Waits until the worker is really dead, as the next run might otherwise still reach
            // it. WNOWAIT leaves it unreaped, so its exit status can still be collected by the
            // runner.
            EXPECT_EQ(waitid(P_PID, id_t(worker), &death, WEXITED | WNOWAIT), 0);
        }
        EXPECT_EQ(co_await run("$done(2)"), "2");
        // The engine survives this, but not what comes after it.
        EXPECT_EQ(co_await run("try { JSON.parse('['.repeat(5e6)) } catch (e) {} $done(3)"), "3");
        EXPECT_EQ(co_await run("$done(4)"), "4");
    });
}

// A `return` outside a function is allowed in a script but not in eval, whose error the script
// throws on with its count of runs. If that error were mistaken for one of the source itself and
// the source were started again in another form, the count would be 2 and not 1.
TEST_F(ScriptTest, ScriptsRunOnceWhateverTheyThrow) {
    in_loop([&]() -> Task<> {
        EXPECT_EQ(co_await run("globalThis.runs = (globalThis.runs ?? 0) + 1;"
                               "try { eval('return 1') } catch (e) { throw runs + e.message }"),
                  R"(! string was thrown: "1return not in function")");
    });
}

// In the same process.
TEST_F(ScriptTest, NothingIsLeftForTheNextScript) {
    // Looks for marks first and leaves its own afterwards, so each run can only find those of an
    // earlier one. A mark on Object.prototype would show through on all nine places. The last two
    // entries are the texts of the last match, and the timer would call `$done` late if it
    // outlived its script.
    const std::string source =
        "const found = [globalThis, Object, Array, Array.prototype.map, String, Promise, Symbol, "
        "URL, $done].map(place => place.left).concat(RegExp.lastMatch, RegExp.input);"
        "for (const place of [globalThis, Function.prototype, Object.prototype, String, Promise, "
        "Array.prototype.map]) place.left = 1;"
        "/b/.test('abc'); setTimeout(() => $done('late')); $done(found)";
    in_loop([&]() -> Task<> {
        for (int i = 0; i < 3; ++i)
            EXPECT_EQ(co_await run(source),
                      R"([null,null,null,null,null,null,null,null,null,"",""])");
        // Without this the check above would prove little: three processes would find nothing of
        // each other anyway. One child means that the same worker ran all three.
        EXPECT_EQ(testing::children().size(), 1u);
    });
}

// The body has 5 MiB of ASCII and then a character of two bytes, so a length counted in characters
// instead of bytes, or a lost end, would show.
TEST_F(ScriptTest, LargeBodiesTravelWhole) {
    std::string large(5 << 20, 'a');
    large += "ä";
    in_loop([&]() -> Task<> {
        ScriptCall call{.request = {{.url = "http://h/"}}, .body = share(large)};
        const auto end = co_await runner->run({.kind = Script::Kind::HttpRequest, .timeout = 60},
                                              share("$done({body: $request.body + '!'})"), call);
        // Compared within EXPECT_TRUE, so that a failure doesn't print megabytes of text.
        EXPECT_TRUE(end && end->body == large + "!");
    });
}

// Reads what the kernel says of an idle worker, which is still there after its script. A Seccomp
// value of 2 means that a filter of system calls is in force.
TEST_F(ScriptTest, WorkersHaveNoRights) {
    in_loop([&]() -> Task<> {
        EXPECT_EQ(co_await run("$done(1)"), "1");
        const std::vector<pid_t> workers = testing::children();
        const std::string process = fmt::format("/proc/{}/", workers.at(0));
        std::stringstream status;
        status << std::ifstream(process + "status").rdbuf();
        EXPECT_THAT(status.str(), HasSubstr("NoNewPrivs:\t1"));
        EXPECT_THAT(status.str(), HasSubstr("Seccomp:\t2"));
        for (const std::string set : {"CapInh", "CapPrm", "CapEff", "CapAmb"})
            EXPECT_THAT(status.str(), HasSubstr(set + ":\t0000000000000000"));
        // A container may have no other user.
        std::string first, count;
        // The line holds the first user inside the namespace, the first outside and their count;
        // reading twice into `first` skips to the count. If it is 1 there is no other user to
        // change to, and the check is left out.
        std::ifstream("/proc/self/uid_map") >> first >> first >> count;
        if (count != "1") EXPECT_THAT(status.str(), Not(HasSubstr("Uid:\t0")));
    });
}

// However the core ends, and whatever the script does.
TEST_F(ScriptTest, WorkersEndWithTheCore) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    // The child plays the core and the test process watches from outside, since the core has to
    // die in this test.
    const pid_t core = fork();
    if (core == 0) {
        in_loop([&]() -> Task<> {
            (void)co_await race(run("for (;;);"), [](int end) -> Task<> {
                // Gives the worker time to start and to be deep in its endless loop.
                co_await sleep(200ms);
                const pid_t worker = testing::children().at(0);
                (void)!write(end, &worker, sizeof worker);
                // SIGKILL can't be caught, so no destructor gets to stop the worker. It also keeps
                // the child from returning into the test framework and running the remaining tests
                // a second time.
                kill(getpid(), SIGKILL);
            }(ends[1]));
        });
    }
    pid_t worker = 0;
    ASSERT_EQ(read(ends[0], &worker, sizeof worker), ssize_t(sizeof worker));
    waitpid(core, nullptr, 0);
    // The worker was a child of the core and not of this process, so waitpid can't be used on it.
    // The fields read are its id, its name and its state; if the entry is gone the state stays
    // empty, which counts as ended.
    const auto is_running = [&] {  // its new parent may leave it there as a zombie
        std::string name, state;
        std::ifstream(fmt::format("/proc/{}/stat", worker)) >> name >> name >> state;
        return !state.empty() && state != "Z" && state != "X";
    };
    // Waits 100 times 20 ms, so 2 s at the most, as the worker's end may come a little after that
    // of the core.
    for (int i = 0; i < 100 && is_running(); ++i)
        usleep(20'000);
    EXPECT_FALSE(is_running());
}

// "unchanged" stands for a result without a value, where the program gave nothing or couldn't be
// applied, and "failed" for an error. Only the first output counts, so `.n[]` gives just the first
// number.
TEST_F(ScriptTest, Jq) {
    // Neither 12345678901234567890 nor 9007199254740993, which is 2^53 + 1, fits into a double.
    // They show that numbers pass through with all their digits.
    const std::string body =
        R"({"a":{"b":1},"id":12345678901234567890,"n":[9007199254740993,-1.5]})";
    struct {
        std::string program;
        std::string text;
        std::string result;
    } const cases[] = {
        {".a", body, R"({"b":1})"},
        {"del(.a)", body, R"({"id":12345678901234567890,"n":[9007199254740993,-1.5]})"},
        {R"("\(.id)-x")", body, R"("12345678901234567890-x")"},
        {".n[]", body, "9007199254740993"},
        {"empty", body, "unchanged"},
        {"error(\"x\")", body, "unchanged"},
        {".", "{} {}", "unchanged"},
        {".", "", "unchanged"},
        {"[range(1000)]", "1", "failed"},
        {"reduce range(200) as $i (0; [.])", "1", "failed"},
        {"reduce range(1000000) as $i (0; [.])", "1", "failed"},
        {"$ENV | has(\"PATH\")", "1", "false"},
        {"def f: f; f", "1", "failed"},
        {"[limit(10; repeat(1))] | length", "1", "10"},
        {"if . == 1 then 2 end", "1", "2"},
        {"\"\\(if .if then .if else if . then 3 end end)\" + \"if\" # if", R"({"if":null})",
         "\"3if\""},
        {"{if: 1, end: [if false then 2 elif . then 3 end]} | .end", "1", "[3]"},
        {"(.[] | select(.ad)) |= empty", R"([{"ad":1},{"ad":2},{"a":3}])", R"([{"a":3}])"},
        {"map_values(empty), 1", R"({"a":1,"b":2})", "{}"},
        {"[(pick(.[1].a) | .[1].a), (\" b \" | trim), (-1 | abs), (1 | toarray)]",
         R"([{},{"a":0,"b":1}])", R"([0,"b",1,[1]])"},
        {"input", "1", "unchanged"},
        {"[inputs] | debug", "1", "[]"},
        {"if .a then halt_error else . end", R"({"a":1})", "unchanged"},
        {"if .a then halt_error else . end", R"({"a":1})", "unchanged"},
    };
    in_loop([&]() -> Task<> {
        for (const auto& [program, text, result] : cases) {
            // The output may have 1000 bytes. `[range(1000)]` needs 2890 digits, 999 commas and
            // two brackets, 3891 in all, and fails. The 200 nested arrays would take only 401, so
            // it isn't their length that makes them fail.
            const auto output = co_await runner->jq(program, share(text), 1000);
            EXPECT_EQ(!output ? "failed" : output->value_or("unchanged"), result) << program;
        }
    });
}

// Each of the 30 programs differs from the others, so none can be served by one compiled before.
// Every one gets a body of half a megabyte; if they were kept along with the programs, some 15 MB
// would pile up.
TEST_F(ScriptTest, JqProgramsKeepNoBodies) {
    limits.max_body_size = 1 << 20;
    std::string body = "[0";
    while (body.size() < 500'000)
        body += ",0";
    in_loop([&]() -> Task<> {
        for (int i = 0; i < 30; ++i)
            EXPECT_TRUE(co_await runner->jq(fmt::format("({})?", i), share(body + "]"), 1000)) << i;
    });
}

TEST_F(ScriptTest, Checks) {
    // An empty result means that the program compiles. Several mistakes are reported together:
    // unknown functions with their number of arguments, unclosed brackets each with the text that
    // follows, which is cut short before the thirty x's end.
    const Case programs[] = {
        {".a | map(.b)", ""},
        {"foo(1) | bar", "undefined foo/1, bar/0"},
        {"$x", "undefined variable $x"},
        {"(1 # )", "expected closing parenthesis at the end"},
        {R"([.a} | "b\(1]")" + std::string(30, 'x'),
         R"(expected closing bracket near "} | \"b\\(1]\"xxxxxxxxxxxxx"; )"
         R"(expected closing parenthesis near "]\"xxxxxxxxxxxxxxxxxxxxxx")"},
        {".a | | .b", "syntax error, unexpected '|'"},
        {"import \"x\" as $x; 1", "module not found: x"},
    };
    const Case scripts[] = {
        {"return 1", ""},
        {"let x = ;", "SyntaxError: expected expression, got ';'"},
        {std::string(300'000, '('), "InternalError: too much recursion"},
    };
    in_loop([&]() -> Task<> {
        std::vector<std::string> given;
        for (const Case& row : programs)
            given.push_back(row.source);
        std::vector<Result<>> found = co_await runner->check_jq(given);
        for (size_t i = 0; i < found.size(); ++i)
            EXPECT_EQ(found[i] ? "" : found[i].error().text(), programs[i].result);

        std::vector<std::shared_ptr<const std::string>> sources;
        for (const Case& row : scripts)
            sources.push_back(share(row.source));
        found = co_await runner->check_scripts(sources);
        for (size_t i = 0; i < found.size(); ++i)
            EXPECT_EQ(found[i] ? "" : found[i].error().text(), scripts[i].result);
    });
}

// "(" doesn't compile, but no worker lives long enough to say so. A death is no verdict on a
// source, so both programs have to pass.
TEST_F(ScriptTest, AWorkerThatDiesCondemnsNoSource) {
    const auto kill_all = []() -> Task<> {
        for (;;) {
            for (const pid_t worker : testing::children())
                kill(worker, SIGKILL);
            // The pause hands control back to the loop; without it the check could never go on,
            // and no new worker would appear.
            co_await sleep(1ms);
        }
    };
    in_loop([&]() -> Task<> {
        // kill_all never returns, so only the check can end the race, and its results are the
        // first element.
        const auto found = co_await race(runner->check_jq({"(", "."}), kill_all());
        for (const Result<>& result : std::get<0>(found))
            EXPECT_TRUE(result) << result.error().text();
    });
}

// NOLINTEND(cppcoreguidelines-avoid-capturing-lambda-coroutines)

}  // namespace
}  // namespace torvale::mitm
