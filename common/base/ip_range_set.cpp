#include "base/ip_range_set.h"

#include <algorithm>
#include <bit>
#include <span>
#include <utility>

#include "base/big_endian.h"

namespace torvale {
namespace {

template <class Number>
Number to_number(const IpAddress& address) {
    return big_endian<Number>(address.octets());
}

template <class Number>
IpRange<Number> to_range(const IpNetwork& network) {
    constexpr int kBits = 8 * sizeof(Number);
    const Number address = to_number<Number>(network.address);
    const int host_bits = kBits - std::min<int>(network.prefix_length, kBits);
    const Number host = host_bits == kBits ? ~Number{0} : (Number{1} << host_bits) - 1;
    return {address & ~host, address | host};
}

template <class Number>
void merge(std::vector<IpRange<Number>>& ranges) {
    std::ranges::sort(ranges);
    size_t kept = 0;
    for (const IpRange<Number>& range : ranges) {
        if (kept > 0 && (range.first == 0 || range.first - 1 <= ranges[kept - 1].last))
            ranges[kept - 1].last = std::max(ranges[kept - 1].last, range.last);
        else
            ranges[kept++] = range;
    }
    ranges.resize(kept);
    ranges.shrink_to_fit();
}

template <class Number>
bool contains(const std::vector<IpRange<Number>>& ranges, Number address) {
    auto after = std::ranges::upper_bound(ranges, address, {}, &IpRange<Number>::first);
    return after != ranges.begin() && address <= std::prev(after)->last;
}

int trailing_zeros(uint32_t number) {
    return std::countr_zero(number);
}

int trailing_zeros(unsigned __int128 number) {
    const auto low = uint64_t(number), high = uint64_t(number >> 64);
    return low ? std::countr_zero(low) : 64 + std::countr_zero(high);
}

template <class Number>
IpNetwork cut(std::optional<IpRange<Number>>& range) {
    using Family = IpAddress::Family;
    constexpr int kBits = 8 * sizeof(Number);
    const auto [first, end] = *range;
    int host_bits = trailing_zeros(first);
    const auto last = [&] {
        return host_bits == kBits ? ~Number{0} : first + ((Number{1} << host_bits) - 1);
    };
    while (last() > end)
        --host_bits;
    IpNetwork network{{kBits == 32 ? Family::V4 : Family::V6}, uint8_t(kBits - host_bits)};
    write_big_endian(first, std::span(network.address.bytes).first(sizeof first));
    if (last() == end)
        range.reset();
    else
        range->first = last() + 1;
    return network;
}

}  // namespace

IpNetwork cut_network(std::optional<IpRange<uint32_t>>& range) {
    return cut(range);
}

IpNetwork cut_network(std::optional<IpRange<unsigned __int128>>& range) {
    return cut(range);
}

void IpRanges::add(const IpNetwork& network) {
    if (network.address.is_v4())
        v4.push_back(to_range<uint32_t>(network));
    else
        v6.push_back(to_range<unsigned __int128>(network));
}

IpRangeSet::IpRangeSet(IpRanges ranges) : ranges_(std::move(ranges)) {
    merge(ranges_.v4);
    merge(ranges_.v6);
}

bool IpRangeSet::matches(const IpAddress& address) const {
    return address.is_v4() ? contains(ranges_.v4, to_number<uint32_t>(address))
                           : contains(ranges_.v6, to_number<unsigned __int128>(address));
}

}  // namespace torvale
