#include "providers/provider_filter.h"

#include <fmt/format.h>

#include <algorithm>
#include <span>
#include <unordered_set>

#include "base/byte_budget.h"
#include "base/text.h"
#include "providers/provider.h"
#include "proxy/catalogue/read_node.h"
#include "regex/name_filter.h"
#include "yaml/scalar.h"

namespace torvale {
namespace {

std::optional<std::string> name_of(const YamlMapping& entry) {
    const YamlValue* name = entry.find("name");
    return name ? scalar_text(*name) : std::nullopt;  // 2024, too
}

// The value of a key that must be a text; null for everything else.
const std::string* find_text(const YamlMapping& entry, std::string_view key) {
    const YamlValue* value = entry.find(key);
    return value ? value->text() : nullptr;
}

bool is_excluded_type(std::string_view exclude_type, const YamlMapping& entry) {
    if (exclude_type.empty()) return false;
    const std::string* type = find_text(entry, "type");
    if (!type) return true;
    for (std::string_view excluded : Split(exclude_type, '|'))
        if (equal_ignoring_case(excluded, *type)) return true;
    return false;
}

void write_settings(const ProxyProviderConfig& provider, YamlMapping& entry) {
    const ProviderOverride& set = provider.override;
    auto write = [&](std::string key, const auto& value) {
        if (value) entry.set_option(std::move(key), *value);
    };
    if (!provider.dialer_proxy.empty()) entry.set_option("dialer-proxy", provider.dialer_proxy);
    write("tfo", set.tfo);
    write("mptcp", set.mptcp);
    write("udp", set.udp);
    write("udp-over-tcp", set.udp_over_tcp);
    write("skip-cert-verify", set.skip_cert_verify);
    write("up", set.up);
    write("down", set.down);
    write("dialer-proxy", set.dialer_proxy);
    write("name-cert-verify", set.name_cert_verify);
    write("interface-name", set.interface_name);
    write("ip-version", set.ip_version);
    write("routing-mark", set.routing_mark);
}

// Gives the nodes their new names. What patterns can make of short names is bounded.
class Renamer {
  public:
    explicit Renamer(const ProxyProviderConfig& provider)
        : rules_(provider.override.proxy_names),
          prefix_(provider.override.additional_prefix.value_or("")),
          suffix_(provider.override.additional_suffix.value_or("")),
          limit_(size_limit_of(std::get_if<ProviderFetch>(&provider.source))),
          budget_(limit_) {}

    // A name that is too long to be used comes back only as long as it takes to be refused.
    Result<std::string> rename(std::string name) {
        constexpr uint64_t kMostMeanwhile = 64 << 10;  // a later rule may shorten it
        for (const ProxyNameRule& rule : rules_) {
            auto renamed = rule.pattern.replace(name, rule.target, std::min(limit_, kMostMeanwhile),
                                                Pattern::Which::All, Pattern::Words::WithLastGroup);
            if (!renamed && renamed.error().find<BudgetExceeded>()) {
                if (limit_ <= kMostMeanwhile) return renamed;
                name.resize(kLongestNodeName + 1, '.');
                return name;
            }
            if (!renamed)
                return fail(ErrorKind::InvalidData,
                            "proxy name replace error: " + renamed.error().text());
            name = std::move(*renamed);
        }
        name = prefix_ + name + suffix_;
        TRY(budget_.spend(name.size()));
        return name.substr(0, kLongestNodeName + 1);
    }

  private:
    const std::vector<ProxyNameRule>& rules_;
    std::string prefix_;
    std::string suffix_;
    uint64_t limit_;
    ByteBudget budget_;  // for all names together
};

}  // namespace

uint64_t size_of_settings(const ProxyProviderConfig& provider) {
    const ProviderOverride& set = provider.override;
    uint64_t size = provider.dialer_proxy.size();
    for (auto* text : {&set.up, &set.down, &set.dialer_proxy, &set.name_cert_verify,
                       &set.interface_name, &set.ip_version})
        if (*text) size += (*text)->size();
    return size;
}

Result<YamlSequence> filter_provider_entries(const ProxyProviderConfig& provider,
                                             const YamlSequence& entries) {
    YamlSequence kept;
    Renamer renamer(provider);
    ByteBudget settings(64 << 20);
    std::unordered_set<std::string> taken;
    NameFilter excluded(provider.exclude_patterns);
    for (const Pattern& pattern : provider.filter_patterns) {
        NameFilter filter(std::span(&pattern, 1));
        for (const YamlValue& value : entries) {
            const YamlMapping& entry = *value.mapping();
            const auto name = name_of(entry);
            if (!name || is_excluded_type(provider.exclude_type, entry) ||
                excluded.matches(*name) || !filter.matches(*name) || !taken.insert(*name).second)
                continue;
            YamlMapping changed = entry;
            TRY(settings.spend(size_of_settings(provider)));
            write_settings(provider, changed);
            changed.set("name", TRY(renamer.rename(*name)));
            kept.emplace_back(std::move(changed));
        }
    }
    if (kept.empty())
        return fail(ErrorKind::InvalidData,
                    provider.filter.empty() ? "file doesn't have any proxy"
                                            : "doesn't match any proxy, please check your filter");
    return kept;
}

}  // namespace torvale
