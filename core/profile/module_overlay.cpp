#include "profile/module_overlay.h"

#include <fmt/format.h>

#include <algorithm>
#include <functional>
#include <ranges>
#include <span>

#include "base/domain_text.h"
#include "base/text.h"
#include "dns/upstream_text.h"
#include "mitm/modules/rule_lines.h"
#include "profile/sections.h"
#include "rules/domain_list.h"
#include "rules/rule_resources.h"

namespace torvale {
namespace {

using Source = ipc::MitmRuleSetSource;

YamlValue to_value(const std::vector<std::string>& texts) {
    return YamlSequence(texts.begin(), texts.end());
}

// Later modules put their entries further out.
void merge(std::optional<ipc::MitmListEdit>& whole, const std::optional<ipc::MitmListEdit>& edit) {
    if (!edit) return;
    if (!whole || edit->replace) {
        whole = edit;
        return;
    }
    whole->before.insert(whole->before.begin(), edit->before.begin(), edit->before.end());
    whole->after.insert(whole->after.end(), edit->after.begin(), edit->after.end());
}

void apply(YamlMapping& dns, std::string key, const std::optional<ipc::MitmListEdit>& edit) {
    if (!edit) return;
    YamlSequence items(edit->before.begin(), edit->before.end());
    const YamlValue* old = dns.find(key);
    if (!edit->replace && old && old->sequence())
        items.insert(items.end(), old->sequence()->begin(), old->sequence()->end());
    items.insert(items.end(), edit->after.begin(), edit->after.end());
    dns.set(std::move(key), std::move(items));
}

bool stays_in_its_folder(std::string_view path) {
    for (std::string_view component : Split(path, '/'))
        if (component.empty() || component == "." || component == "..") return false;
    return true;
}

struct ProviderMaker {
    const ipc::MitmModuleRuleSet& set;
    YamlMapping provider = {{"behavior", set.provider ? set.provider->behavior
                                         : set.domain ? "domain"
                                                      : "classical"}};

    void operator()(const Source::Inline& source) {
        std::vector<std::string> lines;
        for (const ipc::MitmModuleInlineRule& rule : source.rules)
            lines.push_back(mitm::write_for_profile(rule.rule));
        put_rules(lines);
    }
    void operator()(const Source::Builtin& source) { put_rules(source.rules); }
    void operator()(const Source::File& source) {
        provider.set("type", "file");
        provider.set("format", format());
        provider.set("path", "mitm/resources/" + source.file);
    }
    void operator()(const Source::Url& source) {
        provider.set("type", "http");
        provider.set("url", source.url);
        provider.set("format", format());
        if (source.interval)
            provider.set("interval", std::min<uint64_t>(*source.interval, UINT32_MAX));
    }

    void put_rules(const std::vector<std::string>& lines) {
        provider.set("type", "inline");
        provider.set("payload", to_value(lines));
    }
    std::string format() const {
        return set.provider ? set.provider->format : set.domain ? "domain-set" : "text";
    }
};

// The first set of a name counts; only lists of rules grow together.
std::vector<ipc::MitmModuleRuleSet> collect_rule_sets(std::vector<mitm::ListedModule>& modules) {
    std::vector<ipc::MitmModuleRuleSet> sets;
    for (mitm::ListedModule& listed : modules) {
        if (!listed.is_active()) continue;
        for (const ipc::MitmModuleRuleSet& set : listed.module.view.rule_sets) {
            auto* file = std::get_if<Source::File>(&set.source);
            if (file && !stays_in_its_folder(file->file)) {
                listed.refused_rules.push_back(
                    {0, file->file + " is not a path inside the MITM directory"});
                continue;
            }
            auto old = std::ranges::find(sets, set.name, &ipc::MitmModuleRuleSet::name);
            if (old == sets.end()) {
                sets.push_back(set);
                continue;
            }
            auto* rules = std::get_if<Source::Inline>(&old->source);
            auto* more = std::get_if<Source::Inline>(&set.source);
            if (rules && more)
                rules->rules.insert(rules->rules.end(), more->rules.begin(), more->rules.end());
        }
    }
    return sets;
}

// Leaves out the entries of modules with which the profile couldn't be read.
class Judge {
  public:
    Judge(const RawProfile& profile, std::vector<ProfileWarning>& warnings) : warnings_(warnings) {
        const YamlValue* mode = profile.dns.find("fake-ip-filter-mode");
        filters_by_rules_ = mode && mode->text() && equal_ignoring_case(*mode->text(), "rule");
        for (const auto& [name, provider] : profile.rule_providers)
            rule_sets_.emplace(name, std::make_shared<RuleSetSlot>(std::nullopt));
        lists_ = make_rule_resources({nullptr, &rule_sets_});
    }

