#include "mitm/modules/setting_lines.h"

#include <fmt/format.h>

#include "base/address.h"
#include "base/text.h"
#include "mitm/modules/splitting.h"
#include "mitm/rules/lines.h"

namespace torvale::mitm {
namespace {

std::optional<std::string> keep(std::string_view text) {
    return std::string(text);
}

// A key that edits a list of the profile.
struct ListKey {
    std::string_view key;
    ListEdits ModuleBuilder::* edits;  // null: networks to route, which the profile has no list of
    Normalize normalize;
    bool appends = false;  // lists without a mark then join the profile's, in the whole module
};
constexpr ListKey kListKeys[] = {
    {"dns-server", &ModuleBuilder::plain_nameserver, normalize_dns_server},
    {"encrypted-dns-server", &ModuleBuilder::encrypted_nameserver, normalize_dns_server},
    {"doh-server", &ModuleBuilder::encrypted_nameserver, normalize_dns_server, true},
    {"doq-server", &ModuleBuilder::encrypted_nameserver, normalize_dns_server, true},
    {"doh3-server", &ModuleBuilder::encrypted_nameserver, normalize_dns_server, true},
    {"always-real-ip", &ModuleBuilder::fake_ip_filter, keep},
    {"real-ip", &ModuleBuilder::fake_ip_filter, keep, true},
    {"tun-excluded-routes", &ModuleBuilder::excluded_routes, normalize_network},
    {"bypass-tun", &ModuleBuilder::excluded_routes, normalize_network, true},
    {"skip-proxy", &ModuleBuilder::bypass_domain, keep},
    {"tun-included-routes", nullptr, normalize_network},
    {"include-tun", nullptr, normalize_network, true},
};

}  // namespace

std::optional<std::pair<std::string, std::string_view>> split_setting(std::string_view line) {
    const auto parts = split_once(line, "=");
    if (!parts || trim(parts->first).empty()) return {};
    return {{to_lower(trim(parts->first)), trim(parts->second)}};
}

Taken<> read_host_line(ModuleBuilder& module, std::string_view line, uint32_t number) {
    const auto parts = split_once(line, "=");
    const std::string_view host = parts ? trim(parts->first) : std::string_view();
    const std::string_view value = parts ? trim(parts->second) : std::string_view();
    if (!is_name(host) || value.empty()) return unreadable("expected domain = address");
    constexpr std::string_view kServer = "server:";
    if (equal_ignoring_case(value.substr(0, kServer.size()), kServer)) {
        const std::string_view server = value.substr(kServer.size());
        auto normal = normalize_dns_server(server);
        if (!normal) return unreadable(quote(server));
        module.set_host_server(host, std::move(*normal));
    } else if (value.starts_with("script:")) {
        module.set_host(host, {std::string(value)}, number);
    } else {
        std::vector<std::string> values = split_list(value);
        for (const std::string& item : values)
            if (!IpAddress::parse(item) && !is_name(item)) return unreadable(quote(item));
        module.set_host(host, std::move(values), number);
    }
    module.module.view.network.lines.push_back(number);
    return {};
}

Taken<> read_general_line(ModuleBuilder& module, std::string_view line, uint32_t number) {
    const auto setting = split_setting(line);
    if (!setting) return refuse(Reason::Unreadable);
    const auto& [key, value] = *setting;
    const auto [mode, list] = take_list_mode(value);
    if (key == "force-http-engine-hosts") {
        module.put(module.module.force_http_hosts, read_host_list(list), number);
        return {};
    }
    const auto known = std::ranges::find(kListKeys, key, &ListKey::key);
    if (known == std::end(kListKeys)) return refuse(Reason::Setting, key);
    if (known->appends) module.plain_lists = ListMode::Append;
    auto items = normalize_all(split_list(list), known->normalize);
    if (!items) return unreadable(quote(*items.error().detail));
    ipc::MitmModuleNetwork& network = module.module.view.network;
    if (known->edits)
        (module.*known->edits).add(mode, *std::move(items));
    else
        std::ranges::move(*items, std::back_inserter(network.route_address));
    network.lines.push_back(number);
    return {};
}

Taken<> read_mitm_line(ModuleBuilder& module, std::string_view line, uint32_t number) {
    const auto setting = split_setting(line);
    if (!setting) return refuse(Reason::Unreadable);
    const auto& [key, value] = *setting;
    const auto [mode, list] = take_list_mode(value);
    Section& section = module.module.section;
    const bool is_on = equal_ignoring_case(value, "true");
    if (key == "hostname") {
        const bool is_first = mode == ListMode::Insert;
        module.put(is_first ? module.module.first_hosts : section.hostname, read_host_list(list),
                   number);
    } else if (key == "hostname-disabled") {
        module.put(section.hostname_disabled, read_host_list(list), number);
    } else if (is_one_of(key, {"client-source-address", "skip_src_ip"})) {
        if (!split_list(list).empty())
            module.put(section.client_source_address, read_client_list(list), number);
    } else if (is_one_of(key, {"skip-server-cert-verify", "skip_validating_cert"})) {
        if (is_on) module.skip_verification(number);
    } else if (key == "h2") {
        section.h2 |= is_on;
    } else if (is_one_of(key, {"p12", "ca-p12", "keystore", "passphrase", "ca-passphrase",
                               "ca-keystore-name"})) {
        return refuse(Reason::ManagedCa);
    } else {
        return refuse(Reason::Setting, key);
    }
    return {};
}

}  // namespace torvale::mitm
