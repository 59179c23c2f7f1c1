/*
 * Holds the choices of how the program looks and behaves, as plain structs with their defaults.
 * Each struct's describe pairs its members with the keys of the stored JSON, and each enum here
 * has a words overload that gives its spellings in the enumerators' order. Equality is defaulted
 * over all members, and the saving of preferences relies on it to notice a change. So a new member
 * needs its line in describe too, else changing it causes a save that doesn't hold it.
 */
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "json/json.h"

// How the program behaves and looks. Some members are only kept for the screens that are to come.
namespace torvale {

enum class StatusCardStyle : uint8_t { Classic, Bloom };
enum class TabAnimation : uint8_t { Slide, Fade };
enum class UpdateChannel : uint8_t { Stable, Pre };
enum class RestoreStrategy : uint8_t { Compatible, Override };
enum class EditorFontSize : uint8_t { Standard, Large, ExtraLarge };
enum class UsagePeriod : uint8_t { Day, Week, Month };
// A new widget needs its word at the same position in words below, and a greater length of the
// array there. Too small a length doesn't compile, but a length raised without a word leaves an
// empty one at the end.
enum class DashboardWidget : uint8_t {
    CurrentOutbound,
    NetworkSpeed,
    OutboundMode,
    VpnButton,
    NetworkTakeover,
    ServiceStatus,
    Profiles,
    ProxyGroups,
    ConnectionStats,
    IntranetIp,
    MemoryInfo,
    UsageToday,
};

// The argument picks the overload by its type, and its value is not looked at. Position ties a
// word to its enumerator: Classic is 0 and gets the first word, Bloom is 1 and gets the second.
// Reordering one side alone would change what stored words mean.
constexpr std::array<std::string_view, 2> words(StatusCardStyle) {
    return {"classic", "bloom"};
}
constexpr std::array<std::string_view, 2> words(TabAnimation) {
    return {"slide", "fade"};
}
constexpr std::array<std::string_view, 2> words(UpdateChannel) {
    return {"stable", "pre"};
}
constexpr std::array<std::string_view, 2> words(RestoreStrategy) {
    return {"compatible", "override"};
}
constexpr std::array<std::string_view, 3> words(EditorFontSize) {
    return {"standard", "large", "extraLarge"};
}
constexpr std::array<std::string_view, 3> words(UsagePeriod) {
    return {"day", "week", "month"};
}
constexpr std::array<std::string_view, 12> words(DashboardWidget) {
    return {"currentOutbound", "networkSpeed",  "outboundMode", "vpnButton",
            "networkTakeover", "serviceStatus", "profiles",     "proxyGroups",
            "connectionStats", "intranetIp",    "memoryInfo",   "usageToday"};
}

struct AppSettings {
    using Widgets = std::vector<DashboardWidget>;

    std::optional<std::string> locale;  // "en", "zh_Hans_CN"; none: the system's
    Widgets dashboard_widgets = default_widgets();
    // A list independent of the one above: MemoryInfo is in it, though default_widgets leaves it
    // out.
    Widgets dashboard_slots = {DashboardWidget::IntranetIp, DashboardWidget::Profiles,
                               DashboardWidget::ServiceStatus, DashboardWidget::MemoryInfo};
    StatusCardStyle status_card_style = StatusCardStyle::Bloom;
    bool status_card_exit_address = true;
    bool memory_trend = false;
    bool only_statistics_proxy = false;  // the traffic shown is only what goes through a node
    // PreferencesFile::open turns this off after reading, so a stored true doesn't outlast the
    // next start.
    bool traffic_statistics = true;
    bool show_notification_stop_action = true;
    bool auto_launch = false;    // with the user's session
    bool silent_launch = false;  // into the tray
    bool auto_run = false;       // connects at once
    bool open_logs = false;
    bool close_connections = true;
    // Signed and 64 bits wide, so the type by itself keeps out neither 0 nor a negative number.
    int64_t delay_test_timeout = 8000;  // milliseconds
    TabAnimation tab_animation = TabAnimation::Fade;
    bool floating_navigation_bar = true;
    bool auto_check_update = true;
    UpdateChannel update_channel = UpdateChannel::Stable;
    bool sidebar_expanded = true;
    int64_t accepted_disclaimer_version = 0;
    bool minimize_on_exit = true;  // closing the window leaves the program in the tray
    bool hidden = false;
    bool developer_mode = false;
    RestoreStrategy restore_strategy = RestoreStrategy::Compatible;
    bool show_tray_title = true;
    bool monochrome_tray_icon = true;
    bool check_certificate = true;
    std::vector<std::string> user_agents = default_user_agents();
    bool hide_ip = false;
    bool editor_line_wrap = false;
    EditorFontSize editor_font_size = EditorFontSize::Standard;
    std::vector<std::string> service_order;
    std::vector<std::string> disabled_services;
    // Numbers under two levels of keys. Maps sort their keys, so the same widths compare equal in
    // whatever order they were set.
    std::map<std::string, std::map<std::string, double>> table_column_widths;
    UsagePeriod usage_period = UsagePeriod::Day;

