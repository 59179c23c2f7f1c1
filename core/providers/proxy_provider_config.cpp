/*
 * Reads the `proxy-providers` of a profile into one config for each provider.
 * read_proxy_providers() goes through them, and read_provider() puts each config together with the
 * helpers for its blocks. A wrong option throws an OptionError, which ends the reading of the
 * whole section, while lesser findings go into `warnings`. Status ranges, filters and age keys are
 * parsed here already, so mistakes in them show when the profile is read and not at the first
 * update.
 */
#include "providers/proxy_provider_config.h"

#include <fmt/format.h>

#include "base/number_ranges.h"
#include "base/text.h"
#include "base/unless_empty.h"
#include "crypto/age.h"
#include "options/notes.h"
#include "options/patterns.h"

namespace torvale {
namespace {

// Without the block the struct's defaults hold, among them lazy = true, which is also what a block
// without `lazy` gets.
ProviderHealthCheck read_health_check(SectionReader& reader) {
    constexpr uint32_t kUsualInterval = 300;
    ProviderHealthCheck check;
    auto block = reader.section("health-check");
    if (!block) return check;
    check.enable = block->flag("enable");
    check.url = unless_empty(block->text("url"));
    check.interval = block->number<uint32_t>("interval");
    check.timeout = block->number<uint32_t>("timeout");
    check.lazy = block->optional_flag("lazy").value_or(true);
    check.expected_status = block->text("expected-status");
    // An interval of 0 becomes 300 seconds only where the checks are enabled; otherwise 0 stays.
    if (check.enable && check.interval == 0) check.interval = kUsualInterval;
    return check;
}

std::vector<ProxyNameRule> read_name_rules(SectionReader& block) {
    std::vector<ProxyNameRule> rules;
    if (!block.has("proxy-name")) return rules;
    auto* items = block.find("proxy-name")->sequence();
    if (!items) throw OptionError("'override.proxy-name' is not a slice");
    // All items are checked before the first is read, so a list with a stray item is refused for
    // that and not for a mistake inside an earlier rule.
    for (const YamlValue& item : *items)
        if (!item.mapping()) throw OptionError("override.proxy-name entries must be maps");
    for (const YamlValue& item : *items) {
        SectionReader rule = block.inside(*item.mapping(), "override.proxy-name");
        const std::string pattern = rule.required_text("pattern");
        std::string target = rule.required_text("target");
        rule.finish();
        rules.push_back({compile_pattern(pattern), std::move(target)});
    }
    return rules;
}

// An absent option stays empty, which isn't the same as false: `udp: false` is written into each
// node, while a missing `udp` leaves what the node says.
ProviderOverride read_override(SectionReader& block) {
    ProviderOverride result;
    result.tfo = block.optional_flag("tfo");
    result.mptcp = block.optional_flag("mptcp");
    result.udp = block.optional_flag("udp");
    result.udp_over_tcp = block.optional_flag("udp-over-tcp");
    result.up = block.optional_text("up");
    result.down = block.optional_text("down");
    result.dialer_proxy = block.optional_text("dialer-proxy");
    result.skip_cert_verify = block.optional_flag("skip-cert-verify");
    result.name_cert_verify = block.optional_text("name-cert-verify");
    result.interface_name = block.optional_text("interface-name");
    result.routing_mark = block.optional_number<int64_t>("routing-mark");
    result.ip_version = block.optional_text("ip-version");
    result.additional_prefix = block.optional_text("additional-prefix");
    result.additional_suffix = block.optional_text("additional-suffix");
    result.proxy_names = read_name_rules(block);
    return result;
}

// Called whatever the provider's type is, so a malformed payload is refused even where the nodes
// come from a file or a URL.
YamlSequence read_payload(SectionReader& reader) {
    if (!reader.has("payload")) return {};
    auto* items = reader.find("payload")->sequence();
    if (!items) throw OptionError("'payload' is not a slice");
    for (const YamlValue& item : *items)
        if (!item.mapping()) throw OptionError("payload entries must be maps");
    return *items;
}

// The prefix tells which of the two filters is wrong, as both go through compile_filter().
std::vector<Pattern> compile_named(std::string_view name, std::string_view filter) {
    return with_prefix(fmt::format("invalid {} regex: ", name),
                       [&] { return compile_filter(filter); });
}

ProxyProviderConfig read_provider(const std::string& name, const YamlMapping& mapping,
                                  std::vector<ProfileWarning>& warnings) {
    std::vector<OptionNote> notes;
    SectionReader reader(mapping, notes);
    ProxyProviderConfig provider{.name = name, .raw = mapping};

    const std::string type = reader.text("type");
    provider.health_check = read_health_check(reader);
    // Only checks the ranges, with 65535 as the upper bound; the config keeps the text.
    if (auto ranges = parse_number_ranges(provider.health_check.expected_status, UINT16_MAX);
        !ranges)
        throw OptionError(ranges.error().text());
    provider.interval = reader.number<uint32_t>("interval");
    provider.filter = reader.text("filter");
    const std::string exclude_filter = reader.text("exclude-filter");
    provider.exclude_type = reader.text("exclude-type");
    provider.dialer_proxy = reader.text("dialer-proxy");
    provider.age_secret_key = reader.text("age-secret-key");
    bool has_expression = false;
    if (auto block = reader.section("override")) {
        // Only noted here. The provider is emptied at the end, after its other options have been
        // checked.
        has_expression = block->has("override-expr");
        provider.override = read_override(*block);
    }

    YamlSequence payload = read_payload(reader);
    if (type == "inline") {
        provider.source = ProxyProviderConfig::Inline{std::move(payload)};
    } else if (type == "file") {
        provider.source = ProxyProviderConfig::File{reader.text("path")};
    } else if (type == "http") {
        provider.source = read_provider_fetch(reader);
    } else {
        throw OptionError("unsupport vehicle type: " + type);
    }
    note_unknown_provider_keys(reader);
    // A provider that throws before this point adds no notes to `warnings`.
    add_section_notes(warnings, fmt::format("proxy-providers.{}.", brief_name(name)), notes);

    // An empty pattern matches every name, so an empty exclude-filter must give no pattern at all,
    // or no node would be left. The filter is compiled even when empty, as it then has to let
    // everything pass.
    if (!exclude_filter.empty())
        provider.exclude_patterns = compile_named("excludeFilter", exclude_filter);
    provider.filter_patterns = compile_named("filter", provider.filter);
    if (!provider.age_secret_key.empty()) {
        // Parsed only to refuse a bad key now; the config keeps the text.
        if (auto identities = parse_age_identities(provider.age_secret_key); !identities)
            throw OptionError("invalid age-secret-key: " + identities.error().text());
    }
    if (has_expression) {
        warnings.push_back({.code = "provider_emptied",
                            .path = "proxy-providers." + name,
                            .message = "override.override-expr is not supported by this core; the "
                                       "provider has no proxies"});
        // Drops whatever source was read above, so the provider is still listed but has no nodes.
        provider.source = ProxyProviderConfig::Inline{};
    }
    return provider;
}

}  // namespace

std::vector<ProxyProviderConfig> read_proxy_providers(const YamlMapping& providers,
                                                      std::vector<ProfileWarning>& warnings) {
    std::vector<ProxyProviderConfig> read;
    size_t patterns = 0;
    for (const auto& [name, mapping] : providers) {
        if (name == "default") throw OptionError("can not defined a provider called `default`");
        read.push_back(with_prefix(fmt::format("parse proxy provider {} error: ", name), [&] {
            return read_provider(name, *mapping.mapping(), warnings);
        }));
        // The sum runs over all providers, so many small filters can't add up past the bound. A
        // provider without filters counts as 1, for its pattern that matches everything.
        patterns += read.back().filter_patterns.size() + read.back().exclude_patterns.size();
        bound_patterns(patterns);
    }
    return read;
}

}  // namespace torvale
