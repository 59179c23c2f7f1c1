#include <gtest/gtest.h>

#include <deque>

#include "async/task_scope.h"
#include "ipc/handshake.h"
#include "net/stream_reader.h"
#include "net/testing.h"
#include "rpc/link.h"

namespace torvale::rpc {
namespace {

using namespace std::chrono_literals;
using testing::must;
using testing::socket_pair;

// Gives what the test puts in, then ends.
struct Items : ItemStream {
    std::deque<Next> items;
    bool stays_open = false;

    std::optional<Next> take() override {
        if (items.empty() && stays_open) return {};
        if (items.empty()) return End{};
        Next next = std::move(items.front());
        items.pop_front();
        return next;
    }
    Task<> wait() override { return sleep(1h); }
};

// Methods that do what their params say.
struct FakeApi : Api {
    int running = 0;
    std::string log;
    std::function<Subscription()> subscribe;

    ipc::ApiResult<std::string> hello(const std::optional<json::Raw>& params) override {
        if (!params) return std::unexpected(ipc::invalid_params("missing field `protocol`"));
        return "{}";
    }
    // Methods are rows of a constant table. NOLINTNEXTLINE(*-reference-coroutine-parameters)
    Task<Outcome> call(const ipc::Method& method, std::optional<json::Raw> params,
                       size_t) override {
        if (method.kind == ipc::MethodKind::Stream) co_return subscribe();
        struct Running {
            int& count;
            explicit Running(int& c) : count(++c) {}
            ~Running() { --count; }
        } here(running);
        const std::string what = params ? params->text : "{}";
        log += "<" + what;
        if (what == R"("fail")") throw std::runtime_error("broken");
        if (what == R"("wait")") co_await sleep(1h);
        co_await sleep(1s);
        log += ">";
        co_return "true";
    }
};

// The GUI's end of a link.
class Client {
  public:
    explicit Client(std::unique_ptr<TcpStream> link) : link_(std::move(link)), reader_(*link_) {}

    Task<> send(std::string message) {
        std::string frame(4, 0);
        for (size_t i = 0; i < 4; ++i)
            frame[i] = char(message.size() >> 8 * i);
        must(co_await link_->write(as_bytes(frame + message)));
    }

    // Nothing within an hour: empty.
    Task<std::string> next() {
        const auto header = co_await timeout(30min, reader_.need(4));
        if (!header) co_return "";
        size_t size = 0;
        for (size_t i = 0; i < 4; ++i)
            size |= size_t((*header)[i]) << 8 * i;
        const Bytes frame = must(co_await reader_.need(4 + size));
        std::string message(as_text(frame.subspan(4, size)));
        reader_.consume(4 + size);
        co_return message;
    }

    Task<std::string> ask(std::string message) {
        co_await send(std::move(message));
        co_return co_await next();
    }

  private:
    std::unique_ptr<TcpStream> link_;
    StreamReader reader_;
};

struct Served {
    std::shared_ptr<FakeApi> api = std::make_shared<FakeApi>();
    std::shared_ptr<TaskTracker> tracker = std::make_shared<TaskTracker>();
    std::unique_ptr<Client> client;

    Served() {
        auto [core, gui] = socket_pair();
        client = std::make_unique<Client>(std::move(gui));
        TaskScope(Loop::here(), tracker, Token()).spawn(serve(std::move(core), api));
    }
    Task<> greet() { (void)co_await client->ask(R"({"id":0,"method":"core.hello","params":{}})"); }
};

std::string call(std::string id, std::string method, std::string params) {
    return R"({"id":)" + id + R"(,"method":")" + method + R"(","params":)" + params + "}";
}

TEST(Session, EachMessageHasItsAnswer) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        Served served;
        struct Case {
            std::string message, answer;
        };
        const std::string not_greeted =
            R"("error":{"code":-32012,"message":"core.hello must be the first call on a connection",)"
            R"("data":{"kind":"conflict","state":"hello_required"}}})";
        const Case cases[] = {
            {R"({"id":1,"method":"engine.state"})", R"({"jsonrpc":"2.0","id":1,)" + not_greeted},
            {R"({"id":1,"method":"no.such"})", R"({"jsonrpc":"2.0","id":1,)" + not_greeted},
            {R"({"id":1,"method":"core.hello"})", "missing field"},
            {R"([1,"core.hello",{}])", R"({"jsonrpc":"2.0","id":1,"result":{}})"},
            {R"({"id":"a","method":"core.stats"})", R"({"jsonrpc":"2.0","id":"a","result":true})"},
            {R"({"id":1,"method":"no.such"})",
             R"("code":-32601,"message":"unknown method: no.such")"},
            {R"({"id":1,"method":"debug.crash"})", "unknown method: debug.crash"},
            {R"({"id":5})", R"({"jsonrpc":"2.0","id":5,"error":{"code":-32600,)"
                            R"("message":"a request needs a method")"},
            {R"({"id":5,)", R"("id":null,"error":{"code":-32700,"message":"parse error: )"},
            {R"([{"id":5,"method":"core.stats"}])", R"("id":{"id":5,"method":"core.stats"},)"},
            {call("6", "core.stats", R"("fail")"),
             R"("error":{"code":-32603,"message":"internal panic: broken")"}};
        for (const Case& c : cases) {
            const std::string answer = co_await served.client->ask(c.message);
            EXPECT_NE(answer.find(c.answer), answer.npos) << c.message << "\n" << answer;
        }
        // Notifications have none.
        co_await served.client->send(R"({"method":"core.stats"})");
        co_await served.client->send(R"({"id":null,"method":"core.hello"})");
        co_await served.client->send(R"({"method":"$/cancel","params":{"id":[]}})");
        co_await served.client->send(R"({"method":"$/credit","params":{"sub":3,"n":-1}})");
        EXPECT_EQ(co_await served.client->next(), "");
    }());
}