    // The order is the list's own, not the enum's: IntranetIp stands before ServiceStatus.
    // MemoryInfo and UsageToday are left out, which makes ten of the twelve.
    static Widgets default_widgets() {
        using enum DashboardWidget;
        return {CurrentOutbound, NetworkSpeed,  OutboundMode, VpnButton,   NetworkTakeover,
                IntranetIp,      ServiceStatus, Profiles,     ProxyGroups, ConnectionStats};
    }
    static std::vector<std::string> default_user_agents() { return {"zemra", "talvok"}; }

    // Lists compare item by item and in order, so moving a widget or a service counts as a change
    // just as removing one does.
    bool operator==(const AppSettings&) const = default;

    // The keys are what files already written hold. A member can be renamed freely, but under a
    // renamed key the value stored before is no longer found.
    void describe(json::Record& record) {
        record.or_default("locale", locale);
        record.or_default("dashboardWidgets", dashboard_widgets);
        record.or_default("dashboardSlots", dashboard_slots);
        record.or_default("statusCardStyle", status_card_style);
        record.or_default("statusCardExitAddress", status_card_exit_address);
        record.or_default("memoryTrend", memory_trend);
        record.or_default("onlyStatisticsProxy", only_statistics_proxy);
        record.or_default("trafficStatistics", traffic_statistics);
        record.or_default("showNotificationStopAction", show_notification_stop_action);
        record.or_default("autoLaunch", auto_launch);
        record.or_default("silentLaunch", silent_launch);
        record.or_default("autoRun", auto_run);
        record.or_default("openLogs", open_logs);
        record.or_default("closeConnections", close_connections);
        record.or_default("delayTestTimeout", delay_test_timeout);
        record.or_default("tabAnimation", tab_animation);
        record.or_default("floatingNavigationBar", floating_navigation_bar);
        record.or_default("autoCheckUpdate", auto_check_update);
        record.or_default("updateChannel", update_channel);
        record.or_default("sidebarExpanded", sidebar_expanded);
        record.or_default("acceptedDisclaimerVersion", accepted_disclaimer_version);
        record.or_default("minimizeOnExit", minimize_on_exit);
        record.or_default("hidden", hidden);
        record.or_default("developerMode", developer_mode);
        record.or_default("restoreStrategy", restore_strategy);
        record.or_default("showTrayTitle", show_tray_title);
        record.or_default("monochromeTrayIcon", monochrome_tray_icon);
        record.or_default("checkCertificate", check_certificate);
        record.or_default("userAgents", user_agents);
        record.or_default("hideIp", hide_ip);
        record.or_default("editorLineWrap", editor_line_wrap);
        record.or_default("editorFontSize", editor_font_size);
        record.or_default("serviceOrder", service_order);
        record.or_default("disabledServices", disabled_services);
        record.or_default("tableColumnWidths", table_column_widths);
        record.or_default("usagePeriod", usage_period);
    }
};

enum class ThemeMode : uint8_t { System, Light, Dark };
enum class ColorStyle : uint8_t { Vivid, Tinted, Soft, Monochrome };
enum class GlassMode : uint8_t { None, Standard, Ultra };

constexpr std::array<std::string_view, 3> words(ThemeMode) {
    return {"system", "light", "dark"};
}
constexpr std::array<std::string_view, 4> words(ColorStyle) {
    return {"vivid", "tinted", "soft", "monochrome"};
}
constexpr std::array<std::string_view, 3> words(GlassMode) {
    return {"none", "standard", "ultra"};
}

// Opaque, as alpha is 0xFF; then red 0xCE (206), green 0x20 (32) and blue 0x26 (38).
inline constexpr uint32_t kBrandRed = 0xFFCE2026;  // as all colours here: alpha, red, green, blue

// The switch and the number are stored apart, so switching off doesn't by itself lose the scale
// that was chosen.
struct TextScale {
    bool enable = false;  // else the system's
    double scale = 1;

