#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "base/value_range.h"
#include "options/xhttp.h"
#include "transport/xhttp_carrier.h"

namespace torvale {

// The connections to one server, which streams share as far as the node's settings want it; without
// any, each stream has its own.
class XhttpPool {
  public:
    static Result<XhttpPool> make(XhttpCarrier::Server server,
                                  const std::optional<XhttpReuse>& reuse, TaskScope scope);

    // Room for so many requests at once. Keep it as long as they are under way.
    using Lease = std::shared_ptr<XhttpCarrier>;
    Task<Result<Lease>> acquire(size_t requests, DialContext context);

    void reset();  // the network has changed

  private:
    struct Limits {  // 0: none
        uint64_t concurrency = 0;
        uint64_t connections = 0;
        ValueRange uses;
        ValueRange requests;
        ValueRange seconds;
    };
    struct Entry {
        bool has_room(size_t more) const {
            const auto most = carrier->most_requests();
            return reserved + more <= most.value_or(XhttpCarrier::kUsualRequests);
        }
        bool is_spent() const {
            return requests_left == 0 || (most_uses > 0 && uses >= most_uses) ||
                   (expires && *expires < Clock::now());
        }
        void retire() {
            is_retired = true;
            carrier->close();
        }

        std::shared_ptr<XhttpCarrier> carrier;
        size_t in_use = 0;    // leases
        size_t reserved = 0;  // requests that they are for
        uint64_t requests_left = UINT64_MAX;
        uint64_t uses = 0;  // after the first
        uint64_t most_uses = 0;
        std::optional<Clock::time_point> expires;
        bool is_retired = false;
    };

    XhttpPool(XhttpCarrier::Server server, std::optional<Limits> limits, TaskScope scope)
        : server_(std::move(server)), limits_(limits), scope_(std::move(scope)) {}

    std::shared_ptr<Entry> choose(size_t requests);
    static Lease lease(std::shared_ptr<Entry> entry, size_t requests);
    std::shared_ptr<Entry> open();

    XhttpCarrier::Server server_;
    std::optional<Limits> limits_;
    TaskScope scope_;
    std::vector<std::shared_ptr<Entry>> entries_;
};

}  // namespace torvale