    void leave_out(mitm::ListedModule& listed) const {
        ipc::MitmModuleNetwork& network = listed.module.view.network;
        keep_good(listed, network.nameserver, check_server);
        keep_good(listed, network.default_nameserver, check_first_server);
        // A list may be empty, but not that of the servers.
        for (auto* servers : {&network.nameserver, &network.default_nameserver})
            if (*servers && (*servers)->before.empty() && (*servers)->after.empty())
                servers->reset();
        keep_good(listed, network.fake_ip_filter, [&](const std::string& entry) -> Result<> {
            if (filters_by_rules_)
                return fail(ErrorKind::InvalidInput,
                            entry + ": the profile's fake-ip-filter holds rules");
            return check_names(entry, "dns.fake-ip-filter");
        });
        for (ipc::MitmDomainEntry& entry : network.nameserver_policy) {
            const std::string kind = to_lower(entry.domain.substr(0, entry.domain.find(':') + 1));
            if (names_lists(kind)) entry.domain.replace(0, kind.size(), kind);  // as others know it
        }
        std::erase_if(network.nameserver_policy, [&](const ipc::MitmDomainEntry& entry) {
            return refuse(listed, entry.line, check_policy(entry));
        });
    }

  private:
    static Result<> check_server(const std::string& server) {
        const auto upstream = parse_dns_upstream(server);
        if (!upstream) return fail(upstream.error().while_doing(quote(server)));
        return {};
    }

    static Result<> check_first_server(const std::string& server) {
        TRY(check_server(server));
        if (needs_no_name(parse_dns_upstream(server).value())) return {};
        return fail(ErrorKind::InvalidInput,
                    quote(server) + ": default nameserver should be pure IP");
    }

    Result<> check_names(const std::string& entry, std::string_view list) const {
        TRY(build_domain_list(std::span(&entry, 1), list, *lists_));
        return {};
    }

    Result<> check_policy(const ipc::MitmDomainEntry& entry) const {
        for (const std::string& server : entry.values)
            TRY(check_server(server));
        if (names_lists(entry.domain)) return check_names(entry.domain, "dns.nameserver-policy");
        for (const std::string_view name : Split(entry.domain, ','))
            TRY(read_domain_pattern(name));
        return {};
    }

    template <class Check>
    void keep_good(const mitm::ListedModule& listed, std::optional<ipc::MitmListEdit>& edit,
                   Check check) const {
        if (!edit) return;
        for (auto* entries : {&edit->before, &edit->after})
            std::erase_if(*entries, [&](const std::string& entry) {
                return refuse(listed, 0, check(entry));
            });
    }

    bool refuse(const mitm::ListedModule& listed, uint32_t line, const Result<>& checked) const {
        if (!checked) warnings_.push_back(listed.warn_of_line(line, checked.error().text()));
        return !checked;
    }

