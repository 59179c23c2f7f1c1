#include "rules/rule_set_dump.h"

#include <algorithm>
#include <bit>
#include <variant>

#include "base/big_endian.h"
#include "base/byte_budget.h"
#include "rules/ors_file.h"

namespace torvale {
namespace {

constexpr uint64_t kLongest = 128 << 20;

int trailing_zeros(uint32_t number) {
    return std::countr_zero(number);
}

int trailing_zeros(unsigned __int128 number) {
    const auto low = uint64_t(number), high = uint64_t(number >> 64);
    return low ? std::countr_zero(low) : 64 + std::countr_zero(high);
}

template <class Number>
IpAddress to_address(Number number) {
    using Family = IpAddress::Family;
    IpAddress address{sizeof number == 4 ? Family::V4 : Family::V6};
    write_big_endian(number, std::span(address.bytes).first(sizeof number));
    return address;
}

// Each network is the largest that begins where the last one ended and doesn't reach too far.
template <class Number>
Result<> add_networks(IpRange<Number> range, ByteBudget& budget, std::string& text) {
    constexpr int kBits = 8 * sizeof(Number);
    for (;;) {
        int host_bits = trailing_zeros(range.first);
        const auto last = [&] {
            return host_bits == kBits ? ~Number{0} : range.first + ((Number{1} << host_bits) - 1);
        };
        while (last() > range.last)
            --host_bits;
        const IpNetwork network{to_address(range.first), uint8_t(kBits - host_bits)};
        const std::string line = network.text() + "\n";
        TRY(budget.spend(line.size()));
        text += line;
        if (last() == range.last) return {};
        range.first = last() + 1;
    }
}

Result<std::string> dump(const DomainSet& domains) {
    std::string text;
    for (const std::string& pattern : TRY(domains.patterns(kLongest)))
        text += pattern + "\n";
    return text;
}

Result<std::string> dump(const IpRangeSet& networks) {
    std::string text;
    ByteBudget budget(kLongest);
    for (const auto& range : networks.ranges().v4)
        TRY(add_networks(range, budget, text));
    for (const auto& range : networks.ranges().v6)
        TRY(add_networks(range, budget, text));
    return text;
}

template <class Content>
Result<std::string> dump_as(RuleSetBehavior behavior, std::string_view file) {
    const RuleSet set = TRY(read_ors(file, behavior, kLongest));
    if (set.rule_count == 0) return fail(ErrorKind::InvalidData, "empty rule");
    return dump(std::get<Content>(set.content));
}

}  // namespace

Result<std::string> dump_rule_set(std::string_view file) {
    auto domains = dump_as<DomainSet>(RuleSetBehavior::Domain, file);
    if (domains) return domains;
    auto networks = dump_as<IpRangeSet>(RuleSetBehavior::IpCidr, file);
    if (networks) return networks;
    return fail(ErrorKind::InvalidData, domains.error().text() + "\n" + networks.error().text());
}

}  // namespace torvale
