#include "profile/module_overlay.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"

namespace torvale {
namespace {

YamlValue to_value(const std::vector<std::string>& texts) {
    return YamlSequence(texts.begin(), texts.end());
}

// Later modules put their entries further out.
void merge(std::optional<ListPatch>& whole, const std::optional<ListPatch>& patch) {
    if (!patch) return;
    if (!whole || patch->replace) {
        whole = patch;
        return;
    }
    whole->insert.insert(whole->insert.begin(), patch->insert.begin(), patch->insert.end());
    whole->append.insert(whole->append.end(), patch->append.begin(), patch->append.end());
}

void apply(YamlMapping& dns, std::string key, const std::optional<ListPatch>& patch) {
    if (!patch) return;
    YamlSequence items(patch->insert.begin(), patch->insert.end());
    const YamlValue* old = dns.find(key);
    if (!patch->replace && old && old->sequence())
        items.insert(items.end(), old->sequence()->begin(), old->sequence()->end());
    items.insert(items.end(), patch->append.begin(), patch->append.end());
    dns.set(std::move(key), std::move(items));
}

bool stays_in_its_folder(std::string_view path) {
    for (std::string_view component : Split(path, '/'))
        if (component.empty() || component == "." || component == "..") return false;
    return true;
}

YamlMapping to_provider(const ModuleRuleSet& set) {
    YamlMapping provider;
    const bool is_domain = set.is_domain_set;
    provider.set("behavior", set.form ? set.form->behavior : is_domain ? "domain" : "classical");
    if (auto* rules = std::get_if<ModuleRuleSet::Rules>(&set.source)) {
        provider.set("type", "inline");
        provider.set("payload", to_value(rules->lines));
        return provider;
    }
    const std::string format = set.form ? set.form->format : is_domain ? "domain-set" : "text";
    if (auto* file = std::get_if<ModuleRuleSet::File>(&set.source)) {
        provider.set("type", "file");
        provider.set("format", format);
        provider.set("path", "mitm/resources/" + file->name);
        return provider;
    }
    const auto& remote = std::get<ModuleRuleSet::Remote>(set.source);
    provider.set("type", "http");
    provider.set("url", remote.url);
    provider.set("format", format);
    if (remote.interval) provider.set("interval", *remote.interval);
    return provider;
}

// The first set of a name counts; only lists of rules grow together.
std::vector<ModuleRuleSet> collect_rule_sets(const std::vector<ModuleAdditions>& modules,
                                             std::vector<ModuleProblem>& problems) {
    std::vector<ModuleRuleSet> sets;
    for (size_t i = 0; i < modules.size(); ++i) {
        for (const ModuleRuleSet& set : modules[i].rule_sets) {
            auto* file = std::get_if<ModuleRuleSet::File>(&set.source);
            if (file && !stays_in_its_folder(file->name)) {
                problems.push_back(
                    {.module = i,
                     .message = file->name + " is not a path inside the MITM directory"});
                continue;
            }
            auto old = std::ranges::find(sets, set.name, &ModuleRuleSet::name);
            if (old == sets.end()) {
                sets.push_back(set);
                continue;
            }
            auto* rules = std::get_if<ModuleRuleSet::Rules>(&old->source);
            auto* more = std::get_if<ModuleRuleSet::Rules>(&set.source);
            if (rules && more && rules->can_grow && more->can_grow)
                rules->lines.insert(rules->lines.end(), more->lines.begin(), more->lines.end());
        }
    }
    return sets;
}

}  // namespace

NameSet apply_modules(RawProfile& profile, const std::vector<ModuleAdditions>& modules,
                      std::vector<ModuleProblem>& problems) {
    ModuleAdditions merged;
    for (const ModuleAdditions& module : modules) {
        merge(merged.nameserver, module.nameserver);
        merge(merged.default_nameserver, module.default_nameserver);
        merge(merged.fake_ip_filter, module.fake_ip_filter);
        std::ranges::copy(module.nameserver_policy, std::back_inserter(merged.nameserver_policy));
        std::ranges::copy(module.hosts, std::back_inserter(merged.hosts));
    }
    apply(profile.dns, "nameserver", merged.nameserver);
    apply(profile.dns, "default-nameserver", merged.default_nameserver);
    apply(profile.dns, "fake-ip-filter", merged.fake_ip_filter);
    if (!merged.nameserver_policy.empty()) {
        const YamlValue* old = profile.dns.find("nameserver-policy");
        YamlMapping policy = old && old->mapping() ? *old->mapping() : YamlMapping();
        for (const auto& [pattern, servers] : merged.nameserver_policy)
            policy.set(pattern, to_value(servers));
        profile.dns.set("nameserver-policy", std::move(policy));
    }
    for (const ModuleHost& host : merged.hosts)
        profile.hosts.set(host.name, to_value(host.values));

    NameSet file_providers;
    for (const ModuleRuleSet& set : collect_rule_sets(modules, problems)) {
        if (!profile.rule_providers.add(set.name, to_provider(set))) continue;
        if (std::holds_alternative<ModuleRuleSet::File>(set.source))
            file_providers.insert(set.name);
    }
    return file_providers;
}

}  // namespace torvale
