#pragma once

#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "net/routing_marks.h"
#include "platform/network_notices.h"
#include "platform/routes.h"

namespace torvale {

// Somebody else leads traffic into the device, and knows nothing of the core's marks. For as long
// as this lives, the core's own sockets are bound to the interface that they would use without him.
class Bypass {
  public:
    static Task<Result<std::unique_ptr<Bypass>>> start(std::string device,
                                                       std::shared_ptr<RoutingMarks> marks);
    ~Bypass() { marks_->bind_sockets(nullptr); }

    // Never ends: drop it.
    Task<> follow_network();

  private:
    Bypass(std::string device, std::shared_ptr<RoutingMarks> marks,
           std::unique_ptr<NetworkNotices> notices)
        : device_(std::move(device)), marks_(std::move(marks)), notices_(std::move(notices)) {}

    void use(Result<std::vector<SystemRoute>> routes);
    Result<uint32_t> interface_toward(const std::optional<IpAddress>& ip);
    Result<std::string> find_interface(const std::optional<IpAddress>& ip) const;

    const std::string device_;
    const std::shared_ptr<RoutingMarks> marks_;
    const std::unique_ptr<NetworkNotices> notices_;
    std::vector<SystemRoute> others_;                               // that lead elsewhere
    std::unordered_map<std::optional<IpAddress>, uint32_t> found_;  // until the network changes
};

}  // namespace torvale