TEST(Session, RunsEachLaneInItsOwnWay) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        Served served;
        co_await served.greet();
        for (int i = 1; i <= 3; ++i)
            co_await served.client->send(
                call(std::to_string(i), "config.patch", std::to_string(i)));
        for (int i = 1; i <= 3; ++i)
            EXPECT_EQ(co_await served.client->next(),
                      R"({"jsonrpc":"2.0","id":)" + std::to_string(i) + R"(,"result":true})");
        EXPECT_EQ(std::exchange(served.api->log, {}), "<1><2><3>");
        for (int i = 1; i <= 3; ++i)
            co_await served.client->send(call(std::to_string(i), "core.stats", std::to_string(i)));
        for (int i = 1; i <= 3; ++i)
            (void)co_await served.client->next();
        EXPECT_EQ(served.api->log, "<1<2<3>>>");
    }());
}

TEST(Session, ARequestCanBeCancelledAndItsIdUsedAgain) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        Served served;
        co_await served.greet();
        const std::string request = call("7", "config.apply", R"("wait")");
        co_await served.client->send(request);
        const std::string twice = co_await served.client->ask(request);
        EXPECT_NE(
            twice.find(R"("id":null,"error":{"code":-32600,"message":"request id 7 is still)"),
            twice.npos);
        co_await served.client->send(R"({"method":"$/cancel","params":{"id":"7"}})");
        co_await served.client->send(R"({"method":"$/cancel","params":[7]})");
        const std::string answer =
            co_await served.client->ask(R"({"method":"$/cancel","params":{"id":7}})");
        EXPECT_EQ(answer, R"({"jsonrpc":"2.0","id":7,"error":{"code":-32014,"message":)"
                          R"("the request was cancelled","data":{"kind":"cancelled"}}})");
        EXPECT_EQ(served.api->running, 0);
        EXPECT_EQ(co_await served.client->ask(call("7", "config.apply", "{}")),
                  R"({"jsonrpc":"2.0","id":7,"result":true})");
    }());
}

TEST(Session, BoundsWhatOneClientCanStart) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        Served served;
        co_await served.greet();
        for (int i = 1; i <= 200; ++i)
            co_await served.client->send(call(std::to_string(i), "core.stats", R"("wait")"));
        const std::string refused = co_await served.client->ask(call("201", "core.stats", "{}"));
        EXPECT_NE(refused.find(R"("id":201,"error":{"code":-32016)"), refused.npos) << refused;
        EXPECT_EQ(served.api->running, 200);

        // One that is too long is passed over, and the next is understood.
        std::string header(4, 0);
        const std::string oversized(70'000'000, ' ');
        co_await served.client->send(oversized);
        const std::string too_large = co_await served.client->next();
        EXPECT_NE(too_large.find("a message of 70000000 bytes is larger than 67108864"),
                  too_large.npos);

        // The end of the link is the end of everything that was asked over it.
        served.client.reset();
        co_await served.tracker->close_and_wait();
        EXPECT_EQ(served.api->running, 0);
    }());
}

