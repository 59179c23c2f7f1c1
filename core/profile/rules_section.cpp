#include "profile/rules_section.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <span>
#include <unordered_map>

#include "mitm/modules/rule_lines.h"
#include "options/section_reader.h"
#include "profile/option_result.h"

namespace torvale {
namespace {

using Level = ProfileWarning::Level;
using Warnings = std::vector<ProfileWarning>;

const std::string* find_missing(const RuleTerm& rule, RuleType type, const NameSet& names) {
    const std::string* missing = nullptr;
    for_each_term(rule, [&](const RuleTerm& term) {
        if (!missing && term.type == type && !names.contains(term.payload)) missing = &term.payload;
    });
    return missing;
}

// Whoever looks at one list of rules. Remembers which of them can't be reached.
class ListChecker {
  public:
    ListChecker(std::string path, const RuleReferences& references, const NameSet& sub_rules,
                Warnings& warnings)
        : path_(std::move(path)),
          references_(references),
          sub_rules_(sub_rules),
          warnings_(warnings) {}

    enum class Place : uint8_t { Profile, SubRule, Module };

    RuleLine check(std::string_view line, size_t index, Place place) {
        try {
            auto rule = parse_rule_line(line);
            if (!rule) throw OptionError(rule.error().text());
            check_references(*rule, index, place);
            note_reach(*rule);
            return std::move(*rule);
        } catch (OptionError& error) {
            error.message.insert(0, fmt::format("{}[{}] [{}] error: ", path_, index, line));
            throw;
        }
    }

    void warn_of_unreachable_rules() {
        if (after_match_ > 0)
            warn(Level::Info, "rule_unreachable", path_,
                 fmt::format("{} rules after MATCH are never reached", after_match_));
        if (wildcards_ == 0) return;
        const std::string more = wildcards_ > 1 ? fmt::format(" and {} more", wildcards_ - 1) : "";
        warn(Level::Info, "rule_never_matches", path_,
             fmt::format("[{}]{} never match: DOMAIN and DOMAIN-SUFFIX take no wildcard, use "
                         "DOMAIN-WILDCARD",
                         first_wildcard_, more));
    }

  private:
    std::string place_of(size_t index) const { return fmt::format("{}[{}]", path_, index); }

    void warn(Level level, std::string code, std::string path, std::string message) {
        warnings_.push_back({.level = level,
                             .code = std::move(code),
                             .path = std::move(path),
                             .message = std::move(message)});
    }

    void check_references(const RuleLine& rule, size_t index, Place place) {
        for_each_term(rule.term, [](const RuleTerm& term) {
            if (term.type == RuleType::Uid) throw OptionError("uid rule not support this platform");
        });
        check_target(rule, index, place);
        if (auto* name = find_missing_rule_set(rule.term, references_.rule_sets))
            throw OptionError(fmt::format("rule set [{}] not found", *name));
        if (auto* name = find_missing(rule.term, RuleType::Script, references_.scripts)) {
            std::string message = fmt::format("rule script [{}] not found", *name);
            if (place == Place::Module) throw OptionError(std::move(message));
            warn(Level::Warning, "rule_unknown_script", place_of(index),
                 message + ", so the rule never matches");
        }
    }

    void check_target(const RuleLine& rule, size_t index, Place place) {
        const std::string& target = rule.target;
        const bool is_outbound =
            references_.outbounds.is_known(target) || is_builtin_outbound(target);
        if (rule.term.type != RuleType::SubRule) {
            if (!is_outbound) throw OptionError(fmt::format("proxy [{}] not found", target));
            return;
        }
        if (place == Place::SubRule || sub_rules_.contains(target)) return;
        if (!is_outbound) throw OptionError(fmt::format("sub-rule [{}] not found", target));
        warn(
            Level::Info, "rule_never_matches", place_of(index),
            fmt::format("SUB-RULE target {} is not a sub-rule, so the rule never matches", target));
    }

    void note_reach(const RuleLine& rule) {
        const RuleType type = rule.term.type;
        if (has_match_) {
            ++after_match_;
        } else if ((type == RuleType::Domain || type == RuleType::DomainSuffix) &&
                   rule.term.payload.find_first_of("*+") != std::string::npos) {
            if (wildcards_++ == 0) first_wildcard_ = rule.text;
        }
        has_match_ |= type == RuleType::Match;
    }

    std::string path_;
    const RuleReferences& references_;
    const NameSet& sub_rules_;
    Warnings& warnings_;

    bool has_match_ = false;
    size_t after_match_ = 0;
    size_t wildcards_ = 0;
    std::string first_wildcard_;
};

using Place = ListChecker::Place;

std::string write_module_rule(const ipc::MitmModuleRule& rule,
                              const std::map<std::string, std::string>& policies) {
    std::string line = mitm::write_for_profile(rule.rule) + ",";
    if (rule.policy.builtin) {
        line += *rule.policy.builtin;
    } else {
        const std::string name = rule.policy.named.value_or("");
        const auto policy = policies.find(name);
        line += policy == policies.end() ? name : policy->second;
    }
    if (rule.no_resolve) line += ",no-resolve";
    if (rule.extended_matching) line += ",extended-matching";
    if (rule.requires_resolve) line += ",requires-resolve";
    return line;
}

// Rules that are tried one by one, as no index answers them all at once.
struct SlowRules {
    uint64_t count = 0;
    std::map<std::string, uint64_t> entered;  // how often each of the other lists

