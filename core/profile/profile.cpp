#include "profile/profile.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "dns/build.h"
#include "options/bind_address.h"
#include "options/privileged_ports.h"
#include "options/section_reader.h"
#include "platform/home.h"
#include "profile/dns_section.h"
#include "profile/general_section.h"
#include "profile/groups.h"
#include "profile/mitm_section.h"
#include "profile/module_overlay.h"
#include "profile/option_result.h"
#include "profile/sections.h"
#include "providers/provider_content.h"
#include "providers/rule_set_loader.h"
#include "rules/domain_list.h"
#include "rules/rule_resources.h"

namespace torvale {
namespace {

using Level = ProfileWarning::Level;

// Names the section in an error that doesn't name one of its keys.
template <class F>
auto in_section(std::string_view section, F&& read) {
    try {
        return read();
    } catch (OptionError& error) {
        const std::string_view message = error.message;
        const std::string_view rest =
            message.substr(std::min(message.find_first_not_of('\''), message.size()));
        const std::string_view next = rest.substr(std::min(section.size(), rest.size()), 1);
        if (!rest.starts_with(section) || (next != "." && next != "["))
            error.message.insert(0, fmt::format("{}: ", section));
        throw;
    }
}

bool read_flag(const YamlMapping& section, std::string_view key) {
    const YamlValue* value = section.find(key);
    return value && to_flag(*value).value_or(false);
}

std::vector<std::string> read_certificates(const YamlMapping& tls) {
    std::vector<std::string> certificates;
    for (auto key : {"custom-certifactes", "custom-certificates"}) {
        const YamlValue* list = tls.find(key);
        if (!list || !list->sequence()) continue;
        for (const YamlValue& item : *list->sequence())
            if (item.text()) certificates.push_back(*item.text());
    }
    return certificates;
}

// Reads the sections in the order in which their faults and warnings are reported.
class Converter {
  public:
    Converter(RawProfile raw, const mitm::ModuleTexts& texts, ProfileTarget target)
        : raw_(std::move(raw)), texts_(texts), target_(target), warnings_(profile_.warnings) {
        warnings_ = std::move(raw_.warnings);
    }

    Profile run() {
        std::vector<ProfileWarning> mitm_warnings;  // stand behind those of the groups
        mitm::Interception& interception = profile_.interception;
        interception = read_mitm_section(raw_, texts_, mitm_warnings);
        const NameSet module_files = apply_modules(raw_, interception.modules, mitm_warnings);
        read_settings();
        read_outbounds();
        std::ranges::move(mitm_warnings, std::back_inserter(warnings_));
        read_rules_section(module_files);
        check_lists();
        read_listeners_section();
        remove_unknown_scripts();
        profile_.store_selected = read_flag(raw_.profile, "store-selected");
        profile_.store_fake_ip = read_flag(raw_.profile, "store-fake-ip");
        profile_.dialer_ip4p_convert = read_flag(raw_.experimental, "dialer-ip4p-convert");
        profile_.custom_certificates = read_certificates(raw_.tls);
        if (target_ == ProfileTarget::Android)
            close_privileged_ports();
        else
            check_congestion_controller();
        return std::move(profile_);
    }

  private:
    void read_settings() {
        std::vector<OptionNote> notes;
        profile_.general = read_general_section(raw_.general, notes);
        profile_.dns = in_section(
            "dns", [&] { return read_dns_section(raw_.dns, profile_.general.ipv6, notes); });
        profile_.tun = in_section("tun", [&] { return read_tun_section(raw_.tun); });
        warn_unsupported_tun_keys(warnings_, raw_.tun, profile_.tun, raw_.general, target_);
        profile_.sniffer =
            in_section("sniffer", [&] { return read_sniffer_section(raw_.sniffer); });
        profile_.ntp = read_ntp_section(raw_.ntp, notes);
        add_section_notes(warnings_, "", notes);

        profile_.general.geo_urls = read_geo_urls(raw_.geox_url);
        profile_.hosts = read_hosts(raw_.hosts, warnings_);
        warn_of_tls_keys();
        warn_of_dhcp();
        profile_.mesh = read_mesh_section(raw_.mesh);
    }

    void warn_of_tls_keys() {
        for (auto key :
             {"certificate", "private-key", "client-auth-type", "client-auth-cert", "ech-key"}) {
            const YamlValue* value = raw_.tls.find(key);
            if (!value || value->is_null() || *value == YamlValue("")) continue;
            warn(Level::Info, std::string(kNotApplied), fmt::format("tls.{}", key),
                 "inbound TLS settings are not used by this core");
        }
    }

