#include "rules/profile_rules.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "rules/evaluation.h"
#include "rules/rule_set.h"
#include "rules/rule_statistics.h"

namespace torvale {
namespace {

// The rules of a profile, as program 0, and its sub-rules.
struct Programs {
    std::vector<RuleProgram> programs;
    std::vector<std::string> names;
    std::vector<std::string> targets;
    std::vector<std::string> scripts;
    std::shared_ptr<const GeoDatabases> geo;
    std::unique_ptr<RuleStatistics> statistics;  // of program 0; null: nobody counts
};

class Matcher final : public RuleMatcher {
  public:
    explicit Matcher(std::shared_ptr<Programs> set) : set_(std::move(set)), lookups_(set_->geo) {
        positions_.reserve(set_->programs.size());
        positions_.emplace_back();
    }

    RuleVerdict next(const RuleMatchInput& input) override {
        static const RulesOff kNone;
        while (!positions_.empty()) {
            Position& at = positions_.back();
            if (at.program >= set_->programs.size() ||
                at.rule >= set_->programs[at.program].rules.size()) {
                positions_.pop_back();
                continue;
            }
            const RuleProgram& program = set_->programs[at.program];
            const bool is_listed = positions_.size() == 1 && at.program == 0;
            RuleStatistics* statistics = is_listed ? set_->statistics.get() : nullptr;

            const Evaluation found =
                evaluate(program, at.rule, statistics ? statistics->off() : kNone, input, lookups_,
                         unanswered_);
            unanswered_ = found.unanswered;
            is_incomplete_ |= found.lacks_request;
            if (statistics) statistics->count_misses(at.rule, found.rule);
            at.rule = found.rule;
            if (found.answer == Answer::Ask) return ask(found);
            if (found.answer == Answer::No) continue;
            if (!found.sub_rule) return match(program, found.rule);
            at.rule++;
            if (positions_.size() == 1) entered_ = found.rule;
            // No list can lead back to itself, so there are never more positions than lists.
            if (positions_.size() < set_->programs.size())
                positions_.push_back({found.sub_rule->program});
        }
        return NoMatch();
    }

    void skip_match() override {
        if (positions_.size() > 1) hit_.reset();
        positions_.back().rule = matched_ + 1;
    }

    void leave_sub_rule() override {
        count_hit();
        if (positions_.size() == 1) return skip_match();
        positions_.resize(1);
    }

    void restart(std::string_view sub_rule) override {
        count_hit();
        auto found = std::find(set_->names.begin() + 1, set_->names.end(), sub_rule);
        bool is_known = found != set_->names.end();
        positions_.assign(1, {is_known ? static_cast<uint32_t>(found - set_->names.begin()) : 0});
        unanswered_ = 0;
    }

    bool is_incomplete() const override { return is_incomplete_; }

    GeoLookups take_lookups() override {
        count_hit();
        return lookups_.texts();
    }

  private:
    struct Position {
        uint32_t program = 0;
        uint32_t rule = 0;  // those before it are done with
    };

    RuleVerdict ask(const Evaluation& found) {
        switch (found.question) {
            case Evaluation::Question::Address:
                return NeedResolve();
            case Evaluation::Question::Process:
                return NeedProcess();
            case Evaluation::Question::Script:
                return NeedScript{found.script, set_->scripts[found.script]};
        }
        return NoMatch();
    }

    RuleVerdict match(const RuleProgram& program, uint32_t rule) {
        matched_ = rule;
        const bool in_sub_rule = positions_.size() > 1;
        const uint32_t listed = in_sub_rule ? entered_ : rule;
        const uint32_t start = positions_[0].program;
        if (start == 0) hit_ = listed;
        if (!in_sub_rule) count_hit();
        const RuleListing& listing = set_->programs[start].rules;
        return RuleMatch{{.top_level = start == 0,
                          .index = listed,
                          .type = std::string(listing.type(listed)),
                          .payload = std::string(listing.shown_payload(listed))},
                         set_->targets[program.targets[rule]],
                         in_sub_rule};
    }

    // A match in a sub-rule is a hit for the rule that led there, once it is clear that it counts.
    void count_hit() {
        if (hit_ && set_->statistics) set_->statistics->count_hit(*hit_);
        hit_.reset();
    }

