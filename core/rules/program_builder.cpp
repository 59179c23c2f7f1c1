/*
 * Turns parsed rule lines, one at a time, into a RuleProgram. add() compiles a line's term into a
 * Condition, gives the rule the next number, records its listing and, in a profile, its target,
 * then has place() sort it into a list for one of the indexes or into `others`. finish() uses the
 * builder up and makes the indexes from those lists, so it comes after the last add(). Rule
 * numbers follow the order of the add() calls, and index searches rely on that order. A null
 * scope_ stands for the rules of a classical rule set, which get no targets and may not use some
 * kinds of rule.
 */
#include "rules/program_builder.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "base/utf8.h"
#include "rules/rule_text.h"

namespace torvale {
namespace {

std::unexpected<Error> refuse(std::string message) {
    return fail(ErrorKind::InvalidInput, std::move(message));
}

template <class Test>
Condition make(Test test) {
    return Condition{std::move(test)};
}

std::unique_ptr<Condition> box(Condition condition) {
    return std::make_unique<Condition>(std::move(condition));
}

AddressChoice address_of(const RuleTerm& term) {
    return {.src = term.src, .resolve = !term.no_resolve};
}

// The term must already hold the value type that goes with its rule type: std::get throws
// std::bad_variant_access on any other.
template <class Value>
const Value& value_of(const RuleTerm& term) {
    return std::get<Value>(term.value);
}

// Looks only at the outermost test, not inside And, Or or Not; is_known_at_once() does that
// descent itself.
template <class... Tests>
bool is_any(const Condition& condition) {
    return (std::holds_alternative<Tests>(condition.test) || ...);
}

// Whether a look at the connection is enough.
bool is_known_at_once(const Condition& condition) {
    using namespace criterion;
    // A compound is known at once only if each of its parts is, so one slow part deep inside makes
    // the whole slow.
    if (const auto* opposite = std::get_if<Not>(&condition.test))
        return is_known_at_once(*opposite->condition);
    if (const auto* all = std::get_if<And>(&condition.test))
        return std::ranges::all_of(all->conditions, is_known_at_once);
    if (const auto* any = std::get_if<Or>(&condition.test))
        return std::ranges::all_of(any->conditions, is_known_at_once);
    // A kind of test that is not listed counts as slow, and compile_all() then leaves it where the
    // rule's text has it.
    return is_any<Host, HostPattern, DomainList, Port, Dscp, Transport, InboundTypes, Names>(
        condition);
}

// A script with resolve_first set does not count, so compile_all() puts no later test ahead of it.
bool only_runs_script(const Condition& condition) {
    const auto* script = std::get_if<criterion::Script>(&condition.test);
    return script && !script->resolve_first;
}

std::vector<std::string> inbound_types(std::vector<std::string> names) {
    // std::erase returns how many it removed, so the pair is added once however often "SOCKS" was
    // named: {"HTTP", "SOCKS"} becomes {"HTTP", "SOCKS4", "SOCKS5"}.
    if (std::erase(names, "SOCKS")) names.insert(names.end(), {"SOCKS4", "SOCKS5"});
    return names;
}

}  // namespace

uint32_t NameTable::number_of(const std::string& name) {
    // The number offered is the position the name would get in names_. For a known name emplace
    // changes nothing and the old number is returned, so numbers stay dense and match the order of
    // names_.
    auto [known, is_new] = numbers_.emplace(name, static_cast<uint32_t>(names_.size()));
    if (is_new) names_.push_back(name);
    return known->second;
}

Error ProgramBuilder::error_at_next(std::string_view text, const Error& error) const {
    // The size of the listing is the number the next rule would get, so this has to be called
    // before that rule is added.
    return error.while_doing(fmt::format("{}[{}] [{}] error", list_, program_.rules.size(), text));
}

Result<> ProgramBuilder::add(const RuleLine& line) {
    // Compiling comes before the rule is listed, so a term that is refused takes up no number.
    auto compiled = compile(line.term);
    if (!compiled) return fail(error_at_next(line.text, compiled.error()));
    Condition condition = std::move(*compiled);
    // Only a host test that is the rule's whole condition gets this flag; those inside And, Or or
    // Not keep the false that compile() gave them. It has to happen before the wrapping below,
    // which hides the host test inside a SubRule.
    if (auto* host = std::get_if<criterion::Host>(&condition.test))
        host->any_name = line.extended_matching;
    if (line.term.type == RuleType::SubRule) {
        // An unknown list has no program: the rule leads nowhere.
        auto program = scope_->sub_rules.find(line.target);
        condition = make(
            criterion::SubRule{box(std::move(condition)),
                               program == scope_->sub_rules.end() ? UINT32_MAX : program->second});
    }

    // Taken before the listing grows, as this is the number under which the listing, the targets
    // and the indexes all know the rule.
    const uint32_t rule = program_.rules.size();
    program_.rules.add(line.term.type, line.term.src, listing_payload(line.term),
                       scope_ ? written_name(line) : "");  // nobody is shown the rules of a set
    // One entry for each rule, in step with the listing, so that a rule number is also an index
    // into `targets`.
    if (scope_) program_.targets.push_back(scope_->targets.number_of(line.target));
    place(rule, std::move(condition));
    return {};
}

// Takes the rule apart by its outermost test. Rules arrive in ascending order, so each list is
// sorted by rule number, which the binary searches in the indexes need. Compounds go to `others`
// even if they hold nothing but host or network tests.
void ProgramBuilder::place(uint32_t rule, Condition condition) {
    // Only the way of matching is kept, since HostIndex reads the text from the listing by rule
    // number.
    if (auto* host = std::get_if<criterion::Host>(&condition.test)) {
        (host->any_name ? all_hosts_ : hosts_).push_back({rule, host->match});
    } else if (auto* pattern = std::get_if<criterion::HostPattern>(&condition.test)) {
        hosts_.push_back({rule, std::move(pattern->pattern)});
    } else if (auto* in = std::get_if<criterion::InNetwork>(&condition.test)) {
        (in->address.src ? source_networks_ : networks_)
            .push_back({rule, in->network, in->address.resolve});
    } else if (auto* url = std::get_if<criterion::Url>(&condition.test)) {
        urls_.push_back({rule, std::move(url->pattern)});
    } else {
        // The number of destination networks listed ahead of this rule, which is also the position
        // of the first one after it. With a network as rule 0, a process name as rule 1 and a
        // network as rule 2, rule 1 gets 1. Source networks do not count.
        const auto networks_before = static_cast<uint32_t>(networks_.size());
        program_.others.push_back({rule, networks_before, std::move(condition)});
    }
}

RuleProgram ProgramBuilder::finish() && {
    // The host and URL indexes read payloads from this listing while they are built, so it must be
    // complete and may be moved out only at the end.
    const RuleListing& rules = program_.rules;
    program_.hosts = HostIndex(std::move(hosts_), rules);
    program_.all_hosts = HostIndex(std::move(all_hosts_), rules);
    program_.source_networks = NetworkIndex(std::move(source_networks_));
    program_.networks = NetworkIndex(std::move(networks_));
    program_.urls = UrlIndex(std::move(urls_), rules);
    program_.others.shrink_to_fit();
    program_.targets.shrink_to_fit();
    return std::move(program_);
}

size_t RuleProgram::memory() const {
    constexpr size_t kIndexed = 24;  // what an index takes for a rule
    // Rules outside `others` are charged a flat rate: of 1000 rules with 10 in `others`, 990 count
    // 24 bytes each, or 23760. What the conditions own on the heap is left out.
    return rules.memory() + targets.capacity() * sizeof(uint32_t) +
           others.capacity() * sizeof(Other) + (rules.size() - others.size()) * kIndexed;
}

// Works down the term recursively, so what a nested term sets on the program, such as
// reads_requests, holds for the whole program.
Result<Condition> ProgramBuilder::compile(const RuleTerm& term) {
    using enum RuleType;
    using Ranges = std::vector<NumberRange>;
    using Names = std::vector<std::string>;
    const std::string& payload = term.payload;
    switch (term.type) {
        case Domain:
            return make(criterion::Host{criterion::Host::Match::Exact, false, payload});
        case DomainSuffix:
            return make(criterion::Host{criterion::Host::Match::Suffix, false, payload});
        case DomainKeyword:
            return make(criterion::Host{criterion::Host::Match::Keyword, false, payload});
        case DomainWildcard:
            return make(criterion::Host{criterion::Host::Match::Wildcard, false, payload});
        case DomainRegex:
            return make(criterion::HostPattern{value_of<Pattern>(term)});
        case GeoSite:
            return make(criterion::DomainList{TRY(sources_.geo->geosite(payload))});
        case GeoIp:
        case SrcGeoIp:
            return compile_country(term);
        case IpAsn:
        case SrcIpAsn:
            return compile_as_number(term);
        case IpCidr:
        case IpCidr6:
        case SrcIpCidr:
            return make(criterion::InNetwork{value_of<IpNetwork>(term), address_of(term)});
        case IpSuffix:
        case SrcIpSuffix:
            return make(criterion::AddressEnd{value_of<IpNetwork>(term), address_of(term)});
        case SrcPort:
            return make(criterion::Port{criterion::Port::Of::Source, value_of<Ranges>(term)});
        case DstPort:
            return make(criterion::Port{criterion::Port::Of::Destination, value_of<Ranges>(term)});
        case InPort:
            return make(criterion::Port{criterion::Port::Of::Inbound, value_of<Ranges>(term)});
        case Dscp:
            return make(criterion::Dscp{value_of<Ranges>(term)});
        case ProcessName:
        case ProcessPath:
            // Exact and wildcard process rules carry their text in lower case; the regex kinds
            // below take their pattern as it was parsed.
            return make(criterion::Process{criterion::Process::Match::Exact,
                                           term.type == ProcessPath, to_lower_utf8(payload)});
        case ProcessNameWildcard:
        case ProcessPathWildcard:
            return make(criterion::Process{criterion::Process::Match::Wildcard,
                                           term.type == ProcessPathWildcard,
                                           to_lower_utf8(payload)});
        case ProcessNameRegex:
        case ProcessPathRegex:
            return make(
                criterion::ProcessPattern{term.type == ProcessPathRegex, value_of<Pattern>(term)});
        case RuleType::Network:
            return make(criterion::Transport{value_of<torvale::Network>(term)});
        case Uid:
            return make(criterion::UserId{value_of<Ranges>(term)});
        case InType:
            return make(criterion::InboundTypes{inbound_types(value_of<Names>(term))});
        case InUser:
            return make(criterion::Names{criterion::Names::Of::InboundUser, value_of<Names>(term)});
        case InName:
            return make(criterion::Names{criterion::Names::Of::Inbound, value_of<Names>(term)});
        case RematchName:
            return make(criterion::Names{criterion::Names::Of::Rematch, value_of<Names>(term)});
        case UrlRegex:
            program_.reads_requests = true;
            return make(criterion::Url{value_of<Pattern>(term)});
        case UserAgent:
            program_.reads_requests = true;
            return make(criterion::UserAgent{payload});
        case And:
            return make(criterion::And{TRY(compile_all(term.terms))});
        case Or:
            return make(criterion::Or{TRY(compile_all(term.terms))});
        case Not:
            // Not and SubRule read the first inner term unchecked, so the term must come with at
            // least one.
            return make(criterion::Not{box(TRY(compile(term.terms[0])))});
        case SubRule:
            // Gives only the condition for entering the sub-rule. add() wraps it, because the list
            // to enter is named by the line's target and not by the term.
            return compile(term.terms[0]);
        case RuleSet:
            return compile_rule_set(term);
        case Script:
            if (!scope_) return refuse("unsupported rule type on classical rule-set: SCRIPT");
            // Scripts are numbered in the scope, so programs built with the same scope share one
            // number for a script of the same name.
            return make(
                criterion::Script{scope_->scripts.number_of(payload), term.requires_resolve});
        case Match:
            return make(criterion::Always());
    }
    return refuse("unsupported rule type");
}

// Keeps the order of the terms, except that tests known at once move ahead of scripts directly
// before them. The first term that fails ends the work with its error.
Result<std::vector<Condition>> ProgramBuilder::compile_all(const std::vector<RuleTerm>& terms) {
    std::vector<Condition> conditions;
    for (const RuleTerm& term : terms) {
        Condition condition = TRY(compile(term));
        // Before scripts, which may then not have to run.
        const auto place =
            is_known_at_once(condition)
                ? std::find_if_not(conditions.rbegin(), conditions.rend(), only_runs_script).base()
                : conditions.end();
        conditions.insert(place, std::move(condition));
    }
    return conditions;
}

Result<Condition> ProgramBuilder::compile_country(const RuleTerm& term) {
    std::string code = to_lower_utf8(term.payload);
    bool negated = code.starts_with('!');
    // The flag serves as the count of characters to erase: "!CN" becomes "cn" with negated set,
    // while "cn" loses nothing.
    code.erase(0, negated);
    // "lan" needs no country database, negated or not, so such a rule compiles without one.
    if (code != "lan") TRY(sources_.geo->require(GeoKind::Country));
    return make(criterion::Country{std::move(code), negated, address_of(term)});
}

Result<Condition> ProgramBuilder::compile_as_number(const RuleTerm& term) {
    if (auto opened = sources_.geo->require(GeoKind::Asn); !opened) {
        auto* fault = opened.error().find<GeoDatabaseFault>();
        // Only a profile may go on, and only when the database is missing. The rule is then
        // compiled all the same and the scope remembers the lack; any other fault refuses the
        // rule.
        if (!scope_ || !fault || !fault->is_missing) return fail(opened.error());
        scope_->misses_asn_database = true;
    }
    return make(criterion::AsNumber{term.payload, address_of(term)});
}

Result<Condition> ProgramBuilder::compile_rule_set(const RuleTerm& term) {
    program_.names_rule_sets = true;
    auto known = sources_.rule_sets->find(term.payload);
    if (known == sources_.rule_sets->end())
        return refuse(fmt::format("rule set [{}] not found", term.payload));
    auto declared = known->second->declared();
    if (!scope_ && declared == RuleSetBehavior::Classical)
        return refuse("classical rule sets cannot reference classical rule sets");
    if (!scope_ && !declared)
        return refuse(
            "a classical rule set can only reference a rule set that declares behavior "
            "domain or ipcidr");
    // Only rules of a profile get here with such a set, as the checks above refused the others.
    // The shared pointer keeps the slot alive with the program, and a set named by two rules is
    // listed twice.
    if (!declared || declared == RuleSetBehavior::Classical)
        program_.mixed_sets.push_back(known->second);
    return make(criterion::RuleSet{known->second, address_of(term)});
}

}  // namespace torvale
