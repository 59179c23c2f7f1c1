#include "rules/rule_set_compiler.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/byte_budget.h"
#include "base/text.h"
#include "rules/ors_file.h"
#include "rules/rule_set_payload.h"

namespace torvale {
namespace {

constexpr uint64_t kLongestUnpacked = 128 << 20;

struct PlainLists {
    TextList domains;
    TextList networks;
};

// Takes "DOMAIN,a.b", "DOMAIN-SUFFIX,a.b" or "IP-CIDR,10.0.0.0/8" as lists have it; false for every
// other rule.
bool add_plain_rule(std::string_view line, PlainLists& lists) {
    auto parts = split_once(line, ",");
    if (!parts || parts->second.contains(',')) return false;
    const std::string type = to_upper(trim(parts->first));
    const std::string value(trim(parts->second));
    if (type == "IP-CIDR" || type == "IP-CIDR6") {
        if (!IpNetwork::parse(value)) return false;
        lists.networks.add(value);
        return true;
    }
    if (type != "DOMAIN" && type != "DOMAIN-SUFFIX") return false;
    if (value.empty() || value[0] == '.' || value.find_first_of("+*/") != value.npos) return false;
    lists.domains.add(type == "DOMAIN" ? value : "+." + value);
    return true;
}

// Rules about nothing but domains, or nothing but networks, are as good as a list of them.
std::optional<PlainLists> read_plain_rules(const TextList& entries) {
    PlainLists lists;
    for (size_t i = 0; i < entries.size(); i++) {
        if (!add_plain_rule(entries[i], lists)) return {};
        if (!lists.domains.empty() && !lists.networks.empty()) return {};
    }
    return lists;
}

// Tells domains, networks and addresses apart. Absent when the entries are rules.
std::optional<PlainLists> read_plain_lists(const TextList& entries) {
    PlainLists lists;
    for (size_t i = 0; i < entries.size(); i++) {
        std::string_view entry = entries[i];
        if (entry.contains(',')) return read_plain_rules(entries);
        if (auto address = IpAddress::parse(entry))
            lists.networks.add(fmt::format("{}/{}", entry, address->octets().size() * 8));
        else
            (IpNetwork::parse(entry) ? lists.networks : lists.domains).add(entry);
    }
    return lists;
}

// A few tell what is wrong with a list; millions would fill the memory and the log.
void leave_out(CompiledRuleSet& out, std::string warning) {
    constexpr size_t kMostWarnings = 10;
    if (++out.left_out <= kMostWarnings) out.warnings.push_back(std::move(warning));
}

DomainSet build_domains(const TextList& entries, uint64_t& count, CompiledRuleSet& out) {
    DomainSetBuilder builder;
    for (size_t i = 0; i < entries.size(); i++) {
        std::string_view entry = entries[i];
        auto added = entry.contains('/')
                         ? fail(ErrorKind::InvalidInput,
                                fmt::format("invalid domain {}: slash is not allowed", entry))
                         : builder.add(entry);
        if (added)
            count++;
        else
            leave_out(out, "skip invalid domain from rule provider: " + added.error().text());
    }
    return std::move(builder).build();
}

IpRangeSet build_networks(const TextList& entries, uint64_t& count, CompiledRuleSet& out) {
    IpRanges ranges;
    for (size_t i = 0; i < entries.size(); i++) {
        if (auto network = IpNetwork::parse(entries[i])) {
            ranges.add(*network);
            count++;
        } else {
            leave_out(out, fmt::format("invalid Ipcidr:[{}]", entries[i]));
        }
    }
    return IpRangeSet(std::move(ranges));
}

RuleProgram build_program(const TextList& entries, const RuleSources& sources,
                          CompiledRuleSet& out) {
    ProgramBuilder builder("classical", sources, nullptr);
    for (size_t i = 0; i < entries.size(); i++) {
        auto line = parse_rule_set_line(entries[i]);
        auto added = line ? builder.add(*line) : fail(line.error());
        if (added) continue;
        const Error& error = added.error();
        leave_out(out,
                  fmt::format("parse classical rule [{}] error: {}", entries[i], error.text()));
        auto* fault = error.find<GeoDatabaseFault>();
        auto is_same = [&](const GeoDatabaseFault& known) {
            return known.kind == fault->kind && known.is_missing == fault->is_missing;
        };
        if (fault && std::ranges::none_of(out.geo_faults, is_same))
            out.geo_faults.push_back(*fault);
    }
    return std::move(builder).finish();
}

std::unexpected<Error> refuse(RuleSetFault::Reason reason, std::string details = {}) {
    return fail(
        Error(ErrorKind::InvalidData, std::make_shared<RuleSetFault>(reason, std::move(details))));
}

Result<InspectedRuleSet> examine_compact(std::string_view file) {
    auto set = read_ors(file, {}, kLongestUnpacked);
    if (set && set->rule_count > 0) return InspectedRuleSet{RuleSetFormat::Ors, set->behavior()};
    if (!set && set.error().find<BudgetExceeded>())
        return refuse(RuleSetFault::Reason::TooLarge, ": " + set.error().text());
    return refuse(RuleSetFault::Reason::Invalid);
}

Result<InspectedRuleSet> convert(std::string_view file, bool may_be_empty, bool may_mix) {
    auto payload = read_rule_set_payload(file, {});
    if (!payload) return refuse(RuleSetFault::Reason::Invalid);
    if (payload->format == RuleSetFormat::Ors) return examine_compact(file);

    InspectedRuleSet out{payload->format, RuleSetBehavior::Classical};
    if (payload->entries.empty() && !may_be_empty) return refuse(RuleSetFault::Reason::Empty);
    auto lists = read_plain_lists(payload->entries);
    if (!lists || payload->entries.empty()) return out;
    if (!lists->domains.empty() && !lists->networks.empty()) {
        if (may_mix) return out;
        return refuse(RuleSetFault::Reason::Mixed);
    }

    uint64_t count = 0;
    CompiledRuleSet left_out;
    if (lists->networks.empty()) {
        out.behavior = RuleSetBehavior::Domain;
        DomainSet domains = build_domains(lists->domains, count, left_out);
        if (count > 0) out.compact = write_ors(domains, count);
    } else {
        out.behavior = RuleSetBehavior::IpCidr;
        out.compact = write_ors(build_networks(lists->networks, count, left_out), count);
    }
    if (count == 0) return refuse(RuleSetFault::Reason::Empty);
    return out;
}

}  // namespace

std::string RuleSetFault::text() const {
    constexpr std::string_view kTexts[] = {
        "rule set has no usable entries", "rule set mixes domains and IP ranges",
        "rule set is not a readable ors file", "rule set exceeds size limit"};
    return std::string(kTexts[size_t(reason)]) + details;
}

CompiledRuleSet compile_rule_set(const TextList& entries, std::optional<RuleSetBehavior> behavior,
                                 const RuleSources& sources) {
    std::optional<PlainLists> lists;
    if (!behavior) lists = read_plain_lists(entries);
    if (behavior == RuleSetBehavior::Domain) lists = {.domains = entries};
    if (behavior == RuleSetBehavior::IpCidr) lists = {.networks = entries};
    const bool has_domains =
        behavior == RuleSetBehavior::Domain || (lists && !lists->domains.empty());
    const bool has_networks =
        behavior == RuleSetBehavior::IpCidr || (lists && !lists->networks.empty());

    CompiledRuleSet out;
    RuleSet set;
    if (has_domains) set.content = build_domains(lists->domains, set.rule_count, out);
    if (has_networks) {
        IpRangeSet networks = build_networks(lists->networks, set.rule_count, out);
        if (has_domains)
            set.content =
                RuleSet::Mixed{std::move(std::get<DomainSet>(set.content)), std::move(networks)};
        else
            set.content = std::move(networks);
    }
    if (!has_domains && !has_networks) {
        RuleProgram program = build_program(entries, sources, out);
        set.rule_count = program.rules.size();
        set.content = std::move(program);
    }
    out.set = std::make_shared<const RuleSet>(std::move(set));
    return out;
}

Result<CompiledRuleSet> compile_rule_set_file(std::string_view file,
                                              std::optional<RuleSetFormat> format,
                                              std::optional<RuleSetBehavior> behavior,
                                              uint64_t size_limit, const RuleSources& sources) {
    RuleSetPayload payload = TRY(read_rule_set_payload(file, format));
    CompiledRuleSet out;
    if (payload.format == RuleSetFormat::Ors) {
        if (behavior == RuleSetBehavior::Classical)
            return fail(ErrorKind::InvalidData, "invalid format");
        out.set = std::make_shared<const RuleSet>(TRY(read_ors(file, behavior, size_limit)));
    } else {
        if (payload.format == RuleSetFormat::DomainSet && !behavior)
            behavior = RuleSetBehavior::Domain;
        out = compile_rule_set(payload.entries, behavior, sources);
        const bool is_useless = out.set->rule_count == 0 && !out.warnings.empty();
        if (is_useless && out.geo_faults.empty())
            return fail(ErrorKind::InvalidData,
                        "rule set has no usable entries: " + out.warnings.front());
    }
    out.format = payload.format;
    return out;
}

Result<InspectedRuleSet> inspect_rule_set(std::string_view file, bool may_be_empty) {
    auto inspected = convert(file, may_be_empty, true);
    if (inspected) inspected->compact.clear();
    return inspected;
}

Result<InspectedRuleSet> convert_rule_set(std::string_view file, bool may_be_empty) {
    return convert(file, may_be_empty, false);
}

}  // namespace torvale
