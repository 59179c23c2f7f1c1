#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "net/routing_marks.h"
#include "platform/network_notices.h"
#include "tun/capture_plan.h"

namespace torvale {

// Leads the machine's traffic into the device for as long as it lives, and follows the changes of
// the network meanwhile. It changes nothing that others have made. What a killed process leaves
// behind leads nowhere wrong; the next one removes it.
class Capture {
  public:
    // Once the device answers. `passed_by` hears when another program leads the traffic elsewhere,
    // and when that is over.
    static Task<Result<std::unique_ptr<Capture>>> start(
        TunOptions options, uint32_t device, std::vector<SocketAddress> hijacked_dns,
        std::shared_ptr<RoutingMarks> marks, std::function<void(bool)> passed_by = nullptr);
    ~Capture();

    // Never ends: drop it.
    Task<> follow_network();

    static void remove_leftovers();

    // While another device takes the place of the one with these options, keeps what programs send
    // from going past both, for as long as the result lives.
    static Result<PacketFilter> hold_traffic(const TunOptions& options, const RoutingMarks& marks);

    // Leads into the device only what already comes from its address. Where the system believes
    // resets only by the way that it would answer by, they still arrive then.
    void say_farewell();

  private:
    Capture(TunOptions options, uint32_t device, std::shared_ptr<RoutingMarks> marks,
            std::function<void(bool)> passed_by, std::unique_ptr<NetworkNotices> notices,
            Surroundings around);

    Task<Result<>> refresh();
    Result<> lead_traffic();
    Result<> update_rules();
    bool is_passed_by() const;
    Result<> face_rivals();
    void pass(uint32_t mark);

    const TunOptions options_;
    const uint32_t device_;
    const std::shared_ptr<RoutingMarks> marks_;
    const std::function<void(bool)> passed_by_;
    const std::unique_ptr<NetworkNotices> notices_;
    Surroundings around_;
    std::optional<PacketFilter> filter_;
    std::optional<PacketFilter> no_ipv6_yet_;
    Surroundings::Passing in_filter_;
    uint32_t first_rule_ = kFirstCaptureRule;
    bool is_passed_ = false;
};

}  // namespace torvale
