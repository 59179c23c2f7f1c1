/*
 * Reads four settings from the desktop's settings portal and passes them on as one appearance, at
 * once and after each signal of a change. Values come back as plain lists of numbers, and a
 * setting that can't be read is an empty list, which matches none of the expected values and so
 * yields the default.
 */
#include "desktop/appearance.h"

#include <cmath>
#include <optional>
#include <vector>

namespace torvale {
namespace {

constexpr const char* kService = "org.freedesktop.portal.Desktop";
constexpr const char* kPath = "/org/freedesktop/portal/desktop";
constexpr const char* kInterface = "org.freedesktop.portal.Settings";

// The numbers of a setting, in however many variants; a yes or no is one, too.
Task<std::vector<double>> read_setting(Bus* bus, const char* group, const char* name) {
    const auto answer =
        co_await bus->call({kService, kPath, kInterface, "Read"}, "ss", group, name);
    std::vector<double> numbers;
    if (!answer) co_return numbers;
    sd_bus_message* message = answer->get();
    char type = 0;
    const char* inner = nullptr;
    // Containers are entered but never left, so the loop ends with the innermost one and ignores
    // what might follow it.
    while (sd_bus_message_peek_type(message, &type, &inner) > 0) {
        double real = 0;
        uint32_t whole = 0;  // a boolean is as wide
        if (type == 'v' || type == 'r') {
            if (sd_bus_message_enter_container(message, type, inner) < 0) break;
        } else if (type == 'd' && sd_bus_message_read_basic(message, type, &real) > 0) {
            numbers.push_back(real);
        } else if ((type == 'u' || type == 'b') &&
                   sd_bus_message_read_basic(message, type, &whole) > 0) {
            numbers.push_back(whole);
        } else {
            break;
        }
    }
    co_return numbers;
}

std::optional<uint32_t> color_of(const std::vector<double>& parts) {
    uint32_t color = 0;
    for (const double part : parts) {
        // Written as a negation so that NaN is turned away too.
        if (!(part >= 0 && part <= 1)) return {};  // so desktops say that there's none
        // The first part ends up in the highest byte: 1, 0.5 and 0 become 255, 128 and 0, or
        // 0xFF8000.
        color = color << 8 | uint32_t(std::lround(255 * part));
    }
    return parts.size() == 3 ? std::optional(color) : std::nullopt;
}

}  // namespace

Task<> follow_appearance(std::shared_ptr<Bus> bus, std::function<void(Appearance)> tell) {
    const std::vector<double> kDark{1}, kNo{0};
    News changed;
    // Subscribed before the first reading, so that a change during it is signalled. The slot is
    // declared after `changed`, which the handler points to, and is therefore destroyed before it.
    const BusSlot signal = bus->hear({kService, kPath, kInterface, "SettingChanged"}, &changed);
    for (;; co_await changed.next()) {
        const auto read = [&](const char* group, const char* name) {
            return read_setting(bus.get(), group, name);
        };
        const auto scheme = co_await read("org.freedesktop.appearance", "color-scheme");
        const auto accent = co_await read("org.freedesktop.appearance", "accent-color");
        const auto moves = co_await read("org.gnome.desktop.interface", "enable-animations");
        const auto text = co_await read("org.gnome.desktop.interface", "text-scaling-factor");
        tell({.dark = scheme == kDark,
              .still = moves == kNo,
              .text_scale = text.size() == 1 ? text[0] : 1,
              .accent = color_of(accent)});
    }
}

}  // namespace torvale
