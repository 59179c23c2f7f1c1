#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "async/fd.h"
#include "async/runtime.h"
#include "async/task_scope.h"
#include "ipc/message.h"
#include "ipc/method.h"
#include "link/core.h"
#include "platform/testing.h"

// For tests of whatever uses the core; not part of the program.
namespace torvale::testing {

// Starts cores that live in the test's own process and answer as told, over a real link:
//
//     run_virtual([](TaskScope scope) -> Task<> {
//         const auto fake = std::make_shared<FakeCore>(scope);
//         const auto core = std::make_shared<Core>(scope, fake);
//         fake->answer<ipc::DelayTest>([](ipc::DelayTestParams p) { return ipc::DelayResult{...};
//         });
//         ...
//         EXPECT_THAT(fake->calls, ElementsAre("core.hello", "delay.test"));
//     });
class FakeCore : public CoreLauncher {
  public:
    explicit FakeCore(TaskScope scope);
    ~FakeCore() override;

    // How a method is answered: with a result, an ipc::ApiError, or a task for either. One that
    // nobody told about has an empty result.
    template <class Method>
    void answer(
        std::function<Task<ipc::ApiResult<typename Method::Result>>(typename Method::Params)>
            handler) {
        handlers_[Method::kMethod.name] = [handler](std::optional<json::Raw> params) {
            return answer_by<Method>(handler, std::move(params));
        };
    }

    // What a stream method gives first to whoever subscribes, and then to all who have.
    template <class Method>
    void set_snapshot(const typename Method::Snapshot& snapshot) {
        snapshots_[Method::kMethod.name] = {ipc::write_snapshot<Method>(snapshot)};
    }
    template <class Method>
    void send(const typename Method::Item& item) {
        send(Method::kMethod.name, {.data = {{{ipc::write_item<Method>(item)}}}});
    }
    void send(std::string_view method, ipc::Event event);  // the subscription is filled in

    // The core's process ends by itself.
    void die(std::string how = "signal: 9");
    void hang_up();  // just its link

    Task<Result<std::unique_ptr<CoreProcess>>> start(Request request) override;

    // What came of the GUI, from the hello on: the methods that were called, and each message as a
    // whole. Questions whether the core still lives are left out.
    std::vector<std::string> calls;
    std::vector<std::string> messages;

    // How the next cores behave.
    std::function<Task<Result<>>(const Request&)> before_start;  // what the launcher does first
    bool is_silent = false;                                      // never connects
    bool ignores_stop = false;
    CoreOwner owner = CoreOwner::Gui;

    size_t started = 0;  // cores, so far
    size_t running = 0;

  private:
    struct State;
    class Process;
    using Handler = std::function<Task<ipc::ApiResult<std::string>>(std::optional<json::Raw>)>;

    template <class Method, class F>
    static Task<ipc::ApiResult<std::string>> answer_by(F handler, std::optional<json::Raw> params) {
        auto read = CO_TRY(ipc::read_params<typename Method::Params>(params));
        if constexpr (std::is_void_v<typename Method::Result>) {
            CO_TRY(co_await handler(std::move(read)));
            co_return "null";
        } else {
            co_return json::write(CO_TRY(co_await handler(std::move(read))));
        }
    }

    Task<> serve(std::shared_ptr<State> process, Request request);
    void take(const std::shared_ptr<State>& process, ipc::Request message);
    Task<> reply(std::shared_ptr<State> process, ipc::Request request);

    const TaskScope scope_;
    const TemporaryFolder runtime_folder_;
    std::map<std::string_view, Handler> handlers_;
    std::map<std::string_view, json::Raw> snapshots_;
    std::shared_ptr<State> process_;  // the newest
};

// Runs a test in virtual time. What it leaves in the scope is dropped.
template <class Test>
void run_virtual(Test test) {
    Runtime runtime(0, Loop::Time::Virtual);
    runtime.run([](Test* test) -> Task<> {
        const TaskScope scope(Loop::here(), std::make_shared<TaskTracker>(), Token());
        co_await (*test)(scope);
    }(&test));
}

}  // namespace torvale::testing
