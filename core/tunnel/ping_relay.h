#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <vector>

#include "async/task_scope.h"
#include "base/address.h"
#include "dial/context.h"

namespace torvale {

// Asks hosts whom programs behind the network device have pinged, in the programs' words.
class PingRelay : public std::enable_shared_from_this<PingRelay> {
  public:
    static constexpr size_t kMostWaiting = 1000;

    explicit PingRelay(TaskScope scope) : scope_(std::move(scope)) {}

    // Tells when the host has answered. Nobody hears of a failure but the log. A request that this
    // has sent itself is dropped: it has come back by somebody's routes, and would do so for ever.
    void ask(std::shared_ptr<const DialServices> services, IpAddress to,
             std::vector<uint8_t> request, std::move_only_function<void()> answered);

    size_t waiting() const { return waiting_.size(); }

  private:
    struct Ping {
        IpAddress to;
        std::vector<uint8_t> request;
        Token given_up;

        bool is(const IpAddress& host, Bytes other) const;
    };

    static Task<> run(std::shared_ptr<const DialServices> services, std::shared_ptr<Ping> ping,
                      std::move_only_function<void()> answered);

    const TaskScope scope_;
    std::deque<std::shared_ptr<Ping>> waiting_;  // the oldest first
};

}  // namespace torvale