TEST(Subscription, SendsBatchesAsTheClientHasCreditForThem) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        Served served;
        co_await served.greet();
        const auto items = [](std::initializer_list<ItemStream::Next> list,
                              ipc::StreamCredit credit, bool stays_open) {
            auto stream = std::make_unique<Items>();
            stream->items = list;
            stream->stays_open = stays_open;
            return Subscription{std::move(stream), "[]", credit};
        };
        const auto event = [](std::string rest) {
            return R"({"jsonrpc":"2.0","method":"$/event","params":{"sub":)" + rest + "}}";
        };

        served.api->subscribe = [&] {
            return items({Item{"1", 6}, Item{"2"}, Item{"3"}, Resync{}}, {}, false);
        };
        EXPECT_EQ(co_await served.client->ask(call("1", "log.watch", "{}")),
                  R"({"jsonrpc":"2.0","id":1,"result":{"sub":1,"snapshot":[]}})");
        EXPECT_EQ(co_await served.client->next(), event(R"(1,"seq":1,"data":[1,2,3],"dropped":6)"));
        EXPECT_EQ(co_await served.client->next(), event(R"(1,"seq":2,"resync":true)"));

        // One item each, two units of credit, then one more.
        served.api->subscribe = [&] {
            return items({Item{"1"}, Item{"2"}, Item{"3"}, Item{"4"}}, {2, 0, 1}, true);
        };
        (void)co_await served.client->ask(call("1", "log.watch", "{}"));
        EXPECT_EQ(co_await served.client->next(), event(R"(2,"seq":1,"data":[1])"));
        EXPECT_EQ(co_await served.client->next(), event(R"(2,"seq":2,"data":[2])"));
        EXPECT_EQ(co_await served.client->next(), "");
        EXPECT_EQ(co_await served.client->ask(R"({"method":"$/credit","params":{"sub":2,"n":1}})"),
                  event(R"(2,"seq":3,"data":[3])"));

        // Cancelling the request ends it, without a word.
        EXPECT_EQ(co_await served.client->ask(R"({"method":"$/cancel","params":{"id":1}})"), "");
        EXPECT_EQ(co_await served.client->ask(R"({"method":"$/credit","params":{"sub":2,"n":1}})"),
                  "");
        EXPECT_EQ(co_await served.client->ask(call("1", "core.stats", "{}")),
                  R"({"jsonrpc":"2.0","id":1,"result":true})");
    }());
}

TEST(Subscription, GoesOnOnceTheClientReadsAgain) {
    static constexpr size_t kCredit = 2000;
    for (const bool builds_on_each_other : {false, true})
        Runtime(0, Loop::Time::Virtual).run([](bool builds_on_each_other) -> Task<> {
            Served served;
            co_await served.greet();
            served.api->subscribe = [] {
                auto stream = std::make_unique<Items>();
                stream->items.assign(2 * kCredit, Item{std::string(1000, '1')});
                return Subscription{std::move(stream), {}, {kCredit, 0, 1}};
            };
            const char* method = builds_on_each_other ? "events.watch" : "traffic.watch";
            (void)co_await served.client->ask(call("1", method, "{}"));
            co_await sleep(1min);
            size_t events = 0;
            std::string last;
            for (std::string next; !(next = co_await served.client->next()).empty(); ++events)
                last = std::move(next);
            EXPECT_EQ(events == kCredit, !builds_on_each_other) << events;
            EXPECT_EQ(last.contains("resync"), builds_on_each_other) << last;
        }(builds_on_each_other));
}

TEST(Link, BothSidesProveTheToken) {
    const std::string token(32, 'a');
    struct Case {
        std::string gui_token;
        std::string error;
    };
    for (const Case& c :
         {Case{token, ""}, Case{std::string(32, 'b'), "the peer does not know the session token"},
          Case{"", "the peer did not answer in time"},
          Case{"junk", "the peer sent something that is not a handshake"}}) {
        Runtime(0, Loop::Time::Virtual).run([](Case c, std::string token) -> Task<> {
            auto [core, gui] = socket_pair();
            const auto answer = [](TcpStream* gui, std::string token) -> Task<> {
                StreamReader reader(*gui);
                const Bytes opening = must(co_await reader.need(20));
                ipc::Nonce nonce;
                std::copy_n(opening.begin() + 4, nonce.size(), nonce.begin());
                reader.consume(20);
                if (token.empty()) co_return;
                if (token == "junk") {
                    must(co_await gui->write(as_bytes("GET / HTTP/1.1\r\n")));
                    co_return;
                }
                const ipc::GuiHandshake handshake(token, nonce);
                const char header[4] = {48};
                must(co_await gui->write(as_bytes({header, 4})));
                must(co_await gui->write(handshake.answer()));
                const auto end = co_await timeout(1s, reader.need(36));
                if (!end) co_return;
                ipc::Proof proof;
                std::copy_n(end->begin() + 4, proof.size(), proof.begin());
                EXPECT_TRUE(handshake.accepts(proof));
            };
            auto tracker = std::make_shared<TaskTracker>();
            TaskScope(Loop::here(), tracker, Token()).spawn(answer(gui.get(), c.gui_token));
            const auto done = co_await authenticate(core.get(), token);
            EXPECT_EQ(done ? "" : done.error().text(), c.error);
            co_await tracker->close_and_wait();
        }(c, token));
    }
}

}  // namespace
}  // namespace torvale::rpc
