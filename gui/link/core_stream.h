#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "link/core_connection.h"
#include "log/log.h"

namespace torvale {

// A subscription as all methods have it; use a CoreStream.
class CoreSubscription {
  public:
    struct Frame {
        std::optional<json::Raw> snapshot;
        std::vector<json::Raw> items;
        bool is_anew = false;
    };

    CoreSubscription(std::shared_ptr<CoreConnection> core, const ipc::Method& method,
                     std::string params)
        : core_(std::move(core)), method_(method), params_(std::move(params)) {}
    CoreSubscription(const CoreSubscription&) = delete;
    ~CoreSubscription() { leave(); }

    Task<Result<Frame>> next();

  private:
    friend class CoreConnection;

    Task<Result<Frame>> subscribe();
    void leave();

    const std::shared_ptr<CoreConnection> core_;
    const ipc::Method& method_;
    const std::string params_;
    std::optional<CoreConnection::Request> request_;
    uint64_t number_ = 0;  // 0: not subscribed
    bool is_anew_ = false;
    uint64_t taken_ = 0;  // events, since the core last heard of it
    std::deque<ipc::Event> events_;
    WaitList arrived_;
};

// What a stream method of the core gives, as long as this object lives:
//
//     CoreStream<ipc::TrafficWatch> traffic(connection, {.interval_ms = 1000});
//     for (;;) {
//         const auto frame = CO_TRY(co_await traffic.next());
//         for (const ipc::TrafficSample& sample : frame.items) ...
//     }
//
// The core sends a few frames ahead and then waits until they are taken.
template <class Method>
class CoreStream {
  public:
    using Snapshot = std::conditional_t<std::is_void_v<typename Method::Snapshot>, ipc::Nothing,
                                        typename Method::Snapshot>;
    struct Frame {
        std::optional<Snapshot> snapshot;  // in the first one, if the method has any
        std::vector<typename Method::Item> items;
        bool is_anew = false;  // some were lost; this is a new subscription's first
    };

    CoreStream(std::shared_ptr<CoreConnection> core, typename Method::Params params = {})
        : subscription_(std::move(core), Method::kMethod, without_credit(std::move(params))) {}

    // Subscribes, or waits for items. Dropping the call loses none. After an error there is no
    // more.
    Task<Result<Frame>> next() {
        const CoreSubscription::Frame frame = CO_TRY(co_await subscription_.next());
        Frame result{.is_anew = frame.is_anew};
        if (frame.snapshot) {
            auto snapshot = json::read<Snapshot>(frame.snapshot->text);
            if (!snapshot) co_return fail(unreadable(Method::kMethod, snapshot.error()));
            result.snapshot = *std::move(snapshot);
        }
        for (const json::Raw& raw : frame.items) {
            if (auto item = json::read<typename Method::Item>(raw.text))
                result.items.push_back(*std::move(item));
            else
                log_error("{}", unreadable(Method::kMethod, item.error()).text());
        }
        co_return result;
    }

  private:
    static std::string without_credit(typename Method::Params params) {
        credit_of(params).credit = 0;  // until this end knows the subscription's number
        return json::write(params);
    }

    CoreSubscription subscription_;
};

}  // namespace torvale
