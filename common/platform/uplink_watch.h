#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "async/task.h"
#include "base/address.h"
#include "base/error.h"
#include "platform/network_notices.h"

namespace torvale {

// How the computer reaches others without this program, whose routes stand elsewhere.
struct Uplink {
    std::string interface;             // empty: not at all
    std::vector<IpAddress> addresses;  // IPv4 only: those of IPv6 change by themselves every day

    bool operator==(const Uplink&) const = default;
};

// Tells when that changes.
class UplinkWatch {
  public:
    static Result<std::unique_ptr<UplinkWatch>> open();

    // The present one at first; later it returns after the next change.
    Task<Uplink> next();

  private:
    explicit UplinkWatch(std::unique_ptr<NetworkNotices> notices) : notices_(std::move(notices)) {}

    const std::unique_ptr<NetworkNotices> notices_;
    std::optional<Uplink> last_;
};

}  // namespace torvale