    std::vector<ProfileWarning>& warnings_;
    bool filters_by_rules_;
    RuleSetTable rule_sets_;
    std::unique_ptr<RuleResources> lists_;
};

// Leaves out a host that is meant, or all of its module. False: no module has one.
bool refuse_host(std::vector<mitm::ListedModule>& modules, const HostsError& error,
                 const std::function<bool(const ipc::MitmDomainEntry&)>& is_meant, bool with_others,
                 std::vector<ProfileWarning>& warnings) {
    for (mitm::ListedModule& listed : modules | std::views::reverse) {
        if (!listed.is_active()) continue;
        auto& hosts = listed.module.view.network.hosts;
        const auto host = std::ranges::find_if(hosts, is_meant);
        if (host == hosts.end()) continue;
        warnings.push_back(listed.warn_of_line(host->line, error.message));
        if (with_others) {
            warnings.back().message += "; so are all its other hosts";
            hosts.clear();
        } else {
            hosts.erase(host);
        }
        return true;
    }
    return false;
}

// A name of a module may lead in a circle with others.
void merge_hosts(YamlMapping& hosts, std::vector<mitm::ListedModule>& modules,
                 std::vector<ProfileWarning>& warnings) {
    constexpr int kMostFaults = 16;  // for each, all hosts are read once more
    const YamlMapping own = hosts;
    int faults = 0;
    for (bool is_good = false; !is_good;) {
        hosts = own;
        for (const mitm::ListedModule& listed : modules)
            if (listed.is_active())
                for (const ipc::MitmDomainEntry& host : listed.module.view.network.hosts)
                    hosts.set(host.domain, to_value(host.values));
        if (hosts == own) return;
        try {
            std::vector<ProfileWarning> told_later;
            read_hosts(hosts, told_later);
            is_good = true;
        } catch (const HostsError& error) {
            // Whatever closed the circle, a host of a module may lead into it. Else the fault is
            // the profile's own.
            const bool are_many = ++faults >= kMostFaults;
            const auto has_name = [&](const auto& host) { return host.domain == error.name; };
            const auto is_in_place_of_own = [&](const auto& host) { return own.find(host.domain); };
            is_good = !refuse_host(modules, error, has_name, are_many, warnings) &&
                      !refuse_host(modules, error, is_in_place_of_own, are_many, warnings);
        }
    }
}

}  // namespace

NameSet apply_modules(RawProfile& profile, std::vector<mitm::ListedModule>& modules,
                      std::vector<ProfileWarning>& warnings) {
    const Judge judge(profile, warnings);
    ipc::MitmModuleNetwork merged;
    for (mitm::ListedModule& listed : modules) {
        if (!listed.is_active()) continue;
        judge.leave_out(listed);
        const ipc::MitmModuleNetwork& network = listed.module.view.network;
        merge(merged.nameserver, network.nameserver);
        merge(merged.default_nameserver, network.default_nameserver);
        merge(merged.fake_ip_filter, network.fake_ip_filter);
        std::ranges::copy(network.nameserver_policy, std::back_inserter(merged.nameserver_policy));
    }
    apply(profile.dns, "nameserver", merged.nameserver);
    apply(profile.dns, "default-nameserver", merged.default_nameserver);
    apply(profile.dns, "fake-ip-filter", merged.fake_ip_filter);
    if (!merged.nameserver_policy.empty()) {
        const YamlValue* old = profile.dns.find("nameserver-policy");
        YamlMapping policy = old && old->mapping() ? *old->mapping() : YamlMapping();
        for (const ipc::MitmDomainEntry& entry : merged.nameserver_policy)
            policy.set(entry.domain, to_value(entry.values));
        profile.dns.set("nameserver-policy", std::move(policy));
    }
    merge_hosts(profile.hosts, modules, warnings);

    NameSet file_providers;
    for (const ipc::MitmModuleRuleSet& set : collect_rule_sets(modules)) {
        ProviderMaker maker{set};
        std::visit(maker, set.source);
        if (!profile.rule_providers.add(set.name, std::move(maker.provider))) continue;
        if (std::holds_alternative<Source::File>(set.source)) file_providers.insert(set.name);
    }
    return file_providers;
}

}  // namespace torvale