    void warn_of_dhcp() {
        if (!profile_.dns.enable) return;
        for (std::string& list : dns_lists_with_dhcp(profile_.dns))
            warn(Level::Warning, "dhcp_as_system", std::move(list),
                 "a dhcp:// upstream is treated as system://: no DHCP client runs and its servers "
                 "are not bound to the interface");
    }

    void read_outbounds() {
        names_ = ProfileNames(profile_.mesh.has_value());
        profile_.nodes = read_nodes(raw_.proxies, raw_.lines.proxies, names_, warnings_);
        profile_.proxy_providers = read_proxy_providers(raw_.proxy_providers, warnings_);
        check_provider_nodes(profile_.proxy_providers, warnings_);
        profile_.rule_providers = read_rule_providers(raw_.rule_providers, warnings_);

        std::vector<std::string> nodes;
        for (const NodeConfig& node : profile_.nodes.accepted)
            nodes.push_back(node.name);
        auto groups = read_groups(raw_.proxy_groups, raw_.lines.proxy_groups, nodes,
                                  profile_.proxy_providers, names_, warnings_);
        check_dialers(profile_.nodes.accepted, names_);
        const bool has_mesh = profile_.mesh.has_value();
        if (has_mesh && !profile_.mesh->dialer_proxy.empty() &&
            !names_.is_known(profile_.mesh->dialer_proxy))
            throw OptionError(fmt::format("mesh.tailscale dialer-proxy [{}] not found",
                                          profile_.mesh->dialer_proxy));
        if (!names_.groups.contains("GLOBAL"))
            groups.push_back(make_global_group(nodes, groups, has_mesh));
        profile_.groups = std::move(groups);
    }

    void read_rules_section(const NameSet& module_files) {
        RuleReferences references{names_, {}, scripts_of(mitm::Script::Kind::Rule)};
        for (RuleProviderConfig& provider : profile_.rule_providers) {
            references.rule_sets.insert(provider.name);
            provider.reads_module_file = module_files.contains(provider.name);
        }
        profile_.rules = read_rules(std::move(raw_.rules), raw_.lines.rules, raw_.sub_rules,
                                    profile_.interception, references, warnings_);
        for (const RuleLine& rule : profile_.dns.fake_ip.filter_rules)
            if (auto* name = find_missing_rule_set(rule.term, references.rule_sets))
                throw OptionError(fmt::format(
                    "dns.fake-ip-filter [{}] error: rule-set '{}' not found", rule.text, *name));
    }

    // Other sections than the rules name lists, too.
    void check_lists() const {
        RuleSetTable rule_sets;
        for (const RuleProviderConfig& provider : profile_.rule_providers)
            rule_sets.emplace(provider.name, std::make_shared<RuleSetSlot>(provider.behavior));
        const auto lists = make_rule_resources({nullptr, &rule_sets});
        const auto accept = [](const auto& checked, std::string_view place = {}) {
            if (checked) return;
            const std::string fault = checked.error().text();
            throw OptionError(place.empty() ? fault : fmt::format("{}: {}", place, fault));
        };
        accept(check_dns_lists(profile_.dns, *lists));
        const SnifferConfig& sniffer = profile_.sniffer;
        accept(build_domain_list(sniffer.force_domains, "sniffer.force-domain", *lists));
        accept(build_domain_list(sniffer.skip_domains, "sniffer.skip-domain", *lists));
        for (const std::string& name : sniffer.skip_sources.rule_sets)
            accept(lists->ip_rule_set(name), "sniffer.skip-src-address");
        for (const std::string& name : sniffer.skip_destinations.rule_sets)
            accept(lists->ip_rule_set(name), "sniffer.skip-dst-address");
    }

    void read_listeners_section() {
        profile_.listeners = read_listeners(raw_.general, warnings_, target_);
        for (const ListenerConfig& listener : profile_.listeners.listeners) {
            const std::string& proxy = listener.special_proxy;
            const std::string& rules = listener.special_rules;
            if (!proxy.empty() && !names_.is_known(proxy))
                throw OptionError(
                    fmt::format("listener {}: proxy {} not found", listener.name, proxy));
            const auto& lists = profile_.rules.sub_rules;
            if (!rules.empty() &&
                std::ranges::find(lists, rules, &SubRuleList::name) == lists.end())
                throw OptionError(
                    fmt::format("listener {}: sub-rule {} not found", listener.name, rules));
        }
        for (const TunnelConfig& tunnel : profile_.listeners.tunnels)
            if (!tunnel.proxy.empty() && !names_.is_known(tunnel.proxy))
                throw OptionError(fmt::format("tunnel proxy {} not found", tunnel.proxy));
    }

