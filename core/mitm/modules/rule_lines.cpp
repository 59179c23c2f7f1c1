#include "mitm/modules/rule_lines.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/find_word.h"
#include "base/hex.h"
#include "base/number.h"
#include "base/text.h"
#include "crypto/hash.h"
#include "mitm/modules/splitting.h"
#include "mitm/rules/line_fields.h"

namespace torvale::mitm {
namespace {

using Fields = std::vector<std::string_view>;
using Source = ipc::MitmRuleSetSource;

constexpr std::string_view kLocalNetworks[] = {
    "DOMAIN-SUFFIX,local",    "IP-CIDR,0.0.0.0/8",    "IP-CIDR,10.0.0.0/8",
    "IP-CIDR,100.64.0.0/10",  "IP-CIDR,127.0.0.0/8",  "IP-CIDR,169.254.0.0/16",
    "IP-CIDR,172.16.0.0/12",  "IP-CIDR,192.0.0.0/24", "IP-CIDR,192.0.2.0/24",
    "IP-CIDR,192.168.0.0/16", "IP-CIDR,224.0.0.0/4",  "IP-CIDR6,::1/128",
    "IP-CIDR6,fc00::/7",      "IP-CIDR6,fe80::/10"};

// What the system of the machines that these modules are written for asks for by itself.
constexpr std::string_view kSystemServices[] = {
    "DOMAIN,captive.apple.com",    "DOMAIN,configuration.apple.com",
    "DOMAIN,crl.apple.com",        "DOMAIN,gdmf.apple.com",
    "DOMAIN,gs.apple.com",         "DOMAIN,init.itunes.apple.com",
    "DOMAIN,mesu.apple.com",       "DOMAIN,ocsp.apple.com",
    "DOMAIN,swscan.apple.com",     "DOMAIN,time.apple.com",
    "DOMAIN,valid.apple.com",      "DOMAIN,xp.apple.com",
    "DOMAIN-SUFFIX,aaplimg.com",   "DOMAIN-SUFFIX,apple-dns.net",
    "DOMAIN-SUFFIX,cdn-apple.com", "DOMAIN-SUFFIX,ls.apple.com",
    "DOMAIN-SUFFIX,mzstatic.com",  "DOMAIN-SUFFIX,push.apple.com",
    "PROCESS-NAME,trustd",         "PROCESS-NAME,netbiosd"};

// What the value of a type of rules looks like.
enum class Form : uint8_t { Domain, Network, Ports, Transport, Number, Anything, NoComma };
struct TypeRow {
    std::string_view name;
    Form form;
    std::string_view written = {};  // empty: as `name`
    bool can_skip_resolving = false;
};
constexpr TypeRow kTypes[] = {
    {"DOMAIN", Form::Domain},
    {"DOMAIN-SUFFIX", Form::Domain},
    {"DOMAIN-KEYWORD", Form::Domain},
    {"DOMAIN-WILDCARD", Form::Domain},
    {"DOMAIN-REGEX", Form::NoComma},
    {"IP-CIDR", Form::Network, {}, true},
    {"IP-CIDR6", Form::Network, {}, true},
    {"SRC-IP", Form::Network, "SRC-IP-CIDR"},
    {"SRC-IP-CIDR", Form::Network},
    {"DEST-PORT", Form::Ports, "DST-PORT"},
    {"DST-PORT", Form::Ports},
    {"SRC-PORT", Form::Ports},
    {"IN-PORT", Form::Ports},
    {"PROCESS-NAME", Form::NoComma},
    {"PROCESS-PATH", Form::NoComma},
    {"GEOIP", Form::NoComma, {}, true},
    {"IP-ASN", Form::Number, {}, true},
    {"GEOSITE", Form::NoComma},
    {"NETWORK", Form::Transport},
    {"URL-REGEX", Form::Anything},
    {"USER-AGENT", Form::Anything},
    {"SCRIPT", Form::NoComma},
};

bool is_of_device(std::string_view type) {
    return is_one_of(type, {"CELLULAR-RADIO", "CELLULAR-CARRIER", "SUBNET", "DEVICE-NAME",
                            "MAC-ADDRESS", "HOSTNAME-TYPE"});
}
bool is_logical(std::string_view type) {
    return is_one_of(type, {"AND", "OR", "NOT"});
}

// A comment begins at its mark after a blank; at the front the mark is none.
std::string_view cut_comment(std::string_view line) {
    bool is_quoted = false;
    for (size_t i = 0; i < line.size(); ++i) {
        if (line[i] == '"') is_quoted = !is_quoted;
        const bool follows_blank = i > 0 && (line[i - 1] == ' ' || line[i - 1] == '\t');
        const bool is_mark = line[i] == '#' || line[i] == ';' || line.substr(i).starts_with("//");
        if (!is_quoted && follows_blank && is_mark) return line.substr(0, i);
    }
    return line;
}

Fields split_rule(std::string_view line) {
    line = cut_comment(line);
    const std::string type = to_upper(trim(line.substr(0, line.find(','))));
    return split_outside(line, ',',
                         is_logical(type) ? Outside::QuotesAndParentheses : Outside::Quotes);
}

std::string_view field(const Fields& fields, size_t index) {
    return index < fields.size() ? fields[index] : std::string_view();
}

std::optional<uint16_t> parse_port(std::string_view text) {
    if (text.empty() || text.size() > 5) return {};
    return parse_number<uint16_t>(text);
}

// "80/443/1000-2000", or a comparison such as ">=1024".
std::optional<std::string> normalize_ports(std::string_view text) {
    const size_t digits = text.find_first_of("0123456789");
    if (digits != text.npos && digits > 0) {
        const std::string_view word = trim(text.substr(0, digits));
        const auto port = parse_port(trim(text.substr(digits)));
        if (!port) return {};
        if (word == "<" && *port > 0) return fmt::format("0-{}", *port - 1);
        if (word == ">" && *port < 65535) return fmt::format("{}-65535", *port + 1);
        if (is_one_of(word, {">=", "=>"})) return fmt::format("{}-65535", *port);
        if (is_one_of(word, {"<=", "=<"})) return fmt::format("0-{}", *port);
        return {};
    }
    for (const std::string_view item : Split(text, '/')) {
        const auto range = split_once(item, "-");
        if (!parse_port(range ? range->first : item) || (range && !parse_port(range->second)))
            return {};
    }
    return std::string(text);
}

std::optional<std::string> normalize_value(Form form, std::string_view text) {
    if (text.empty()) return {};
    switch (form) {
        case Form::Domain:
            if (text.find_first_of(" \t\r\n\f\v,()") != text.npos) return {};
            break;
        case Form::Network:
            return normalize_network(text);
        case Form::Ports:
            return normalize_ports(text);
        case Form::Transport:
            if (!is_one_of(to_upper(text), {"TCP", "UDP"})) return {};
            return to_upper(text);
        case Form::Number:
            if (!parse_written_number<uint32_t>(text)) return {};
            break;
        case Form::NoComma:
            if (text.contains(',')) return {};
            break;
        case Form::Anything:
            break;
    }
    return std::string(text);
}

struct Converted {
    std::string text;
    bool can_skip_resolving = false;
};

std::optional<std::string_view> strip_parentheses(std::string_view text) {
    text = trim(text);
    if (text.size() < 2 || !text.starts_with('(') || !text.ends_with(')')) return {};
    return text.substr(1, text.size() - 2);
}

Taken<Converted> convert(std::string_view type, std::string_view value, int depth = 0);

// AND,((DOMAIN,a),(NETWORK,UDP))
Taken<Converted> convert_logical(std::string_view type, std::string_view value, int depth) {
    const auto wrong = [&] { return unreadable(fmt::format("{},{}", type, value)); };
    const auto inner = strip_parentheses(value);
    if (!inner || depth > 32) return wrong();
    std::vector<std::string> terms;
    for (const std::string_view piece : split_outside(*inner, ',', Outside::QuotesAndParentheses)) {
        const auto term = strip_parentheses(piece);
        if (!term) return wrong();
        const Fields fields = split_rule(*term);
        const std::string inner_type = to_upper(fields[0]);
        if (is_of_device(inner_type)) return refuse(Reason::DeviceRule);
        const std::string_view payload =
            is_logical(inner_type)
                ? trim(term->substr(std::min(term->find(','), term->size() - 1) + 1))
                : field(fields, 1);
        terms.push_back(fmt::format("({})", TRY(convert(inner_type, payload, depth + 1)).text));
    }
    if (type == "NOT" && terms.size() != 1) return wrong();
    return Converted{fmt::format("{},({})", type, fmt::join(terms, ","))};
}

Taken<Converted> convert(std::string_view type, std::string_view value, int depth) {
    if (type == "PROTOCOL") {
        const std::string name = to_upper(trim(value));
        if (is_one_of(name, {"TCP", "UDP"})) return Converted{"NETWORK," + name};
        if (name == "QUIC" && depth > 0) return Converted{"NETWORK,UDP"};
        return refuse(Reason::RuleType, fmt::format("PROTOCOL,{}", value));
    }
    if (is_logical(type)) return convert_logical(type, value, depth);
    const auto row = std::ranges::find(kTypes, type, &TypeRow::name);
    if (row == std::end(kTypes)) return refuse(Reason::RuleType, std::string(type));
    const std::string_view written = row->written.empty() ? row->name : row->written;
    const std::string_view text = strip_quotes(trim(value));
    const auto normal = normalize_value(row->form, text);
    if (!normal) return unreadable(fmt::format("{},{}", written, text));
    return Converted{fmt::format("{},{}", written, *normal), row->can_skip_resolving};
}

// Outbounds that every profile has. Others the profile may call something else.
Taken<ipc::MitmRulePolicy> map_policy(std::string_view text) {
    constexpr std::pair<std::string_view, std::string_view> kBuiltIn[] = {
        {"DIRECT", "DIRECT"},
        {"REJECT", "REJECT"},
        {"REJECT-DROP", "REJECT-DROP"},
        {"REJECT-NO-DROP", "REJECT-NO-DROP"},
        {"REJECT-IMG", "REJECT-TINYGIF"},
        {"REJECT-TINYGIF", "REJECT-TINYGIF"},
        {"REJECT-DICT", "REJECT-DICT"},
        {"REJECT-ARRAY", "REJECT-ARRAY"},
        {"REJECT-200", "REJECT-200"},
        {"REJECT-VIDEO", "REJECT-200"}};
    const std::string name = to_upper(text);
    for (const auto& [known, written] : kBuiltIn)
        if (name == known) return ipc::MitmRulePolicy{.builtin = std::string(written)};
    if (text.empty() || text.contains("${") || text.contains("{{{"))
        return refuse(Reason::Policy, std::string(text));
    return ipc::MitmRulePolicy{.named = text == "proxy" ? "PROXY" : std::string(text)};
}

bool is_option(std::string_view field) {
    return is_one_of(to_lower(field),
                     {"no-resolve", "extended-matching", "pre-matching", "requires-resolve"});
}

std::optional<uint64_t> find_interval(const Fields& fields) {
    for (const std::string_view option : fields) {
        const auto parts = split_once(option, "=");
        if (!parts || trim(parts->first) != "update-interval") continue;
        if (const auto seconds = parse_written_number<int64_t>(trim(parts->second)))
            return uint64_t(std::max<int64_t>(*seconds, 0));
    }
    return {};
}

template <size_t N>
RuleSetSource built_in(const std::string_view (&rules)[N]) {
    return Source::Builtin{{std::begin(rules), std::end(rules)}};
}

}  // namespace

bool RuleReader::Options::has(std::string_view word) const {
    return std::ranges::any_of(
        fields, [&](std::string_view option) { return equal_ignoring_case(option, word); });
}

Taken<> RuleReader::read(std::string_view line, uint32_t number) {
    ModuleRule rule = TRY(read_rule(line));
    rule.line = number;
    module_.module.view.rules.push_back(std::move(rule));
    return {};
}

Taken<ModuleRule> RuleReader::read_rule(std::string_view line) {
    const Fields fields = split_rule(line);
    const std::string type = to_upper(fields[0]);
    if (is_one_of(type, {"FINAL", "MATCH"})) return refuse(Reason::FinalRule);
    if (is_of_device(type)) return refuse(Reason::DeviceRule);
    const size_t place = is_url(fields[0]) ? 1 : 2;  // of the policy
    std::string_view policy = "DIRECT";
    size_t next = place;
    if (place < fields.size() && (place == 1 || (!fields[2].empty() && !is_option(fields[2])))) {
        policy = strip_quotes(fields[place]);
        ++next;
    }
    Options options;
    for (; next < fields.size(); ++next)
        options.fields.push_back(fields[next]);
    if (place == 1) return read_set(fields[0], policy, options, false);
    const std::string_view value = field(fields, 1);
    const bool is_domain_set = type == "DOMAIN-SET";
    if ((is_domain_set || type == "RULE-SET") && !value.empty())
        return read_set(strip_quotes(value), policy, options, is_domain_set);

    Converted converted = TRY(convert(type, value));
    return ModuleRule{
        .rule = std::move(converted.text),
        .policy = TRY(map_policy(policy)),
        .no_resolve = converted.can_skip_resolving && options.has("no-resolve"),
        .extended_matching = options.has("extended-matching"),
        .requires_resolve = type == "SCRIPT" && options.has("requires-resolve"),
    };
}

Taken<ModuleRule> RuleReader::read_set(std::string_view source, std::string_view policy,
                                       const Options& options, bool is_domain_set) {
    ModuleRule rule{.policy = TRY(map_policy(policy)), .no_resolve = options.has("no-resolve")};
    const std::string prefix = is_domain_set ? "domain-set:" : "";
    const ipc::MitmModuleRuleSet* set = nullptr;
    if (is_url(source)) {
        set =
            &intern(prefix + std::string(source),
                    Source::Url{std::string(source), find_interval(options.fields)}, is_domain_set);
    } else if (equal_ignoring_case(source, "SYSTEM")) {
        set = &intern("surge:SYSTEM", built_in(kSystemServices), is_domain_set);
    } else if (equal_ignoring_case(source, "LAN")) {
        set = &intern("surge:LAN", built_in(kLocalNetworks), is_domain_set);
    } else if (const auto found = providers_.find(source); found != providers_.end()) {
        const Provider& provider = found->second;
        set = &intern(provider.key, provider.source, is_domain_set, provider.kind);
    } else if (sections_.contains(source)) {
        set = &intern("ruleset:" + std::string(source), Source::Inline(), is_domain_set);
    } else if (const std::string* path = module_.find_attachment(source)) {
        set = &intern("file:" + prefix + *path, Source::File{*path}, is_domain_set);
    } else {
        return refuse(Reason::NoAttachment);
    }
    rule.rule = "RULE-SET," + set->name;
    return rule;
}

// The same source has the same name in every module, and the first description of it counts.
ipc::MitmModuleRuleSet& RuleReader::intern(std::string_view key, const RuleSetSource& source,
                                           bool is_domain_set,
                                           const std::optional<ipc::MitmRuleProviderKind>& kind) {
    auto& sets = module_.module.view.rule_sets;
    std::string name = "mitm-" + to_hex(hash_of(Hash::Sha256, as_bytes(key))).substr(0, 12);
    const auto [known, is_new] = sets_.emplace(name, sets.size());
    if (is_new) sets.push_back({std::move(name), is_domain_set, source, kind});
    return sets[known->second];
}

Taken<> RuleReader::read_remote(std::string_view line, uint32_t number) {
    const Fields fields = split_outside(line, ',', Outside::Quotes);
    if (!is_url(fields[0])) return refuse(Reason::Unreadable);
    std::string_view policy = "DIRECT";
    for (size_t i = 1; i < fields.size(); ++i) {
        const auto option = split_once(fields[i], "=");
        if (!option) {
            if (i == 1 && !fields[i].empty()) policy = fields[i];
            continue;
        }
        const std::string key = to_lower(trim(option->first));
        const std::string_view value = trim(option->second);
        if (key == "enabled" && equal_ignoring_case(value, "false"))
            return refuse(Reason::Disabled);
        if (key == "policy") policy = value;
    }
    ModuleRule rule = TRY(read_set(fields[0], policy, {}, false));
    rule.line = number;
    module_.module.view.rules.push_back(std::move(rule));
    return {};
}

Taken<> RuleReader::read_member(std::string_view section, std::string_view line, uint32_t number) {
    std::string rule = TRY(read_rule_of_set(line));
    auto& set = intern("ruleset:" + std::string(section), Source::Inline(), false);
    if (auto* rules = std::get_if<Source::Inline>(&set.source))
        rules->rules.push_back({number, std::move(rule)});
    return {};
}

Taken<std::string> read_rule_of_set(std::string_view line) {
    const Fields fields = split_rule(line);
    const std::string type = to_upper(fields[0]);
    if (is_one_of(type, {"RULE-SET", "DOMAIN-SET"})) return refuse(Reason::NestedRuleSet);
    if (is_of_device(type)) return refuse(Reason::DeviceRule);
    Converted rule = TRY(convert(type, field(fields, 1)));
    for (size_t i = 2; i < fields.size(); ++i)
        if (rule.can_skip_resolving && equal_ignoring_case(fields[i], "no-resolve"))
            return rule.text + ",no-resolve";
    return std::move(rule.text);
}

std::string write_for_profile(std::string_view rule) {
    const auto parts = split_once(rule, ",");
    if (!parts) return std::string(rule);
    const auto& [type, value] = *parts;
    if (is_one_of(type, {"URL-REGEX", "USER-AGENT"}) && value.contains(','))
        return fmt::format("{},\"{}\"", type, value);
    const auto inner = is_logical(type) ? strip_parentheses(value) : std::nullopt;
    if (!inner) return std::string(rule);
    std::vector<std::string> terms;
    for (const std::string_view piece : split_outside(*inner, ',', Outside::QuotesAndParentheses)) {
        const auto term = strip_parentheses(piece);
        if (!term) return std::string(rule);
        terms.push_back(fmt::format("({})", write_for_profile(*term)));
    }
    return fmt::format("{},({})", type, fmt::join(terms, ","));
}

}  // namespace torvale::mitm
