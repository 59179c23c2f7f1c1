#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <vector>

#include "base/address.h"
#include "base/matchers.h"

namespace torvale {

// Addresses as numbers, both ends included.
template <class Number>
struct IpRange {
    Number first;
    Number last;

    auto operator<=>(const IpRange&) const = default;
};

// Cuts off the largest network that begins where the range does, and leaves nothing behind the last
// one: so a range falls into as few networks as can be.
IpNetwork cut_network(std::optional<IpRange<uint32_t>>& range);
IpNetwork cut_network(std::optional<IpRange<unsigned __int128>>& range);

// What an `IpRangeSet` is made of: ranges in any order, which may overlap.
struct IpRanges {
    std::vector<IpRange<uint32_t>> v4;
    std::vector<IpRange<unsigned __int128>> v6;

    void add(const IpNetwork& network);
};

// Tells in a few steps whether an address lies in one of many networks.
class IpRangeSet final : public IpMatcher {
  public:
    IpRangeSet() = default;
    explicit IpRangeSet(IpRanges ranges);

    bool matches(const IpAddress& address) const override;

    // Sorted, and as few as possible: no two of them overlap or touch.
    const IpRanges& ranges() const { return ranges_; }

    size_t memory() const {
        return ranges_.v4.capacity() * sizeof(IpRange<uint32_t>) +
               ranges_.v6.capacity() * sizeof(IpRange<unsigned __int128>);
    }

  private:
    IpRanges ranges_;
};

}  // namespace torvale
