/*
 * Reads routing rules out of a profile and converts the rule sets it refers to.
 * `Subscription::read` takes the providers first and gives each usable one a name of ours, then
 * reads the rules, which look up their sets under those names, and finally drops sources that no
 * rule uses. `ConvertedRuleSet::read` turns the bytes of one set into plain lines, or passes an
 * Ors file on as it is. Both count what they can't use instead of failing on it, and fail only
 * when the input as a whole is of no use.
 */
#include "routing/subscription.h"

#include <algorithm>
#include <map>
#include <optional>

#include "base/address.h"
#include "base/find_word.h"
#include "base/text.h"
#include "base/utf8.h"
#include "web/url.h"
#include "yaml/document.h"

namespace torvale {
namespace {

// What lies beyond these limits is counted as skipped; it doesn't make the read fail.
constexpr size_t kMostSources = 16, kMostRules = 30'000, kMostEntries = 200'000;
// The four bytes that begin a Zstandard frame, in file order.
constexpr std::string_view kZstdMagic = "\x28\xB5\x2F\xFD";

using Names = std::map<std::string, std::string, std::less<>>;  // of its sets, and ours for them

template <class Value>
std::optional<Value> read_word(const YamlMapping& from, std::string_view name, Value fallback) {
    // An absent key gives the fallback, but a value that is no text or no known word gives
    // nothing, so that a misspelt format isn't taken for the default.
    const YamlValue* value = from.find(name);
    if (!value) return fallback;
    return value->text() ? find_word<Value>(*value->text()) : std::nullopt;
}

std::optional<Subscription::Source> read_source(const YamlValue& value) {
    const YamlMapping* provider = value.mapping();
    if (!provider) return {};
    const YamlValue* type = provider->find("type");
    const YamlValue* link = provider->find("url");
    const auto url = link && link->text() ? Url::parse(*link->text()) : std::nullopt;
    const auto behavior = read_word(*provider, "behavior", RuleSetBehavior::Classical);
    const auto format = read_word(*provider, "format", Subscription::SetFormat::Yaml);
    // An Ors source has to state its behavior: left out, it counts as classical, and that pair is
    // refused.
    if (!type || !type->text() || *type->text() != "http" || !url || url->scheme != "https" ||
        !behavior || !format ||
        (*format == Subscription::SetFormat::Ors && *behavior == RuleSetBehavior::Classical))
        return {};
    return Subscription::Source{.url = url->text, .behavior = *behavior, .format = *format};
}

// Whatever isn't a known word for direct or reject is taken as the name of a proxy or group, so
// "Some Group" gives Proxy.
RouteAction read_action(std::string_view target) {
    const std::string action = to_upper(target);
    if (action == "DIRECT") return RouteAction::Direct;
    if (action == "REJECT" || action == "REJECT-DROP") return RouteAction::Reject;
    return RouteAction::Proxy;
}

// More lenient than `RouteRule::parse`: the type may be in any case, the target may be any name,
// and a network may lack "no-resolve", which `line` adds when the rule is written.
std::optional<RouteRule> read_rule(std::string_view line, const Names& sets) {
    const auto parts = parts_of(line);
    const auto type = find_word<RouteRuleType>(to_upper(parts[0]));
    if (!type) return {};
    if (*type == RouteRuleType::Match) {
        if (parts.size() != 2 || parts[1].empty()) return {};
        return RouteRule{*type, "", read_action(parts[1])};
    }
    if (parts.size() < 3 || parts.size() > 4 || parts[2].empty() ||
        (parts.size() == 4 && parts[3] != "no-resolve"))
        return {};
    std::string value(parts[1]);
    if (*type == RouteRuleType::RuleSet) {
        // A set is missing here when its provider was skipped or never listed, and then the rule
        // goes as well.
        const auto set = sets.find(value);
        if (set == sets.end()) return {};
        value = set->second;
    } else if (*type == RouteRuleType::Domain || *type == RouteRuleType::DomainSuffix) {
        // Only site names are lowered; a keyword keeps its case.
        value = to_lower(value);
    }
    if (!RouteRule::accepts(*type, value)) return {};
    return RouteRule{*type, std::move(value), read_action(parts[2])};
}

// A line of a rule set; empty: it can't be used.
std::string read_entry(std::string_view entry, RuleSetBehavior behavior) {
    if (behavior == RuleSetBehavior::IpCidr)
        return IpNetwork::parse(entry) ? std::string(entry) : "";
    if (behavior == RuleSetBehavior::Domain) {
        const std::string site = to_lower(entry);
        // The prefix is taken off this view just for the check, and the entry is returned with it:
        // "+.a.b" is checked as "a.b" and kept as "+.a.b".
        std::string_view name = site;
        for (const std::string_view prefix : {"+.", "*.", "."})
            if (name.starts_with(prefix)) {
                name.remove_prefix(prefix.size());
                // Only one prefix may be taken off. What is left of "*.+.a.b" still has a "+" and
                // is refused.
                break;
            }
        return is_site_name(name) && name.find_first_of("*+") == name.npos ? site : "";
    }
    const auto parts = parts_of(entry);
    const auto type = find_word<RouteRuleType>(to_upper(parts[0]));
    // Entries carry no action, so they have a type, a value and perhaps "no-resolve". MATCH and
    // RULE-SET have no place inside a set.
    if (!type || *type == RouteRuleType::Match || *type == RouteRuleType::RuleSet ||
        parts.size() < 2 || parts.size() > 3 || (parts.size() == 3 && parts[2] != "no-resolve") ||
        !RouteRule::accepts(*type, parts[1]))
        return "";
    const bool is_network = *type == RouteRuleType::IpCidr || *type == RouteRuleType::IpCidr6;
    return std::string(word_of(*type)) + "," + std::string(parts[1]) +
           (is_network ? ",no-resolve" : "");
}

}  // namespace

Result<Subscription> Subscription::read(std::string_view text) {
    // Checked before parsing, so that an oversized text costs no work.
    if (text.size() > kLongest) return fail(ErrorKind::InvalidData, "too_large");
    const auto document = load_yaml_file(text);
    if (!document) return fail(document.error());
    Subscription subscription;
    Names names;
    if (const YamlValue* providers = document->root.find("rule-providers");
        providers && providers->mapping())
        for (const auto& [name, value] : *providers->mapping()) {
            // Only accepted sources count towards the limit. Past it a provider gets no name, so
            // rules that use it are skipped too.
            auto source =
                subscription.sources.size() < kMostSources ? read_source(value) : std::nullopt;
            if (!source) {
                ++subscription.skipped;
                continue;
            }
            // The number is taken before the source is added, so the first is sub0. Such a name
            // fits a RULE-SET value whatever characters the profile's own name has.
            source->name = names[name] = "sub" + std::to_string(subscription.sources.size());
            subscription.sources.push_back(*std::move(source));
        }

    size_t count = 0;
    std::optional<RouteRule> last;
    const auto add = [&](std::string_view line) {
        // `count` grows for unusable lines too, as it also tells whether there were any lines at
        // all. After the first MATCH nothing could be reached, so later lines are skipped unread.
        auto rule = count++ < kMostRules && !last ? read_rule(line, names) : std::nullopt;
        if (!rule)
            ++subscription.skipped;
        else if (rule->type == RouteRuleType::Match)
            last = std::move(rule);
        else
            subscription.rules.push_back(*std::move(rule));
    };
    // Lines can come from here and from the "rules" key below. Both go through `add` and so share
    // one count, one limit and one closing rule.
    if (document->rules)
        for (size_t i = 0; i < document->rules->size(); ++i)
            add((*document->rules)[i]);
    if (const YamlValue* rules = document->root.find("rules"); rules && rules->sequence())
        for (const YamlValue& rule : *rules->sequence())
            add(rule.text() ? *rule.text() : "");
    if (count == 0) return fail(ErrorKind::InvalidData, "no_rules");
    // MATCH rules were kept out of the list above, so exactly one ends it. Without one in the
    // profile the default rule sends the rest to the proxy.
    subscription.rules.push_back(last.value_or(RouteRule()));

    // Has to wait until the rules are complete. Names aren't renumbered, since the rules already
    // hold them.
    std::erase_if(subscription.sources, [&](const Source& source) {
        return std::ranges::none_of(subscription.rules, [&](const RouteRule& rule) {
            return rule.type == RouteRuleType::RuleSet && rule.value == source.name;
        });
    });
    return subscription;
}

Result<ConvertedRuleSet> ConvertedRuleSet::read(std::string bytes, RuleSetBehavior behavior,
                                                Subscription::SetFormat format) {
    if (bytes.size() > RuleSetFile::kLongest) return fail(ErrorKind::InvalidData, "too_large");
    // Such a file is only checked for its first bytes. Its entries aren't looked at, so `skipped`
    // stays 0.
    if (format == Subscription::SetFormat::Ors) {
        if (!bytes.starts_with(kZstdMagic)) return fail(ErrorKind::InvalidData, "header");
        return ConvertedRuleSet{std::move(bytes), RuleSetFormat::Ors};
    }
    ConvertedRuleSet set;
    size_t count = 0;
    const auto add = [&](std::string_view entry) {
        // The byte order mark goes first, as it would otherwise hide a "#" or a blank that follows
        // it.
        entry = trim(entry, "\xEF\xBB\xBF");
        entry = trim(entry);
        // Returns before counting, so blank lines and comments use up none of the limit and aren't
        // reported as skipped.
        if (entry.empty() || entry.starts_with('#')) return;
        const std::string line = count++ < kMostEntries ? read_entry(entry, behavior) : "";
        if (line.empty())
            ++set.skipped;
        else
            set.content += line + "\n";
    };
    if (format == Subscription::SetFormat::Text) {
        // Only the text format is checked here; YAML goes through its own loader below.
        if (!is_utf8(bytes)) return fail(ErrorKind::InvalidData, "encoding");
        for (const std::string_view line : Split(bytes, '\n'))
            add(line);
    } else {
        const YamlDocument document = TRY(load_yaml_file(bytes, YamlUse::RuleSet));
        const YamlValue* payload = document.root.find("payload");
        if (!payload || !payload->sequence()) return fail(ErrorKind::InvalidData, "yaml");
        for (const YamlValue& entry : *payload->sequence()) {
            if (entry.text())
                add(*entry.text());
            else
                ++set.skipped;
        }
    }
    // A file of nothing but comments ends here as well, even with no entry skipped.
    if (set.content.empty()) return fail(ErrorKind::InvalidData, "empty");
    return set;
}

}  // namespace torvale
