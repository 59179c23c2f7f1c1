#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "options/section_reader.h"
#include "profile/key_table.h"
#include "profile/sections.h"

namespace torvale {
namespace {

std::vector<IpNetwork> read_routes(SectionReader& reader,
                                   std::initializer_list<std::string_view> keys) {
    std::vector<IpNetwork> routes;
    for (std::string_view key : keys) {
        const auto items = reader.texts(key);
        for (size_t i = 0; i < items.size(); ++i) {
            auto network = IpNetwork::parse(trim(items[i]));
            if (!network)
                throw OptionError(fmt::format("{}[{}]: netip.ParsePrefix(\"{}\"): invalid prefix",
                                              reader.path_of(key), i, items[i]));
            routes.push_back(*network);
        }
    }
    return routes;
}

template <class T>
std::vector<T> read_numbers(SectionReader& reader, std::string_view key) {
    std::vector<T> numbers;
    if (!reader.has(key)) return numbers;
    const YamlValue& value = *reader.find(key);
    const YamlSequence single = {value};
    for (const YamlValue& item : value.sequence() ? *value.sequence() : single) {
        auto number = to_integer(item);
        if (!number || *number < 0 || *number > std::numeric_limits<T>::max())
            reader.refuse_type(key, "integer", item);
        numbers.push_back(static_cast<T>(*number));
    }
    return numbers;
}

bool is_text_list(const YamlValue& value) {
    auto* items = value.sequence();
    return items && std::ranges::all_of(*items, [](const YamlValue& item) { return item.text(); });
}

bool is_network_list(const YamlValue& value) {
    return is_text_list(value) && std::ranges::all_of(*value.sequence(), [](const YamlValue& item) {
               return IpNetwork::parse(*item.text()).has_value();
           });
}

// What to say of a setting that is ignored. Only what a user must know is a warning.
struct Verdict {
    std::string message = std::string(kUnsupportedKey);
    ProfileWarning::Level level = ProfileWarning::Level::Info;
};

Verdict judge(std::string_view key, const YamlValue& value, const TunConfig& config,
              const YamlMapping& general, ProfileTarget target) {
    constexpr auto kWarning = ProfileWarning::Level::Warning;
    const Verdict rejected = {"talvok rejects this value and this core ignores it", kWarning};
    auto with_effect = [&](std::string_view effect) -> Verdict {
        if (target == ProfileTarget::Android) return {};
        return {fmt::format("{}, so the TUN {}", kUnsupportedKey, effect), kWarning};
    };
    const Verdict other_traffic = with_effect("captures other traffic than the profile says");

    if (key == "dns-mode" && config.auto_route && value == YamlValue("disabled"))
        return with_effect("takes over the system's DNS all the same");
    if (key == "inet6-address") {
        const YamlValue* ipv6 = general.find("ipv6");
        const bool is_off = ipv6 && *ipv6 == YamlValue(false);
        return is_off && is_network_list(value) ? Verdict() : other_traffic;
    }
    if (key == "loopback-address") return other_traffic;
    if (key == "auto-redirect" && !std::holds_alternative<bool>(value.content())) return rejected;
    if (is_one_of(key, {"include-package", "exclude-package", "include-android-user"}))
        return {
            fmt::format("{}, so the TUN captures other apps than the profile says; an app that "
                        "embeds the core picks the apps itself",
                        kUnsupportedKey)};
    if (is_one_of(key, {"route-address-set", "route-exclude-address-set", "include-uid-range",
                        "exclude-uid-range", "include-mac-address", "exclude-mac-address",
                        "exclude-src-port-range", "exclude-dst-port-range"}) &&
        !is_text_list(value))
        return rejected;
    return {};
}

}  // namespace

TunConfig read_tun_section(const YamlMapping& tun) {
    std::vector<OptionNote> notes;
    SectionReader reader(tun, notes, "tun");
    TunConfig config;
    config.enable = reader.flag("enable");
    config.device = reader.text("device");
    config.auto_route = reader.flag("auto-route");
    config.auto_detect_interface = reader.flag("auto-detect-interface");
    config.dns_hijack = reader.texts("dns-hijack");
    config.route_addresses =
        read_routes(reader, {"route-address", "inet4-route-address", "inet6-route-address"});
    config.route_exclude_addresses = read_routes(
        reader,
        {"route-exclude-address", "inet4-route-exclude-address", "inet6-route-exclude-address"});
    config.strict_route = reader.flag("strict-route");
    config.mtu = reader.number<uint32_t>("mtu");
    config.congestion_controller = reader.text("congestion-controller");
    config.udp_timeout = reader.number<int64_t>("udp-timeout");
    config.disable_icmp_forwarding = reader.flag("disable-icmp-forwarding");
    config.gso = reader.optional_flag("gso");
    config.include_interfaces = reader.texts("include-interface");
    config.exclude_interfaces = reader.texts("exclude-interface");
    config.include_uids = read_numbers<uint32_t>(reader, "include-uid");
    config.exclude_uids = read_numbers<uint32_t>(reader, "exclude-uid");
    config.exclude_source_ports = read_numbers<uint16_t>(reader, "exclude-src-port");
    config.exclude_destination_ports = read_numbers<uint16_t>(reader, "exclude-dst-port");
    return config;
}

void warn_unsupported_tun_keys(std::vector<ProfileWarning>& warnings, const YamlMapping& tun,
                               const TunConfig& config, const YamlMapping& general,
                               ProfileTarget target) {
    for (const auto& [key, value] : tun) {
        if (class_of_key("tun", key) != KeyClass::Unsupported || !is_set(value)) continue;
        Verdict verdict = judge(key, value, config, general, target);
        const std::string path = "tun." + key;
        warnings.push_back({.level = verdict.level,
                            .code = "unsupported_key",
                            .path = path,
                            .message = std::move(verdict.message),
                            .key = path});
    }
}

}  // namespace torvale