    bool operator==(const TextScale&) const = default;

    void describe(json::Record& record) {
        record.or_default("enable", enable);
        record.or_default("scale", scale);
    }
};

struct ThemeSettings {
    // Optional because every 32-bit number is a colour, even 0, which is black with no opacity. No
    // number is free to mean none.
    std::optional<uint32_t> primary_color;  // seeds all others; none: the system's accent
    // The brand's red comes first, and all nine are opaque.
    std::vector<uint32_t> primary_colors = {kBrandRed,  0xFF007AFF, 0xFFCB30E0,
                                            0xFFFF2D55, 0xFFFF383C, 0xFFFF8D28,
                                            0xFFFFCC00, 0xFF34C759, 0xFF8E8E93};
    ThemeMode mode = ThemeMode::System;
    ColorStyle color_style = ColorStyle::Vivid;
    bool pure_black = false;
    bool sidebar_blur = false;
    bool filled_prefix_icons = false;
    GlassMode glass = GlassMode::None;
    TextScale text_scale;
    std::optional<std::string> font_family;

    bool operator==(const ThemeSettings&) const = default;

    // Some keys differ from their members: mode is stored as themeMode, glass as liquidGlass and
    // font_family as systemFontFamily. Look for the key, not the member, in a stored file.
    void describe(json::Record& record) {
        record.or_default("primaryColor", primary_color);
        record.or_default("primaryColors", primary_colors);
        record.or_default("themeMode", mode);
        record.or_default("colorStyle", color_style);
        record.or_default("pureBlack", pure_black);
        record.or_default("sidebarBlur", sidebar_blur);
        record.or_default("filledPrefixIcons", filled_prefix_icons);
        record.or_default("liquidGlass", glass);
        // A struct with a describe of its own, so its two keys lie in an object under this one.
        record.or_default("textScale", text_scale);
        record.or_default("systemFontFamily", font_family);
    }
};

// Where the window was when it last had a size of its own.
struct WindowPlace {
    double width = 0;  // 0: it was never seen
    double height = 0;
    // Optional, unlike the width, since 0 is a proper edge of the screen, and a window on a
    // monitor to the left or above can have a negative place.
    std::optional<double> top;
    std::optional<double> left;
    std::optional<double> scale;  // of the screen

    bool operator==(const WindowPlace&) const = default;

    void describe(json::Record& record) {
        record.or_default("width", width);
        record.or_default("height", height);
        record.or_default("top", top);
        record.or_default("left", left);
        record.or_default("scale", scale);
    }
};

enum class HotAction : uint8_t {
    Start,
    View,
    Mode,
    Proxy,
    Tun,
    RuleMode,
    GlobalMode,
    DirectMode,
    DelayTest,
    UpdateProfiles,
    CopyEnv,
    Exit,
};
enum class KeyModifier : uint8_t { Alt, CapsLock, Control, Fn, Meta, Shift };

// Again matched by position: RuleMode is 5, and the word at index 5 is its own. The line break in
// the list has no meaning.
constexpr std::array<std::string_view, 12> words(HotAction) {
    return {"start",      "view",       "mode",      "proxy",          "tun",     "ruleMode",
            "globalMode", "directMode", "delayTest", "updateProfiles", "copyEnv", "exit"};
}
constexpr std::array<std::string_view, 6> words(KeyModifier) {
    return {"alt", "capsLock", "control", "fn", "meta", "shift"};
}

struct HotKey {
    HotAction action = HotAction::Start;
    // The page is in the upper 16 bits and the id in the lower: 0x70004 >> 16 is 7, the page of
    // keyboards, and 0x70004 & 0xFFFF is 4. None means that no key is set.
    std::optional<uint32_t> key;  // HID usage page and id: 0x70004 is A
    // Compared in order, so Control with Shift and Shift with Control are unequal lists, though
    // they name the same keys.
    std::vector<KeyModifier> modifiers;

    bool operator==(const HotKey&) const = default;

    void describe(json::Record& record) {
        // The one member here that doesn't go through or_default. Falling back to Start would tie
        // the keys to an action that the entry never named.
        record("action", action);
        record.or_default("key", key);
        record.or_default("modifiers", modifiers);
    }
};

}  // namespace torvale
