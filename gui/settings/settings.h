/*
 * Records that hold the user's settings in memory and map them to JSON. Member initialisers give
 * the defaults, and `describe` ties each member to its stored name. `Settings` nests the groups,
 * so one call on it covers the whole tree, and the defaulted comparisons go equally deep.
 */
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "json/json.h"
#include "json/value.h"
#include "settings/app_settings.h"
#include "settings/core_settings.h"

namespace torvale {

struct ProxyLogin {
    bool enable = false;
    std::string username;
    std::string password;

    bool operator==(const ProxyLogin&) const = default;

    void describe(json::Record& record) {
        record.or_default("enable", enable);
        record.or_default("username", username);
        // Passed on in clear, as `describe` does no sealing. Who writes the record to a file has
        // to seal the password first.
        record.or_default("password", password);
    }
};

struct NetworkSettings {
    bool system_proxy = true;
    // A stored list replaces these patterns as a whole and isn't merged with them; an empty one
    // leaves no bypass at all.
    std::vector<std::string> bypass_domain = common_bypass();
    bool pac_mode = false;
    std::string pac_script =
        "function FindProxyForURL(url, host) {\n"
        "  if (isPlainHostName(host)) {\n"
        "    return \"DIRECT\";\n"
        "  }\n"
        "  return \"PROXY 127.0.0.1:%mixed-port%; SOCKS5 127.0.0.1:%mixed-port%; DIRECT\";\n"
        "}\n";
    bool bypass_private_route = true;
    bool append_system_dns = false;
    ProxyLogin authentication;

    static std::vector<std::string> common_bypass();

    bool operator==(const NetworkSettings&) const = default;

    void describe(json::Record& record) {
        record.or_default("systemProxy", system_proxy);
        record.or_default("bypassDomain", bypass_domain);
        record.or_default("pacMode", pac_mode);
        record.or_default("pacScript", pac_script);
        record.or_default("bypassPrivateRoute", bypass_private_route);
        record.or_default("appendSystemDns", append_system_dns);
        record.or_default("authentication", authentication);
    }
};

// Which programs the VPN is for.
struct AccessControl {
    // Each mode has a list of its own below, so changing the mode leaves the names chosen for the
    // other one in place.
    enum class Mode : uint8_t { AcceptSelected, RejectSelected };
    enum class Sort : uint8_t { None, Name, Time };

    bool enable = false;
    Mode mode = Mode::RejectSelected;
    std::vector<std::string> accept_list;
    std::vector<std::string> reject_list;
    Sort sort = Sort::None;
    bool is_filter_system_app = true;
    bool is_filter_non_internet_app = true;

    bool operator==(const AccessControl&) const = default;

    void describe(json::Record& record) {
        record.or_default("enable", enable);
        record.or_default("mode", mode);
        record.or_default("acceptList", accept_list);
        record.or_default("rejectList", reject_list);
        record.or_default("sort", sort);
        record.or_default("isFilterSystemApp", is_filter_system_app);
        record.or_default("isFilterNonInternetApp", is_filter_non_internet_app);
    }
};
// One word for each enumerator, in the order of their declaration: RejectSelected has the value 1
// and is the second word. A change to the order of one needs the same change in the other, or
// stored words change their meaning. The argument has no name because its type alone picks the
// overload.
constexpr std::array<std::string_view, 2> words(AccessControl::Mode) {
    return {"acceptSelected", "rejectSelected"};
}
constexpr std::array<std::string_view, 3> words(AccessControl::Sort) {
    return {"none", "name", "time"};
}

struct VpnSettings {
    bool enable = true;
    // Independent of the member with the same name in `NetworkSettings`. Both are stored as
    // "systemProxy", but one under "vpnProps" and the other under "networkProps".
    bool system_proxy = true;
    bool ipv6 = false;
    bool allow_bypass = true;
    bool dns_hijacking = false;
    AccessControl access_control;

    bool operator==(const VpnSettings&) const = default;

    void describe(json::Record& record) {
        record.or_default("enable", enable);
        record.or_default("systemProxy", system_proxy);
        record.or_default("ipv6", ipv6);
        record.or_default("allowBypass", allow_bypass);
        record.or_default("dnsHijacking", dns_hijacking);
        record.or_default("accessControlProps", access_control);
    }
};

// All that the user can set. Defaults stand where a stored text says nothing; what a new user gets
// differs in a few places.
struct Settings {
    std::vector<HotKey> hot_keys;
    AppSettings app;
    NetworkSettings network;
    VpnSettings vpn;
    // This colour holds only while the theme as a whole is absent. Once "themeProps" is stored,
    // even as {}, a missing primary colour reads as none.
    ThemeSettings theme{.primary_color = kBrandRed};
    WindowPlace window;
    CoreSettings core;

    static Settings of_new_user();

    // Never fails: what can't be read costs its own place alone, and a warning that names it.
    static Settings read(json::Value stored);

    bool operator==(const Settings&) const = default;

    // `Settings::read` and `upgrade_settings` look several of these names up as literals. One that
    // is renamed here has to be renamed there too, and texts stored earlier need an upgrade step,
    // or their values fall back to the defaults.
    void describe(json::Record& record) {
        record.or_default("hotKeyActions", hot_keys);
        record.or_default("appSettingProps", app);
        record.or_default("networkProps", network);
        record.or_default("vpnProps", vpn);
        record.or_default("themeProps", theme);
        record.or_default("windowGeometry", window);
        record.or_default("patchZemraConfig", core);
    }
};

}  // namespace torvale