    void add(const RuleLine& rule) {
        using enum RuleType;
        constexpr RuleType kIndexed[] = {Domain,      DomainSuffix,   DomainKeyword,
                                         DomainRegex, DomainWildcard, IpCidr,
                                         IpCidr6,     SrcIpCidr,      UrlRegex};
        if (std::ranges::count(kIndexed, rule.term.type) > 0) return;
        ++count;
        if (rule.term.type == SubRule) ++entered[rule.target];
    }
};

// Lists of rules may lead into one another, but never back, nor so often that each connection would
// have to pass millions of rules.
class WayCheck {
  public:
    explicit WayCheck(std::span<const SubRuleList> lists) {
        for (const SubRuleList& list : lists)
            lists_.emplace(list.name, &list);
    }

    void run(const SlowRules& profile, std::span<const SubRuleList> lists) {
        for (const SubRuleList& list : lists) {
            if (lengths_.emplace(list.name, kOpen).second) open_.push_back({&list});
            while (!open_.empty())
                step();
        }
        (void)length_of("rules", profile);
    }

  private:
    static constexpr uint64_t kOpen = UINT64_MAX;  // in place of a list's length

    struct Open {
        const SubRuleList* list;
        size_t next = 0;
        SlowRules slow = {};
    };

    uint64_t length_of(std::string_view list, const SlowRules& slow) const {
        constexpr uint64_t kMostRules = 1'000'000;
        uint64_t length = slow.count;
        for (const auto& [target, times] : slow.entered)
            if (const auto known = lengths_.find(target); known != lengths_.end())
                length += times * known->second;
        if (length > kMostRules)
            throw OptionError(fmt::format("sub-rule error: [{}] leads through more than {} rules",
                                          brief_name(list), kMostRules));
        return length;
    }

    void step() {
        Open& top = open_.back();
        const auto& [name, rules] = *top.list;
        if (top.next == rules.size()) {
            lengths_[name] = length_of(name, top.slow);
            open_.pop_back();
            return;
        }
        const size_t index = top.next++;
        const RuleLine& rule = rules[index];
        top.slow.add(rule);
        if (rule.term.type != RuleType::SubRule) return;
        auto target = lists_.find(rule.target);
        if (target == lists_.end())
            throw OptionError(fmt::format("sub-rules[{}][{}] [{}] error: sub-rule [{}] not found",
                                          name, index, rule.text, rule.target));
        auto [length, is_new] = lengths_.emplace(rule.target, kOpen);
        if (is_new) {
            open_.push_back({target->second});
        } else if (length->second == kOpen) {
            refuse_cycle(rule.target);
        }
    }

    [[noreturn]] void refuse_cycle(const std::string& closing) const {
        std::vector<std::string_view> names;
        for (const Open& open : open_)
            names.push_back(open.list->name);
        names.push_back(closing);
        throw OptionError(
            fmt::format("sub-rule error: circular references [{}]", fmt::join(names, "->")));
    }

    std::unordered_map<std::string_view, const SubRuleList*> lists_;
    std::unordered_map<std::string_view, uint64_t> lengths_;
    std::vector<Open> open_;
};

}  // namespace

const std::string* find_missing_rule_set(const RuleTerm& rule, const NameSet& rule_sets) {
    return find_missing(rule, RuleType::RuleSet, rule_sets);
}

ProfileRules read_rules(
    TextList rules, const std::vector<uint32_t>& lines,
    const std::vector<std::pair<std::string, std::vector<std::string>>>& sub_rules,
    mitm::Interception& interception, const RuleReferences& references, Warnings& warnings) {
    NameSet sub_rule_names;
    for (const auto& list : sub_rules)
        sub_rule_names.insert(list.first);

    ListChecker checker("rules", references, sub_rule_names, warnings);
    SlowRules slow;
    for (size_t i = 0; i < rules.size(); ++i)
        at_line(lines, i, [&] { slow.add(checker.check(rules[i], i, Place::Profile)); });
    checker.warn_of_unreachable_rules();

    ProfileRules result;
    for (uint32_t module = 0; module < interception.modules.size(); ++module) {
        mitm::ListedModule& listed = interception.modules[module];
        if (!listed.is_active()) continue;
        for (const ipc::MitmModuleRule& rule : listed.module.view.rules) {
            const std::string line = write_module_rule(rule, interception.policies);
            ListChecker single("rules", references, sub_rule_names, warnings);
            try {
                single.check(line, 0, Place::Module);
            } catch (const OptionError& error) {
                listed.refused_rules.push_back({rule.line, error.message});
                continue;
            }
            single.warn_of_unreachable_rules();
            result.rules.add(line);
            result.origins.push_back(module);
        }
    }
    if (result.rules.empty()) {
        result.rules = std::move(rules);
    } else {
        for (size_t i = 0; i < rules.size(); ++i)
            result.rules.add(rules[i]);
    }

    for (const auto& [name, list] : sub_rules) {
        if (name.empty()) throw OptionError("sub-rule name is empty");
        ListChecker sub(fmt::format("sub-rules[{}]", brief_name(name)), references, sub_rule_names,
                        warnings);
        std::vector<RuleLine> checked;
        for (size_t i = 0; i < list.size(); ++i)
            checked.push_back(sub.check(list[i], i, Place::SubRule));
        sub.warn_of_unreachable_rules();
        result.sub_rules.push_back({name, std::move(checked)});
    }
    WayCheck(result.sub_rules).run(slow, result.sub_rules);
    return result;
}

}  // namespace torvale