    std::shared_ptr<Programs> set_;
    AddressLookups lookups_;
    std::vector<Position> positions_;  // the last one is where to go on
    uint32_t matched_ = 0;
    uint32_t entered_ = 0;  // the rule that led from the first list into a sub-rule
    std::optional<uint32_t> hit_;
    uint32_t unanswered_ = 0;
    bool is_incomplete_ = false;
};

class ProgramSet final : public RuleProgramSet {
  public:
    explicit ProgramSet(Programs programs)
        : set_(std::make_shared<Programs>(std::move(programs))) {}

    std::unique_ptr<RuleMatcher> start() override { return std::make_unique<Matcher>(set_); }

    bool reads_requests() const override {
        const auto reads = [](const std::shared_ptr<const RuleSetSlot>& set) {
            const auto* rules = std::get_if<RuleProgram>(&set->get().content);
            return rules && rules->reads_requests;
        };
        return std::ranges::any_of(set_->programs, [&](const RuleProgram& program) {
            return program.reads_requests || std::ranges::any_of(program.mixed_sets, reads);
        });
    }

    std::vector<RuleView> list() const override {
        const RuleProgram& program = set_->programs[0];
        std::vector<RuleView> views(program.rules.size());
        for (uint32_t rule = 0; rule < views.size(); rule++) {
            views[rule].type = program.rules.type(rule);
            views[rule].payload = program.rules.shown_payload(rule);
            views[rule].target = set_->targets[program.targets[rule]];
        }
        if (set_->statistics) set_->statistics->show(views);
        return views;
    }

    RuleUsage usage() const override {
        const RuleProgram& listed = set_->programs[0];
        RuleUsage usage{listed.rules.size(), listed.memory(), 0};
        for (const RuleProgram& program : set_->programs)
            usage.memory += program.memory();
        return usage;
    }

    bool count_hits(bool on) override {
        if (on == (set_->statistics != nullptr)) return false;
        const auto before = std::exchange(
            set_->statistics,
            on ? std::make_unique<RuleStatistics>(set_->programs[0].rules.size()) : nullptr);
        return before && !before->off().empty();
    }

    bool disable(uint32_t rule, bool disabled) override {
        if (!set_->statistics || rule >= set_->programs[0].rules.size()) return false;
        return set_->statistics->disable(rule, disabled);
    }

  private:
    std::shared_ptr<Programs> set_;
};

bool lacks_conditions(const RuleTerm& term) {
    const bool joins = term.type == RuleType::And || term.type == RuleType::Or;
    return (joins && term.terms.empty()) || std::ranges::any_of(term.terms, lacks_conditions);
}

void note_if_empty(std::vector<EmptyRules>& empty, std::string_view list, const RuleLine& line) {
    if (!lacks_conditions(line.term)) return;
    if (empty.empty() || empty.back().list != list) empty.push_back({std::string(list), line.text});
    ++empty.back().count;
}

}  // namespace

Result<CompiledRules> compile_profile_rules(const TextList& rules,
                                            std::span<const SubRuleList> sub_rules,
                                            const RuleSources& sources, size_t optional) {
    CompiledRules compiled;
    ProfileRuleScope scope;
    Programs set{.names = {""}, .geo = sources.geo};
    for (const SubRuleList& list : sub_rules) {
        if (list.name.empty()) return fail(ErrorKind::InvalidInput, "sub-rule name is empty");
        scope.sub_rules.emplace(list.name, static_cast<uint32_t>(set.names.size()));
        set.names.push_back(list.name);
    }

    ProgramBuilder top("rules", sources, &scope);
    for (size_t i = 0; i < rules.size(); i++) {
        auto line = parse_rule_line(rules[i]);
        if (!line) return fail(top.error_at_next(rules[i], line.error()));
        auto added = top.add(*line);
        if (!added && i >= optional) return fail(added.error());
        if (!added) compiled.left_out.emplace_back(i, added.error());
        note_if_empty(compiled.empty, "rules", *line);
    }
    set.programs.push_back(std::move(top).finish());
    for (const SubRuleList& list : sub_rules) {
        const std::string place = fmt::format("sub-rules[{}]", list.name);
        ProgramBuilder builder(place, sources, &scope);
        for (const RuleLine& line : list.rules) {
            TRY(builder.add(line));
            note_if_empty(compiled.empty, place, line);
        }
        set.programs.push_back(std::move(builder).finish());
    }
    set.targets = std::move(scope.targets).take();
    set.scripts = std::move(scope.scripts).take();
    compiled.programs = std::make_shared<ProgramSet>(std::move(set));
    compiled.misses_asn_database = scope.misses_asn_database;
    return compiled;
}

}  // namespace torvale
