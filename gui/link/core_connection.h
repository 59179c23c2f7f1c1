#pragma once

#include <chrono>
#include <concepts>
#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "async/fd.h"
#include "async/runtime.h"
#include "async/sync.h"
#include "async/task.h"
#include "async/task_scope.h"
#include "base/error.h"
#include "ipc/core.h"
#include "ipc/message.h"
#include "ipc/method.h"
#include "json/read_aside.h"

namespace torvale {

class CoreSubscription;

// The core answered a call with a refusal. Every other error of a call means that there was no
// answer: `TimedOut`, `NotConnected` when the link has ended, `InvalidData` when it can't be read.
struct CoreRefusal : ErrorCause {
    explicit CoreRefusal(ipc::ApiError e) : error(std::move(e)) {}
    std::string text() const override { return error.text(); }

    ipc::ApiError error;
};

inline constexpr Clock::duration kCallLimit = std::chrono::minutes(3);

Error unreadable(const ipc::Method& method, const Error& error);  // what the core has sent

// One link to one core, from the hello on. It ends once, and everything that still waits then fails
// with the reason.
class CoreConnection : public std::enable_shared_from_this<CoreConnection> {
  public:
    // Says hello to a core that has proved itself. The link is open until its core ends it,
    // `close`, or the end of the scope.
    static Task<Result<std::shared_ptr<CoreConnection>>> open(std::unique_ptr<Fd> link,
                                                              TaskScope scope);

    const ipc::HelloResult& hello() const { return hello_; }

    bool has_ended() const { return reason_.has_value(); }
    Task<Error> ended();
    void close() { end(Error(ErrorKind::NotConnected, "the link to the core was closed")); }
    void give_up() { end(Error(ErrorKind::TimedOut, "the core doesn't answer any more")); }

    // Asks the core every so often, and returns once it hasn't answered for so long.
    Task<> silent(Clock::duration often, Clock::duration patience);

    //     auto capabilities = co_await connection->call<ipc::CoreCapabilities>();
    //
    // The core gives up a call that is dropped, or takes longer than the limit. Streams are called
    // by a CoreStream.
    template <class Method>
    Task<Result<typename Method::Result>> call(typename Method::Params params = {},
                                               Clock::duration limit = kCallLimit) {
        return call<Method>(shared_from_this(), std::move(params), limit);
    }

  private:
    friend class CoreSubscription;

    // What the core knows by an id, until it has answered or this is dropped.
    class Request {
      public:
        Request(std::shared_ptr<CoreConnection> core, const ipc::Method& method)
            : core_(std::move(core)), method_(method.name) {}
        Request(const Request&) = delete;
        ~Request();

        Task<Result<std::string>> answer(std::optional<json::Raw> params, Clock::duration limit);

        // Whether the core is told when this object goes.
        void stay_open(bool open) { is_open_ = open; }

      private:
        friend class CoreConnection;

        Task<> answered();

        const std::shared_ptr<CoreConnection> core_;
        const std::string_view method_;
        uint64_t id_ = 0;
        bool is_open_ = false;
        std::optional<Result<std::string>> answer_;
        WaitList arrived_;
    };

    template <class Method>
    static Task<Result<typename Method::Result>> call(std::shared_ptr<CoreConnection> core,
                                                      typename Method::Params params,
                                                      Clock::duration limit) {
        std::optional<json::Raw> text;
        if constexpr (!std::same_as<typename Method::Params, ipc::Nothing>)
            text = json::Raw{json::write(params)};
        Request request(std::move(core), Method::kMethod);
        std::string answer = CO_TRY(co_await request.answer(std::move(text), limit));
        if constexpr (std::is_void_v<typename Method::Result>) {
            co_return Result<>{};
        } else {
            auto result = co_await json::read_aside<typename Method::Result>(std::move(answer));
            if (!result) co_return fail(unreadable(Method::kMethod, result.error()));
            co_return result;
        }
    }

    CoreConnection() = default;
    static Task<> run(std::shared_ptr<CoreConnection> self, std::unique_ptr<Fd> link);
    Task<Error> read_all(Fd* link);
    Task<Error> write_all(Fd* link);
    void take(ipc::FromCore message);
    Result<> send(const ipc::Call& message);
    void notify(std::string_view method, std::string params);
    void end(Error reason);

    ipc::HelloResult hello_{.limits = {.max_message = ipc::kLargestToCore}};
    uint64_t last_id_ = 0;
    std::map<uint64_t, Request*> requests_;                // that wait for an answer
    std::map<uint64_t, CoreSubscription*> subscriptions_;  // by the core's numbers
    std::deque<std::string> outbox_;
    WaitList written_;
    std::optional<Error> reason_;
    WaitList ended_;
};

}  // namespace torvale