    NameSet scripts_of(mitm::Script::Kind kind) const {
        NameSet names;
        profile_.interception.for_each_script([&](const mitm::Script& script) {
            if (script.kind == kind) names.insert(script.name);
        });
        return names;
    }

    // Of the hosts that a script answers for.
    void remove_unknown_scripts() {
        const NameSet scripts = scripts_of(mitm::Script::Kind::Dns);
        for (mitm::ListedModule& listed : profile_.interception.modules) {
            if (!listed.is_active()) continue;
            for (const ipc::MitmDomainEntry& host : listed.module.view.network.hosts)
                for (const std::string& value : host.values) {
                    constexpr std::string_view kScript = "script:";
                    if (!value.starts_with(kScript)) continue;
                    const std::string_view name =
                        trim(std::string_view(value).substr(kScript.size()));
                    if (scripts.contains(name)) continue;
                    listed.refused_rules.push_back(
                        {host.line, fmt::format("dns script [{}] not found", name)});
                    break;
                }
        }
        std::erase_if(profile_.hosts, [&](const HostsRecord& host) {
            auto* script = std::get_if<HostScript>(&host.value);
            if (!script || scripts.contains(script->name)) return false;
            warn(Level::Warning, "invalid_host", "hosts." + host.name,
                 fmt::format("dns script [{}] not found, so the entry is left out", script->name));
            return true;
        });
    }

    void close_privileged_ports() {
        GeneralSettings& general = profile_.general;
        for (auto [key, port] : {std::pair{"port", &general.http_port},
                                 {"socks-port", &general.socks_port},
                                 {"mixed-port", &general.mixed_port},
                                 {"redir-port", &general.redir_port},
                                 {"tproxy-port", &general.tproxy_port}}) {
            if (!is_privileged(port->value_or(0))) continue;
            port->reset();
            warnings_.push_back(warn_of_privileged_port(key, key));
        }
        const auto dns = parse_bind_address(profile_.dns.listen, IpAddress());
        if (profile_.dns.enable && dns && is_privileged(dns->port)) {
            profile_.dns.listen.clear();
            warnings_.push_back(warn_of_privileged_port("dns.listen", "dns.listen"));
            warnings_.back().message += "; the TUN still answers DNS inside the VPN";
        }
        size_t index = 0;
        std::erase_if(profile_.listeners.tunnels, [&](const TunnelConfig& tunnel) {
            const std::string path = fmt::format("tunnels[{}]", index++);
            if (!is_privileged(tunnel.listen.port)) return false;
            warnings_.push_back(warn_of_privileged_port(path, "tunnels"));
            return true;
        });
    }

    void check_congestion_controller() {
        const std::string& name = profile_.tun.congestion_controller;
        const std::string word = to_lower(trim(name));
        if (word.empty() || word == "cubic" || word == "reno" || word == "bbr") return;
        warn(Level::Info, std::string(kNotApplied), "tun.congestion-controller",
             name + " is not available, so cubic runs instead");
    }

    void warn(Level level, std::string code, std::string path, std::string message) {
        warnings_.push_back({.level = level,
                             .code = std::move(code),
                             .path = std::move(path),
                             .message = std::move(message)});
    }

    RawProfile raw_;
    const mitm::ModuleTexts& texts_;
    ProfileTarget target_;
    Profile profile_;
    std::vector<ProfileWarning>& warnings_;
    ProfileNames names_{false};
};

}  // namespace

Result<Profile> convert_profile(RawProfile raw, const mitm::ModuleTexts& texts,
                                ProfileTarget target) {
    Profile profile =
        TRY(catch_option_error([&] { return Converter(std::move(raw), texts, target).run(); }));
    const mitm::Section& interception = profile.interception.section;
    if (interception.enable) TRY(mitm::with_defaults(interception.limits));
    return profile;
}

Result<Profile> load_profile(std::string_view bytes, ProfileTarget target, const Home* home) {
    RawProfile raw = TRY(load_raw_profile(bytes));
    const mitm::ModuleTexts texts = read_module_files(home, raw.mitm);
    return convert_profile(std::move(raw), texts, target);
}

Result<Profile> load_profile_file(const Home* home, const std::string& path, ProfileTarget target) {
    auto bytes = read_named_file(home, path, kLongestProfile);
    if (!bytes) return fail(while_opening(path, bytes.error()));
    Profile profile = TRY(load_profile(*bytes, target, home));
    if (home) {
        for (const RuleProviderConfig& provider : profile.rule_providers)
            TRY(file_of(provider, *home));
        for (const ProxyProviderConfig& provider : profile.proxy_providers)
            TRY(file_of(provider, *home));
    }
    return profile;
}

Profile default_profile() {
    return convert_profile(read_raw_profile({}).value()).value();
}

}  // namespace torvale
