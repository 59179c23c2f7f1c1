#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <set>
#include <utility>

#include "base/address.h"
#include "base/error.h"

namespace torvale {

// The marks that the core's own packets carry, by which the system tells them from those that it is
// to hand to the core. Profiles may set others than the usual one, for all sockets or for some
// nodes. Lives on the main loop.
class RoutingMarks {
  public:
    static constexpr uint32_t kUsual = 0x2022;

    // Call it before the first packet leaves. For each mark the system has rules of its own, which
    // it tries on every packet, so a subscription with ever others gets no further.
    Result<> use(uint32_t mark) {
        constexpr size_t kMost = 256;
        if (all_.contains(mark)) return {};
        if (all_.size() == kMost) return fail(ErrorKind::InvalidInput, "too many routing marks");
        all_.insert(mark);
        if (added_) added_(mark);
        return {};
    }
    const std::set<uint32_t>& all() const { return all_; }

    // Marks lead past a device only where the core itself leads the traffic into it. Past another,
    // each socket has to be bound to an interface: `find` says to which, 0 for none. Null:
    // there is no such device.
    using FindInterface = std::function<Result<uint32_t>(std::optional<IpAddress> toward)>;
    void bind_sockets(FindInterface find) { find_interface_ = std::move(find); }
    Result<uint32_t> interface_toward(std::optional<IpAddress> ip) const {
        return find_interface_ ? find_interface_(std::move(ip)) : 0;
    }

    // `added` is called for each mark that was never used before. Null: nobody wants to know.
    void watch(std::function<void(uint32_t)> added) { added_ = std::move(added); }

  private:
    std::set<uint32_t> all_{kUsual};
    std::function<void(uint32_t)> added_;
    FindInterface find_interface_;
};

}  // namespace torvale
