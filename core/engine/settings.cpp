#include "engine/settings.h"

#include <algorithm>
#include <utility>

#include "base/host_port.h"
#include "base/text.h"
#include "log/log.h"
#include "profile/profile.h"
#include "providers/geo_updater.h"

namespace torvale {
namespace {

template <class T>
void replace(T& setting, const std::optional<T>& given) {
    if (given) setting = *given;
}

template <class T>
void replace(std::optional<T>& setting, const std::optional<T>& given) {
    if (given) setting = given;
}

void patch_geo(GeneralSettings& general, const SettingsPatch& patch) {
    for (const auto& [name, url] : patch.geo_urls) {
        const auto kind = geo_kind_from_name(to_upper(name));
        if (!kind)
            log_warning("geox-url: unknown geo resource {}", name);
        else if (!url.empty())
            general.geo_urls.*url_of(*kind) = url;
    }
    replace(general.geo_auto_update, patch.geo_auto_update);
    const auto hours = patch.geo_update_interval;
    if (hours && std::in_range<uint32_t>(*hours))
        general.geo_update_interval = std::chrono::hours(*hours);
}

void log_warning_of(const ProfileWarning& warning) {
    if (warning.level == ProfileWarning::Level::Warning)
        log_warning("[Config] {}: {}", warning.path, warning.message);
    else
        log_info("[Config] {}: {}", warning.path, warning.message);
}

}  // namespace

AppliedSettings settings_of(Profile* profile, const ControllerSettings* host) {
    AppliedSettings settings{.general = profile->general};
    const TunConfig& tun = profile->tun;
    settings.tun = {tun.enable,     tun.device, tun.auto_route, tun.auto_detect_interface,
                    tun.dns_hijack, tun.mtu};
    settings.sniffing = profile->sniffer.enable;
    auto& warnings = profile->warnings;
    if (host) {
        ControllerSettings& own = settings.general.controller;
        const auto ignore = [&](const char* key, bool is_set) {
            if (is_set)
                warnings.push_back({ProfileWarning::Level::Info, "host_owned_key", key,
                                    "the host sets this; the profile's value is ignored"});
        };
        const ControllerSettings usual;
        ignore("external-controller", !own.address.empty());
        ignore("secret", !own.secret.empty());
        ignore("external-controller-cors",
               own.allow_origins != usual.allow_origins ||
                   own.allow_private_network != usual.allow_private_network);
        own = *host;
    }
    std::ranges::for_each(warnings, log_warning_of);
    settings.warnings = std::make_shared<const std::vector<ProfileWarning>>(std::move(warnings));
    return settings;
}

AppliedSettings patched(AppliedSettings settings, const SettingsPatch& patch) {
    GeneralSettings& general = settings.general;
    if (patch.mixed_port) {
        general.mixed_port = patch.mixed_port;
        if (*patch.mixed_port == 0) general.mixed_port.reset();
    }
    replace(general.allow_lan, patch.allow_lan);
    replace(general.bind_address, patch.bind_address);
    replace(general.lan_allowed_ips, patch.lan_allowed_ips);
    replace(general.lan_disallowed_ips, patch.lan_disallowed_ips);
    if (patch.authentication) {
        general.authentication.clear();
        for (const std::string& text : *patch.authentication)
            if (auto credential = parse_credential(text))
                general.authentication.push_back(std::move(*credential));
    }
    replace(general.find_process, patch.find_process);
    replace(general.mode, patch.mode);
    replace(general.log_level, patch.log_level);
    replace(general.ipv6, patch.ipv6);
    replace(general.tcp_concurrent, patch.tcp_concurrent);
    replace(general.unified_delay, patch.unified_delay);
    patch_geo(general, patch);
    general.controller = patched(std::move(general.controller), patch.controller);
    if (patch.tun) {
        replace(settings.tun.enable, patch.tun->enable);
        replace(settings.tun.device, patch.tun->device);
        replace(settings.tun.auto_route, patch.tun->auto_route);
    }
    return settings;
}

ControllerSettings patched(ControllerSettings settings, const ControllerPatch& patch) {
    replace(settings.address, patch.address);
    replace(settings.secret, patch.secret);
    replace(settings.allow_origins, patch.allow_origins);
    replace(settings.allow_private_network, patch.allow_private_network);
    return settings;
}

HostOptions merged(HostOptions current, const HostOptions& update) {
    replace(current.test_url, update.test_url);
    if (update.delay_test_timeout && update.delay_test_timeout->count() > 0)
        current.delay_test_timeout = update.delay_test_timeout;
    current.skip_cert_verify = update.skip_cert_verify;
    current.mitm_capture = update.mitm_capture;
    replace(current.mitm_trusted_ca, update.mitm_trusted_ca);
    replace(current.memory_watchdog, update.memory_watchdog);
    replace(current.memory_limit, update.memory_limit);
    replace(current.memory_safety_margin, update.memory_safety_margin);
    replace(current.memory_report_only, update.memory_report_only);
    return current;
}

bool looks_equal(const AppliedSettings& a, const AppliedSettings& b) {
    GeneralSettings general = a.general;
    general.controller = b.general.controller;
    return general == b.general && a.tun == b.tun && a.sniffing == b.sniffing &&
           a.fell_back == b.fell_back;
}

std::optional<Credential> parse_credential(std::string_view text) {
    const auto parts = split_once(text, ":");
    if (!parts) return {};
    return Credential{std::string(parts->first), std::string(parts->second)};
}

std::vector<SocketAddress> parse_dns_servers(const std::vector<std::string>& texts) {
    std::vector<SocketAddress> servers;
    for (const std::string& text : texts) {
        for (const std::string_view server : Split(text, ',')) {
            if (server.empty()) continue;
            if (const auto address = parse_socket_address(server))
                servers.push_back(*address);
            else
                log_warning("[DNS] updateDns: invalid address {}", server);
        }
    }
    return servers;
}

}  // namespace torvale
