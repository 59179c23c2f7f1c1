/*
 * Finds the lowest-numbered rule that fits a host name, an address or a URL without trying them
 * all. RuleListing holds the texts of the rules, and the host index looks them up by number to
 * confirm what a hash suggests. Searches take `lowest`, the first rule number that may be
 * returned, and `best`, a result to beat, which comes back unchanged if nothing lower fits; so the
 * result of one search can be passed to the next. The rules must be handed over in ascending
 * order, since binary searches and early exits depend on it.
 */
#include "rules/rule_index.h"

#include <algorithm>

#include "base/wildcard.h"

namespace torvale {
namespace {

// What every name that fits the pattern ends with: the whole labels behind the last wildcard.
std::string_view fixed_ending(std::string_view pattern) {
    // "ad*.example.com" gives "example.com": the label that the wildcard touches is dropped,
    // because find_by_ending() looks up whole labels only. "example.*" has no dot behind its
    // wildcard and gives nothing. Without a wildcard the search starts at the front, so
    // "example.com" gives "com".
    size_t wildcard = pattern.find_last_of("*?");
    size_t dot = pattern.find('.', wildcard == pattern.npos ? 0 : wildcard);
    return dot == pattern.npos ? std::string_view() : pattern.substr(dot + 1);
}

IpAddress first_address(IpAddress address, int prefix_length) {
    size_t whole = prefix_length / 8;
    if (whole < address.bytes.size()) {
        // For a length of 20, byte 2 is masked with 0xFF00 >> 4 = 0x0FF0, whose low byte keeps the
        // upper four bits. For a multiple of 8 the low byte is 0 and clears the byte. A length
        // that covers all bytes skips this, as there is no byte left to mask.
        address.bytes[whole] &= 0xFF00 >> (prefix_length % 8);
        std::fill(address.bytes.begin() + whole + 1, address.bytes.end(), 0);
    }
    return address;
}

uint64_t network_hash(const IpAddress& address, int prefix_length) {
    return std::hash<IpAddress>()(first_address(address, prefix_length)) + prefix_length;
}

uint32_t find_pattern(const PatternSet& patterns, const std::vector<uint32_t>& rules,
                      std::string_view text, uint32_t lowest, uint32_t best) {
    // Member i of the set belongs to rules[i], so bounds on rule numbers turn into bounds on
    // positions. With rules {2, 5, 9}, lowest 3 and best 9, only position 1, rule 5, is tried.
    const auto first = std::ranges::lower_bound(rules, lowest);
    const auto end = std::lower_bound(first, rules.end(), best);
    if (first == end) return best;
    size_t found = patterns.find(text, first - rules.begin(), end - rules.begin());
    return found == PatternSet::kNone ? best : rules[found];
}

}  // namespace

void RuleListing::add(RuleType type, bool src, std::string_view payload, std::string_view written) {
    // size() is still the number of the rule being added, so this must come before the push_back.
    if (!written.empty()) written_.emplace(size(), written);
    payloads_ += payload;
    // Payloads lie end to end in one string and each rule keeps only its end, in 32 bits, which
    // limits the length of all of them together.
    rules_.push_back({static_cast<uint32_t>(payloads_.size()), type, src});
}

std::string_view RuleListing::shown_payload(uint32_t rule) const {
    const auto written = written_.find(rule);
    return written == written_.end() ? payload(rule) : written->second;
}

std::string_view RuleListing::type(uint32_t rule) const {
    return listing_name(rules_[rule].type, rules_[rule].src);
}

std::string_view RuleListing::payload(uint32_t rule) const {
    // A payload starts where the one before it ends: "abc" and "de" end at 3 and 5, so rule 1 is
    // the 2 characters from 3. The view points into payloads_ and may dangle after another add().
    uint32_t start = rule == 0 ? 0 : rules_[rule - 1].payload_end;
    return std::string_view(payloads_).substr(start, rules_[rule].payload_end - start);
}

HostIndex::HostIndex(std::vector<Rule> rules, const RuleListing& listing) : size_(rules.size()) {
    std::vector<HashIndex::Entry> exact, suffixes, by_ending;
    std::vector<KeywordSet::Keyword> keywords;
    std::vector<PatternSet::Member> patterns;
    for (auto& [rule, test] : rules) {
        std::string_view text = listing.payload(rule);
        if (auto* pattern = std::get_if<Pattern>(&test)) {
            patterns.push_back({text, std::move(*pattern)});
            // Grows in step with `patterns`, so that a position in the set leads back to its rule.
            pattern_rules_.push_back(rule);
            continue;
        }
        switch (std::get<criterion::Host::Match>(test)) {
            case criterion::Host::Match::Exact:
                // Hashed from the back, like the host in find_by_ending(), so that equal endings
                // give equal values.
                exact.push_back({BackwardHash::of(text), rule});
                break;
            case criterion::Host::Match::Suffix:
                suffixes.push_back({BackwardHash::of(text), rule});
                break;
            case criterion::Host::Match::Keyword:
                keywords.push_back({std::string(text), rule});
                break;
            case criterion::Host::Match::Wildcard:
                // Filed under its fixed ending, the pattern is tried only on hosts that share it.
                // Those without one are tried in turn by find().
                if (std::string_view ending = fixed_ending(text); !ending.empty())
                    by_ending.push_back({BackwardHash::of(ending), rule});
                else
                    other_wildcards_.push_back(rule);
                break;
        }
    }
    exact_ = HashIndex(std::move(exact));
    suffixes_ = HashIndex(std::move(suffixes));
    wildcards_by_ending_ = HashIndex(std::move(by_ending));
    keywords_ = KeywordSet(std::move(keywords));
    patterns_ = PatternSet(std::move(patterns), Letters::AnyCase);
}

uint32_t HostIndex::find(std::string_view host, uint32_t lowest, uint32_t best,
                         const RuleListing& listing) const {
    if (size_ == 0) return best;
    best = std::min({best, find_by_ending(host, lowest, listing), keywords_.find_in(host, lowest)});
    for (uint32_t rule : other_wildcards_) {
        // The numbers ascend, so from here on no rule could improve on `best`.
        if (rule >= best) break;
        if (rule >= lowest && wildcard_match(listing.payload(rule), host)) best = rule;
    }
    return find_pattern(patterns_, pattern_rules_, host, lowest, best);
}

uint32_t HostIndex::find_by_ending(std::string_view host, uint32_t lowest,
                                   const RuleListing& listing) const {
    uint32_t best = kNoRule;
    BackwardHash hash;
    // Walks from the last character to the first, so one pass yields the hash of every ending. An
    // empty host finds nothing.
    for (size_t start = host.size(); start > 0;) {
        hash.add(host[--start]);
        // Only endings that begin a label are looked up: for "a.example.com" these are "com",
        // "example.com" and the whole name. So the suffix "example.com" fits that host and
        // "example.com" itself, but not "badexample.com".
        if (start > 0 && host[start - 1] != '.') continue;
        const std::string_view ending = host.substr(start);
        auto is_ending = [&](uint32_t rule) { return listing.payload(rule) == ending; };
        auto fits = [&](uint32_t rule) { return wildcard_match(listing.payload(rule), host); };
        // The hash only proposes candidates; the payload comparison and the wildcard match rule
        // out collisions.
        best = std::min({best, suffixes_.find(hash.value(), lowest, is_ending),
                         wildcards_by_ending_.find(hash.value(), lowest, fits)});
        if (start == 0) best = std::min(best, exact_.find(hash.value(), lowest, is_ending));
    }
    return best;
}

NetworkIndex::NetworkIndex(std::vector<Rule> rules) : rules_(std::move(rules)) {
    std::vector<HashIndex::Entry> entries;
    for (uint32_t position = 0; position < size(); position++) {
        const IpNetwork& network = rules_[position].network;
        // Entries hold positions in rules_, not rule numbers, so that `contains` can reach the
        // network directly.
        entries.push_back({network_hash(network.address, network.prefix_length), position});
        if (rules_[position].resolve) resolving_.push_back(position);
        auto& lengths = network.address.is_v4() ? v4_lengths_ : v6_lengths_;
        // Each length is kept once, since find() makes one lookup for each: networks of /8 and /24
        // alone cost two, however many there are.
        if (std::ranges::find(lengths, network.prefix_length) == lengths.end())
            lengths.push_back(network.prefix_length);
    }
    index_ = HashIndex(std::move(entries));
}

uint32_t NetworkIndex::find(const IpAddress& address, uint32_t lowest, uint32_t best) const {
    const uint32_t from = first_from(lowest);
    uint32_t found = kNoRule;
    auto contains = [&](uint32_t position) { return rules_[position].network.contains(address); };
    for (uint8_t length : address.is_v4() ? v4_lengths_ : v6_lengths_)
        found = std::min(found, index_.find(network_hash(address, length), from, contains));
    // Positions ascend with rule numbers, so the lowest position is the lowest rule. kNoRule is no
    // position and must not reach rule_at().
    return found == kNoRule ? best : std::min(best, rule_at(found));
}

uint32_t NetworkIndex::first_from(uint32_t rule) const {
    auto first = std::ranges::lower_bound(rules_, rule, {}, &Rule::number);
    return static_cast<uint32_t>(first - rules_.begin());
}

// Works in positions, the same measure as RuleProgram::Other::networks_before. The given position
// itself counts, and size() means that none is left.
uint32_t NetworkIndex::next_that_resolves(uint32_t position) const {
    auto next = std::ranges::lower_bound(resolving_, position);
    return next == resolving_.end() ? size() : *next;
}

UrlIndex::UrlIndex(std::vector<Rule> rules, const RuleListing& listing) {
    std::vector<PatternSet::Member> patterns;
    for (Rule& rule : rules) {
        patterns.push_back({listing.payload(rule.number), std::move(rule.pattern)});
        rules_.push_back(rule.number);
    }
    // Letter case counts for URLs, unlike the host patterns above. rules_ was filled in the same
    // order as the members, as find_pattern() expects.
    patterns_ = PatternSet(std::move(patterns), Letters::Exact);
}

uint32_t UrlIndex::find(std::string_view url, uint32_t lowest, uint32_t best) const {
    return find_pattern(patterns_, rules_, url, lowest, best);
}

}  // namespace torvale
