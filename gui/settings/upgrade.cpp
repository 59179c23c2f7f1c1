/*
 * Rewrites stored settings from earlier forms into the current one, in place and before they are
 * read as records. `upgrade_settings` first moves values between sections, then hands each section
 * that is an object to its own function. A new name that is already stored wins over the old one.
 * Values of an unexpected type are mostly left alone, so that the repair that follows can name
 * them; the mixed port is reset here, with a warning.
 */
#include "settings/upgrade.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/find_word.h"
#include "base/text.h"
#include "log/log.h"
#include "settings/settings.h"

namespace torvale {
namespace {

using json::Value;
using std::string_view;

bool has(const auto& list, const auto& item) {
    return std::ranges::find(list, item) != list.end();
}

// Absent values and those that aren't texts both give an empty view. The view points into the
// value, so it must not be used after that value is changed or removed.
string_view text(const Value* value) {
    auto* found = value ? value->as<std::string>() : nullptr;
    return found ? *found : string_view();
}

bool is_object(const Value* value) {
    return value && value->as<Value::Object>();
}

// The value has to be an object, as `std::get` throws otherwise. Members that share the name all
// go.
void remove(Value& object, string_view name) {
    std::erase_if(std::get<Value::Object>(object.data),
                  [&](const json::Member& member) { return member.name == name; });
}

// A text that isn't one of the words counts as absent.
template <class Word>
void forget_unknown(Value& object, string_view name) {
    const Value* value = object.find(name);
    // A value that isn't a text stays, so that the repair reports it as damage.
    if (value && value->as<std::string>() && !find_word<Word>(text(value))) remove(object, name);
}

Value names_of(const std::vector<DashboardWidget>& widgets) {
    Value::Array names;
    for (DashboardWidget widget : widgets)
        names.push_back({std::string(word_of(widget))});
    return {std::move(names)};
}

// Translates old names, drops unknown ones and keeps the first of equal widgets. Several old names
// may lead to one widget: "connections" and "requests" together give a single ConnectionStats.
std::vector<DashboardWidget> read_widgets(const Value::Array& names) {
    using enum DashboardWidget;
    static const std::map<string_view, DashboardWidget> kOldNames = {
        {"networkDetection", IntranetIp},       {"outboundModeV2", OutboundMode},
        {"systemProxyButton", NetworkTakeover}, {"tunButton", NetworkTakeover},
        {"connections", ConnectionStats},       {"requests", ConnectionStats},
        {"dnsQueries", ConnectionStats},        {"trafficUsage", NetworkSpeed},
    };
    std::vector<DashboardWidget> widgets;
    for (const Value& name : names) {
        const auto old = kOldNames.find(text(&name));
        const auto widget = old == kOldNames.end() ? find_word<DashboardWidget>(text(&name))
                                                   : std::optional(old->second);
        if (widget && !has(widgets, *widget)) widgets.push_back(*widget);
    }
    return widgets;
}

// Lists without `currentOutbound` are from before there was one.
std::vector<DashboardWidget> upgrade_widgets(const Value::Array& names) {
    static const std::set<string_view> kOldDefault = {
        "networkSpeed",     "systemProxyButton", "tunButton", "outboundMode",
        "networkDetection", "trafficUsage",      "intranetIp"};
    static const std::set<string_view> kRetired = {"runTime", "overrideDnsButton",
                                                   "overrideNtpButton"};
    // As sets, the names compare without regard to order or repetition, and both forms of the
    // outbound mode count as one.
    std::set<string_view> old;
    for (const Value& name : names)
        old.insert(text(&name) == "outboundModeV2" ? "outboundMode" : text(&name));
    std::vector<DashboardWidget> widgets = read_widgets(names);
    if (old.contains("currentOutbound")) return widgets;
    // True for the old default, which the user never changed, and for lists with nothing but
    // retired names. An empty list counts among the latter, since the empty set is part of every
    // set. `includes` needs sorted ranges, which these sets are.
    if (old == kOldDefault || std::ranges::includes(kRetired, old))
        return AppSettings::default_widgets();
    std::erase(widgets, DashboardWidget::CurrentOutbound);
    // Any other list keeps its order behind the new widget: networkSpeed, tunButton becomes
    // currentOutbound, networkSpeed, networkTakeover.
    widgets.insert(widgets.begin(), DashboardWidget::CurrentOutbound);
    return widgets;
}

// Keeps the user's choice in its order and fills up from `kAll`. From usageToday, profiles,
// usageToday come usageToday and profiles, then intranetIp, serviceStatus and memoryInfo, of which
// the last is cut off.
std::vector<DashboardWidget> upgrade_slots(const Value::Array& names) {
    using enum DashboardWidget;
    static const std::vector<DashboardWidget> kAll = {IntranetIp, Profiles, ServiceStatus,
                                                      MemoryInfo, UsageToday};
    std::vector<DashboardWidget> slots;
    auto add = [&](DashboardWidget widget) {
        if (has(kAll, widget) && !has(slots, widget)) slots.push_back(widget);
    };
    for (const Value& name : names)
        if (auto widget = find_word<DashboardWidget>(text(&name))) add(*widget);
    std::ranges::for_each(kAll, add);
    // Only ever shortens: after the line above, all five widgets of `kAll` are in the list.
    slots.resize(4);
    return slots;
}

void upgrade_app(Value& app) {
    if (auto* widgets = app.find("dashboardWidgets"); widgets && widgets->as<Value::Array>())
        app["dashboardWidgets"] = names_of(upgrade_widgets(*widgets->as<Value::Array>()));
    if (auto* slots = app.find("dashboardSlots"); slots && slots->as<Value::Array>())
        app["dashboardSlots"] = names_of(upgrade_slots(*slots->as<Value::Array>()));
    if (auto* label = app.find("showLabel"); label && !app.find("sidebarExpanded"))
        app["sidebarExpanded"] = Value(*label);
    if (auto* animate = app.find("isAnimateToPage"); animate && !app.find("tabAnimation"))
        if (auto* slides = animate->as<bool>())
            app["tabAnimation"].data = std::string(*slides ? "slide" : "fade");

    const string_view agent = trim(text(app.find("customUserAgent")));
    // A stored list is the user's own, even an empty one, and is not added to.
    if (agent.empty() || app.find("userAgents")) return;
    std::vector<std::string> agents = AppSettings::default_user_agents();
    if (has(agents, agent)) return;
    agents.emplace_back(agent);
    app["userAgents"].data = Value::Array(agents.begin(), agents.end());
}

// Variants other than the three named here leave `colorStyle` absent, and so at its default.
// `liquidGlass` kept its name but changed its type, so only a boolean is translated; a text is
// already in the new form.
void upgrade_theme(Value& theme) {
    const string_view variant = text(theme.find("schemeVariant"));
    if (!variant.empty() && !theme.find("colorStyle")) {
        if (variant == "monochrome")
            theme["colorStyle"].data = std::string("monochrome");
        else if (variant == "tonalSpot" || variant == "neutral")
            theme["colorStyle"].data = std::string("soft");
    }
    if (auto* glass = theme.find("liquidGlass"); glass && glass->as<bool>())
        theme["liquidGlass"].data = std::string(*glass->as<bool>() ? "standard" : "none");
}

// A port that can't be used is no damage: the usual one takes its place.
void upgrade_mixed_port(Value& core) {
    const Value* port = core.find("mixed-port");
    if (!port || *port == Value()) return;
    auto* whole = port->as<int64_t>();
    auto* real = port->as<double>();
    // Whatever is no number becomes 0 and fails the check below, so a port stored as the text
    // "7890" is reset too.
    const double number = whole ? double(*whole) : real ? *real : 0;
    // The range is checked before the cast, which would be undefined for a real number too large
    // for the integer. 7890.0 passes, 7890.5 and 70000 don't.
    if (number >= 1 && number <= 65535 && number == int64_t(number)) return;
    // Has to come before the removal, after which `port` points to nothing valid.
    log_warning("mixed-port {} reset to {}", json::write(*port), kMixedPort);
    remove(core, "mixed-port");
}

void upgrade_core(Value& core) {
    upgrade_mixed_port(core);
    forget_unknown<FindProcessMode>(core, "find-process-mode");
    forget_unknown<InterfaceNameMode>(core, "interface-name-mode");

    std::vector<std::string> kept;
    auto keep = [&](string_view key) {
        if (find_word<GeneralOverride>(key) && !has(kept, key)) kept.emplace_back(key);
    };
    // Without a list, three keys are taken as overridden, and the test address only if it differs
    // from the service's own. An address that `upgrade_settings` has just moved here from the app
    // settings counts as well.
    if (const Value* keys = core.find("general-override-keys"); !keys) {
        for (string_view key : {"unified-delay", "tcp-concurrent", "ipv6"})
            keep(key);
        const string_view url = text(core.find("test-url"));
        if (!url.empty() && url != kEndpointsUrl) keep("test-url");
    } else if (auto* list = keys->as<Value::Array>()) {
        for (const Value& key : *list)
            keep(text(&key));
    } else {
        // Neither absent nor a list: left as it is for the repair.
        return;
    }
    // Unknown and repeated keys are gone by now: ipv6, ?, ipv6, test-url becomes ipv6, test-url.
    core["general-override-keys"].data = Value::Array(kept.begin(), kept.end());
}

}  // namespace

void upgrade_settings(Value& settings) {
    const Value* network = settings.find("networkProps");
    if (is_object(network) && network->find("routeMode") && !network->find("bypassPrivateRoute")) {
        // Any other mode, "all" for example, gives false and leaves the route addresses alone.
        const bool bypasses = text(network->find("routeMode")) == "bypassPrivate";
        settings["networkProps"]["bypassPrivateRoute"].data = bypasses;
        const Value* core = settings.find("patchZemraConfig");
        if (bypasses && core && is_object(core->find("tun")))
            settings["patchZemraConfig"]["tun"]["route-address"].data = Value::Array();
    }
    if (const Value* app = settings.find("appSettingProps"); is_object(app)) {
        // A copy, because adding members to `settings` below could move the text that a view would
        // point to.
        const std::string url(text(app->find("testUrl")));
        const Value* core = settings.find("patchZemraConfig");
        // An absent or null core can become an object. Any other value is damage, and writing into
        // it would hide that from the repair.
        const bool has_place = !core || *core == Value() || is_object(core);
        if (!url.empty() && has_place && !(core && core->find("test-url")))
            settings["patchZemraConfig"]["test-url"].data = url;
        upgrade_app(settings["appSettingProps"]);
    }
    if (is_object(settings.find("themeProps"))) upgrade_theme(settings["themeProps"]);
    // Comes last, so that it sees the test address moved above, even where that step has only just
    // created the core section.
    if (is_object(settings.find("patchZemraConfig"))) upgrade_core(settings["patchZemraConfig"]);
}

}  // namespace torvale
