/*
 * Turns the `rule-providers` mappings of a profile into configs, one entry at a time, and puts the
 * provider's name in front of an entry's errors. An entry is read through one `SectionReader`,
 * whose notes become warnings once the source is chosen. The first bad entry ends the whole read,
 * so a caller gets either a config for each entry or an exception.
 */
#include "providers/rule_provider_config.h"

#include <fmt/format.h>

#include "options/notes.h"

namespace torvale {
namespace {

using Behavior = RuleProviderConfig::Behavior;
using Format = RuleProviderConfig::Format;

// No word gives no value rather than a default, so that later code can still tell an unset
// behavior from `domain`.
std::optional<Behavior> read_behavior(SectionReader& reader, const std::string& word) {
    if (word.empty()) return {};
    if (word == "domain") return Behavior::Domain;
    if (word == "ipcidr") return Behavior::IpCidr;
    if (word == "classical") return Behavior::Classical;
    reader.finish();  // a missing type is the graver fault
    throw OptionError("unsupported behavior type: " + word);
}

// Needs the behavior already parsed, so `read_behavior` has to run first. `domain-set` together
// with `ipcidr` throws; with no behavior at all it passes, and the behavior stays unset.
std::optional<Format> read_format(std::string_view word, std::optional<Behavior> behavior) {
    if (word.empty()) return {};
    if (word == "yaml") return Format::Yaml;
    if (word == "text") return Format::Text;
    if (word == "ors") return Format::Ors;
    if (word != "domain-set") throw OptionError(fmt::format("unsupported format type: {}", word));
    if (behavior && behavior != Behavior::Domain)
        throw OptionError("the domain-set format needs the domain behavior");
    return Format::DomainSet;
}

RuleProviderConfig read_provider(const std::string& name, const YamlMapping& mapping,
                                 std::vector<ProfileWarning>& warnings) {
    std::vector<OptionNote> notes;
    SectionReader reader(mapping, notes);
    RuleProviderConfig provider{.name = name, .raw = mapping};

    const std::string type = reader.required_text("type");
    const std::string behavior = reader.text("behavior");
    const std::string format = reader.text("format");
    provider.interval = reader.number<uint32_t>("interval");
    const bool is_in_bundle = !reader.text("path-in-bundle").empty();
    provider.behavior = read_behavior(reader, behavior);
    provider.format = read_format(format, provider.behavior);

    if (type == "inline") {
        provider.source = RuleProviderConfig::Inline{reader.texts("payload")};
    } else if (type == "file") {
        provider.source = RuleProviderConfig::File{reader.text("path")};
    } else if (type == "http") {
        provider.source = read_provider_fetch(reader);
    } else {
        throw OptionError("unsupported vehicle type: " + type);
    }
    const bool is_inline = type == "inline";
    if (!is_inline) {
        // For an inline provider these same lines are the source, so only the other types read
        // them as an addition. Empty lines are dropped here, but not from an inline source.
        provider.payload = reader.texts("payload");
        std::erase(provider.payload, "");
    }
    note_unknown_provider_keys(reader);
    add_section_notes(warnings, fmt::format("rule-providers.{}.", brief_name(name)), notes);
    if (is_in_bundle && !is_inline)
        warnings.push_back({.level = ProfileWarning::Level::Info,
                            .code = std::string(kNotApplied),
                            .path = fmt::format("rule-providers.{}.path-in-bundle", name),
                            .message = "BundleORS.7z is not read by this core; the provider loads "
                                       "from its path or url"});
    return provider;
}

}  // namespace

// Each value must be a mapping, because it is dereferenced without a check. The configs keep the
// order of the profile. Warnings of entries read before a failure stay in `warnings`.
std::vector<RuleProviderConfig> read_rule_providers(const YamlMapping& providers,
                                                    std::vector<ProfileWarning>& warnings) {
    std::vector<RuleProviderConfig> read;
    for (const auto& [name, mapping] : providers)
        read.push_back(with_prefix(fmt::format("parse rule provider {} error: ", name), [&] {
            return read_provider(name, *mapping.mapping(), warnings);
        }));
    return read;
}

}  // namespace torvale
