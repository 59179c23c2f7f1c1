/*
 * Reads the service's presets, checks profiles and their rule set files, and writes a profile in
 * the form that the core takes. RoutingPresets::read() collects the sets first and then builds
 * presets that refer to them by name, dropping what fails is_valid(). write_routing() checks
 * again, and also hashes the files on disk, before it makes rules and providers. A set's digest
 * ties all this together: it gives the file its name, proves its content and finds its address.
 */
#include "routing/profile.h"

#include <sodium.h>

#include <algorithm>
#include <set>

#include "base/bytes.h"
#include "base/hex.h"

namespace torvale {
namespace {

using json::Value;

// Capitals are refused, as digests are compared as text. Since path() uses the digest, this also
// keeps slashes out of file names.
bool is_digest(std::string_view text) {
    return text.size() == 64 && text.find_first_not_of("0123456789abcdef") == text.npos;
}

std::string text_of(const Value& object, std::string_view name) {
    const auto* text = object.find<std::string>(name);
    return text ? *text : "";
}

std::optional<RuleSetFile> read_rule_set(const Value& set) {
    const std::string behavior = text_of(set, "behavior");
    RuleSetFile file{
        .name = text_of(set, "name"),
        .behavior = behavior == "ipcidr" ? RuleSetBehavior::IpCidr : RuleSetBehavior::Domain,
        .format = RuleSetFormat::Ors,
        .sha256 = text_of(set, "sha256"),
        .is_preset = true};
    // An unknown behavior was taken as Domain above and is caught here: "classical" is not
    // "domain".
    if (word_of(file.behavior) != behavior || text_of(set, "format") != "ors" || !file.is_valid())
        return {};
    return file;
}

std::shared_ptr<const RoutingProfile> read_preset(const Value& item,
                                                  const std::map<std::string, RuleSetFile>& sets) {
    const std::string code = text_of(item, "code");
    const auto* lines = item.find<Value::Array>("rules");
    if (!RouteRule::accepts(RouteRuleType::RuleSet, code) || !lines) return {};
    RoutingProfile profile{.id = "builtin:" + code,
                           .kind = RoutingKind::Preset,
                           .name_zh = text_of(item, "name_zh"),
                           .name_en = text_of(item, "name_en")};
    std::set<std::string> named;
    for (const Value& line : *lines) {
        const auto* text = line.as<std::string>();
        auto rule = text ? RouteRule::parse(*text) : std::nullopt;
        // One unreadable rule drops the whole preset, since without it traffic would go another
        // way than the preset says.
        if (!rule) return {};
        // A set named by two rules is added once, as is_valid() refuses duplicates. A set that
        // isn't known is not added, and is_valid() then refuses the preset.
        if (rule->type == RouteRuleType::RuleSet && named.insert(rule->value).second)
            if (const auto set = sets.find(rule->value); set != sets.end())
                profile.rule_sets.push_back(set->second);
        profile.rules.push_back(*std::move(rule));
    }
    if (!profile.is_valid()) return {};
    return std::make_shared<const RoutingProfile>(std::move(profile));
}

}  // namespace

std::string sha256_of(std::string_view bytes) {
    std::array<uint8_t, crypto_hash_sha256_BYTES> digest;
    crypto_hash_sha256(digest.data(), as_bytes(bytes).data(), bytes.size());
    return to_hex(digest);
}

std::string RuleSetFile::path() const {
    // Only 40 of the 64 digits go into the name; is_in() compares them all.
    return (is_preset ? "routing/p-" : "routing/s-") + sha256.substr(0, 40) +
           (format == RuleSetFormat::Ors ? ".ors" : ".txt");
}

bool RuleSetFile::is_valid() const {
    return RouteRule::accepts(RouteRuleType::RuleSet, name) && is_digest(sha256) &&
           !(format == RuleSetFormat::Ors && behavior == RuleSetBehavior::Classical);
}

bool RuleSetFile::is_in(const Home& home) const {
    const auto content = home.read(path().c_str(), kLongest);
    return content && sha256_of(*content) == sha256;
}

std::vector<RouteRule> RoutingProfile::effective_rules() const {
    if (kind == RoutingKind::AllProxy) return {RouteRule{}};
    if (kind != RoutingKind::Custom) return rules;
    std::vector<RouteRule> made;
    for (const RoutingEntry& entry : entries)
        if (auto rule = RouteRule::of_entry(entry.value, entry.action))
            made.push_back(*std::move(rule));
    // Comes last, as it matches everything. One direct entry good.example with the default Proxy
    // gives two rules: the site's, then this.
    made.push_back({RouteRuleType::Match, "", default_action});
    return made;
}

bool RoutingProfile::is_valid() const {
    std::set<std::string_view> names;
    for (const RuleSetFile& file : rule_sets)
        if (!file.is_valid() || !names.insert(file.name).second) return false;
    // These kinds get their rules from effective_rules(), so there are none here to check.
    if (kind == RoutingKind::Custom || kind == RoutingKind::AllProxy) return true;
    for (const RouteRule& rule : rules) {
        // True for a last rule that isn't Match and for a Match before the end. The addresses are
        // compared because equal rules may occur twice.
        if ((rule.type == RouteRuleType::Match) != (&rule == &rules.back())) return false;
        if (rule.type == RouteRuleType::RuleSet && !names.contains(rule.value)) return false;
    }
    return !rules.empty();
}

std::optional<Routing> write_routing(const RoutingProfile& profile, const Home& home) {
    if (!profile.is_valid()) return {};
    Routing routing;
    std::set<std::string_view> sets_of_networks;
    for (const RuleSetFile& file : profile.rule_sets) {
        if (!file.is_in(home)) return {};
        if (file.behavior != RuleSetBehavior::Domain) sets_of_networks.insert(file.name);
    }
    std::set<std::string_view> used;
    // Kept in a variable because used holds views of these rules' texts, which the second loop
    // still needs.
    const std::vector<RouteRule> rules = profile.effective_rules();
    for (const RouteRule& rule : rules) {
        if (rule.type == RouteRuleType::RuleSet) used.insert(rule.value);
        routing.rules.push_back(rule.line(kNodeName, sets_of_networks.contains(rule.value)));
    }
    for (const RuleSetFile& file : profile.rule_sets) {
        // A set that no rule names is not passed on, though its file had to be there.
        if (!used.contains(file.name)) continue;
        Value& provider = routing.rule_providers[file.name];
        provider["type"].data = "file";
        provider["behavior"].data = std::string(word_of(file.behavior));
        provider["format"].data = std::string(word_of(file.format));
        provider["path"].data = file.path();
    }
    return routing;
}

RoutingPresets RoutingPresets::read(const Value& answer) {
    RoutingPresets presets;
    std::map<std::string, RuleSetFile> sets;
    if (const auto* list = answer.find<Value::Array>("rulesets"))
        for (const Value& item : *list)
            if (const auto set = read_rule_set(item)) {
                // Of two sets with one name the later counts, while the addresses of both stay, as
                // they go by digest.
                sets[set->name] = *set;
                presets.urls[set->sha256] = text_of(item, "url");
            }
    if (const auto* list = answer.find<Value::Array>("items"))
        for (const Value& item : *list)
            if (auto profile = read_preset(item, sets))
                presets.profiles.push_back(std::move(profile));
    return presets;
}

}  // namespace torvale
