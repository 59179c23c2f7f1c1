#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "async/fd.h"
#include "net/routing_marks.h"
#include "tun/capture_plan.h"

namespace torvale {

// Leads the machine's traffic into the device for as long as it lives, and follows the changes of
// the network meanwhile. It changes nothing that others have made. What a killed process leaves
// behind leads nowhere wrong, and `clean_up` removes it.
class Capture {
  public:
    // Once the device answers.
    static Result<std::unique_ptr<Capture>> start(TunOptions options, uint32_t device,
                                                  std::vector<SocketAddress> hijacked_dns,
                                                  std::shared_ptr<RoutingMarks> marks);
    ~Capture();

    // Never ends: drop it.
    Task<> follow_network();

    static Result<> clean_up();

  private:
    Capture(TunOptions options, uint32_t device, std::shared_ptr<RoutingMarks> marks, int changes);

    Result<> refresh();
    void pass(uint32_t mark);

    const TunOptions options_;
    const uint32_t device_;
    const std::shared_ptr<RoutingMarks> marks_;
    Fd changes_;
    std::optional<PacketFilter> filter_;
};

}  // namespace torvale
