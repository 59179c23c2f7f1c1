/*
 * Sorts rules by the phase they run in and finds those a URL concerns in two steps. The
 * constructor moves the lists into one shared table, enters the rules for requests or responses,
 * and builds a pattern index over the entries of each phase. A lookup takes candidates from that
 * index, runs their regexes, and adds each match to the list of its kind. Entries point into the
 * table's own lists, which therefore must not change once they are entered.
 */
#include "mitm/match/rule_index.h"

#include <concepts>
#include <optional>
#include <utility>

#include "regex/pattern_index.h"
#include "regex/shared_time.h"

namespace torvale::mitm {
namespace {

const RulePattern* address_of(const RulePattern& pattern) {
    return &pattern;
}
const RulePattern* address_of(const std::optional<RulePattern>& pattern) {
    return pattern ? &*pattern : nullptr;
}

// Absent: exchanges have nothing to do with the rule.
template <class Rule>
std::optional<Phase> phase_of(const Rule& rule) {
    // A script tells its phase by its kind, and the kinds that belong to no exchange get no phase
    // and so no entry. A record without a phase member is for requests.
    if constexpr (std::derived_from<Rule, Script>) {
        if (rule.kind == Script::Kind::HttpRequest) return Phase::Request;
        if (rule.kind == Script::Kind::HttpResponse) return Phase::Response;
        return {};
    } else if constexpr (requires { rule.phase; }) {
        return rule.phase;
    } else {
        return Phase::Request;
    }
}

}  // namespace

struct RuleIndex::Tables {
    // A rule as the member of a `MatchingRules` to which it belongs.
    struct Entry {
        const RulePattern* pattern;  // null: it matches every URL
        // Knows the rule's real type, which the bare pointer has lost, so one vector holds entries
        // of every kind.
        void (*add)(MatchingRules& rules, const void* rule);
        const void* rule;
    };
    struct OfPhase {
        // Entry n and pattern n belong together: find() uses the numbers of the one to look into
        // the other.
        std::vector<Entry> entries;
        PatternIndex patterns;
    };

    explicit Tables(RuleLists rules);

    template <auto list, class Rule>
    void enter(const std::vector<Rule>& rules);

    const RuleLists lists;
    OfPhase of_requests;
    OfPhase of_responses;
};

template <auto list, class Rule>
void RuleIndex::Tables::enter(const std::vector<Rule>& rules) {
    const auto add = [](MatchingRules& matching, const void* rule) {
        (matching.*list).push_back(static_cast<const Rule*>(rule));
    };
    for (const Rule& rule : rules)
        if (const auto phase = phase_of(rule))
            (phase == Phase::Request ? of_requests : of_responses)
                .entries.push_back({address_of(rule.pattern), add, &rule});
}

RuleIndex::Tables::Tables(RuleLists rules) : lists(std::move(rules)) {
    enter<&MatchingRules::header_rewrites>(lists.header_rewrites);
    enter<&MatchingRules::url_rewrites>(lists.url_rewrites);
    enter<&MatchingRules::map_locals>(lists.map_locals);
    enter<&MatchingRules::request_body_mocks>(lists.request_body_mocks);
    enter<&MatchingRules::body_rewrites>(lists.body_rewrites);
    enter<&MatchingRules::scripts>(lists.scripts);
    for (OfPhase* phase : {&of_requests, &of_responses}) {
        std::vector<std::string_view> patterns;
        // A rule without a pattern takes a place too, or the numbers of later ones would shift.
        for (const Entry& entry : phase->entries)
            patterns.push_back(entry.pattern ? std::string_view(entry.pattern->text()) : "");
        phase->patterns = PatternIndex(patterns, "https://");
    }
}

RuleIndex::RuleIndex() : RuleIndex(RuleLists()) {}

RuleIndex::RuleIndex(RuleLists rules) : tables_(std::make_shared<const Tables>(std::move(rules))) {}

MatchingRules RuleIndex::find(Phase phase, std::string_view url) const {
    const auto& [entries, patterns] =
        phase == Phase::Request ? tables_->of_requests : tables_->of_responses;
    MatchingRules matching;
    // Stays alive across the loop, so it spans all the matches of one lookup and not each by
    // itself.
    const SharedTime time;
    for (const size_t candidate : patterns.find_candidates(url)) {
        const Tables::Entry& entry = entries[candidate];
        const auto* compiled = entry.pattern ? &entry.pattern->compiled() : nullptr;
        // A rule without a pattern is added for any URL, one whose pattern did not compile for
        // none.
        if (!compiled || (*compiled && (*compiled)->matches(url))) entry.add(matching, entry.rule);
    }
    return matching;
}

const RuleLists& RuleIndex::rules() const {
    return tables_->lists;
}

bool RuleIndex::has_exchange_rules() const {
    return !tables_->of_requests.entries.empty() || !tables_->of_responses.entries.empty();
}

const ActiveScript* RuleIndex::find_script(Script::Kind kind, std::string_view name) const {
    // Goes over the list itself, so it also finds scripts that no phase has an entry for.
    for (const ActiveScript& script : tables_->lists.scripts)
        if (script.kind == kind && script.name == name) return &script;
    return nullptr;
}

}  // namespace torvale::mitm
