/*
 * Turns a stored JSON value into settings that the program can use. `Settings::read` brings old
 * forms up to date, drops damaged parts section by section and then from the whole, parses the
 * rest and finally brings a few values into range.
 */
#include "settings/settings.h"

#include <fmt/format.h>

#include <algorithm>

#include "settings/repair.h"
#include "settings/upgrade.h"

namespace torvale {

std::vector<std::string> NetworkSettings::common_bypass() {
    // Big services in China, where a detour costs the most.
    std::vector<std::string> names = {"*.qq.com", "*.baidu.com", "*.taobao.com",
                                      "*.jd.com", "*.163.com",   "localhost",
                                      "*.local",  "127.*",       "10.*"};
    // 172.16.* to 172.31.*, sixteen patterns, which makes 26 in all.
    for (int i = 16; i < 32; ++i)
        names.push_back(fmt::format("172.{}.*", i));
    names.emplace_back("192.168.*");
    return names;
}

Settings Settings::of_new_user() {
    Settings settings;
    settings.network.bypass_domain.emplace_back("<local>");
    return settings;
}

Settings Settings::read(json::Value stored) {
    // Has to come first: the repair would take an old form, such as a boolean `liquidGlass`, for
    // damage and drop it.
    upgrade_settings(stored);
    repair<AppSettings>("app settings", stored["appSettingProps"]);
    repair<ThemeSettings>("theme settings", stored["themeProps"]);
    if (json::Value& core = stored["patchZemraConfig"]; core.as<json::Value::Object>()) {
        repair<DnsSettings>("dns config", core["dns"]);
        repair<TunSettings>("tun config", core["tun"]);
    }
    repair<Settings>("config", stored);
    Settings settings = json::read<Settings>(json::write(stored)).value_or(Settings());

    for (HotKey& key : settings.hot_keys) {
        // `unique` removes only equal neighbours, so control, alt, control must be sorted first to
        // become alt, control.
        std::ranges::sort(key.modifiers);
        const auto [first, last] = std::ranges::unique(key.modifiers);
        key.modifiers.erase(first, last);
    }
    TunSettings& tun = settings.core.tun;
    // 0 and less give the default, 576 becomes 1280, 100000 becomes 65535.
    tun.mtu = tun.mtu < 1 ? TunSettings().mtu : std::clamp<int64_t>(tun.mtu, 1280, 65535);
    const std::string& controller = tun.congestion_controller;
    if (controller != "reno" && controller != "bbr") tun.congestion_controller = "cubic";
    return settings;
}

}  // namespace torvale
