#include "rules/runs.h"

#include <algorithm>

#include "base/wildcard.h"

namespace torvale {
namespace {

// What every name that fits the pattern ends with: the whole labels behind the last wildcard.
std::string_view fixed_ending(std::string_view pattern) {
    size_t wildcard = pattern.find_last_of("*?");
    size_t dot = pattern.find('.', wildcard == pattern.npos ? 0 : wildcard);
    return dot == pattern.npos ? std::string_view() : pattern.substr(dot + 1);
}

IpAddress first_address(IpAddress address, int prefix_length) {
    size_t whole = prefix_length / 8;
    if (whole < address.bytes.size()) {
        address.bytes[whole] &= 0xFF00 >> (prefix_length % 8);
        std::fill(address.bytes.begin() + whole + 1, address.bytes.end(), 0);
    }
    return address;
}

uint64_t network_hash(const IpAddress& address, int prefix_length) {
    return std::hash<IpAddress>()(first_address(address, prefix_length)) + prefix_length;
}

}  // namespace

void RuleListing::add(RuleType type, bool src, std::string_view payload) {
    payloads_ += payload;
    rules_.push_back({static_cast<uint32_t>(payloads_.size()), type, src});
}

std::string_view RuleListing::type(uint32_t rule) const {
    return listing_name(rules_[rule].type, rules_[rule].src);
}

std::string_view RuleListing::payload(uint32_t rule) const {
    uint32_t start = rule == 0 ? 0 : rules_[rule - 1].payload_end;
    return std::string_view(payloads_).substr(start, rules_[rule].payload_end - start);
}

DomainRun::DomainRun(std::vector<Condition> tests, uint32_t first, bool any_name,
                     const RuleListing& listing)
    : any_name_(any_name) {
    std::vector<HashIndex::Entry> exact, suffixes, by_ending;
    std::vector<KeywordSet::Keyword> keywords;
    std::vector<PatternSet::Member> patterns;
    uint32_t rule = first;
    for (Condition& condition : tests) {
        std::string_view text = listing.payload(rule);
        if (auto* pattern = std::get_if<test::HostPattern>(&condition.test)) {
            patterns.push_back({text, std::move(pattern->pattern)});
            pattern_rules_.push_back(rule++);
            continue;
        }
        switch (std::get<test::Host>(condition.test).match) {
            case test::Host::Match::Exact:
                exact.push_back({BackwardHash::of(text), rule});
                break;
            case test::Host::Match::Suffix:
                suffixes.push_back({BackwardHash::of(text), rule});
                break;
            case test::Host::Match::Keyword:
                keywords.push_back({std::string(text), rule});
                break;
            case test::Host::Match::Wildcard:
                if (std::string_view ending = fixed_ending(text); !ending.empty())
                    by_ending.push_back({BackwardHash::of(ending), rule});
                else
                    other_wildcards_.push_back(rule);
                break;
        }
        rule++;
    }
    exact_ = HashIndex(std::move(exact));
    suffixes_ = HashIndex(std::move(suffixes));
    wildcards_by_ending_ = HashIndex(std::move(by_ending));
    keywords_ = KeywordSet(std::move(keywords));
    patterns_ = PatternSet(std::move(patterns), Letters::AnyCase);
}

uint32_t DomainRun::find(std::string_view host, uint32_t lowest, const RuleListing& listing) const {
    uint32_t best =
        std::min(find_by_ending(host, lowest, listing), keywords_.find_in(host, lowest));
    for (uint32_t rule : other_wildcards_) {
        if (rule >= best) break;
        if (rule >= lowest && wildcard_match(listing.payload(rule), host)) best = rule;
    }
    auto pattern = std::ranges::lower_bound(pattern_rules_, lowest);
    if (pattern == pattern_rules_.end() || *pattern > best) return best;
    size_t found = patterns_.find(host, pattern - pattern_rules_.begin());
    return found == PatternSet::kNone ? best : std::min(best, pattern_rules_[found]);
}

uint32_t DomainRun::find_by_ending(std::string_view host, uint32_t lowest,
                                   const RuleListing& listing) const {
    uint32_t best = kNoRule;
    BackwardHash hash;
    for (size_t start = host.size(); start > 0;) {
        hash.add(host[--start]);
        if (start > 0 && host[start - 1] != '.') continue;
        const std::string_view ending = host.substr(start);
        auto is_ending = [&](uint32_t rule) { return listing.payload(rule) == ending; };
        auto fits = [&](uint32_t rule) { return wildcard_match(listing.payload(rule), host); };
        best = std::min({best, suffixes_.find(hash.value(), lowest, is_ending),
                         wildcards_by_ending_.find(hash.value(), lowest, fits)});
        if (start == 0) best = std::min(best, exact_.find(hash.value(), lowest, is_ending));
    }
    return best;
}

NetworkRun::NetworkRun(std::vector<IpNetwork> networks, uint32_t first, AddressChoice address)
    : networks_(std::move(networks)), first_(first), address_(address) {
    std::vector<HashIndex::Entry> entries;
    for (uint32_t i = 0; i < networks_.size(); i++) {
        const IpNetwork& network = networks_[i];
        entries.push_back({network_hash(network.address, network.prefix_length), first + i});
        auto& lengths = network.address.is_v4() ? v4_lengths_ : v6_lengths_;
        if (std::ranges::find(lengths, network.prefix_length) == lengths.end())
            lengths.push_back(network.prefix_length);
    }
    index_ = HashIndex(std::move(entries));
}

uint32_t NetworkRun::find(const IpAddress& address, uint32_t lowest) const {
    uint32_t best = kNoRule;
    auto contains = [&](uint32_t rule) { return networks_[rule - first_].contains(address); };
    for (uint8_t length : address.is_v4() ? v4_lengths_ : v6_lengths_)
        best = std::min(best, index_.find(network_hash(address, length), lowest, contains));
    return best;
}

uint32_t UrlRun::find(std::string_view url, uint32_t lowest) const {
    size_t found = patterns_.find(url, std::max(lowest, first_) - first_);
    return found == PatternSet::kNone ? kNoRule : first_ + static_cast<uint32_t>(found);
}

}  // namespace torvale
