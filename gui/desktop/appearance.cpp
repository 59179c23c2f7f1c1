#include "desktop/appearance.h"

#include <optional>

#include "async/sync.h"

namespace torvale {
namespace {

constexpr const char* kService = "org.freedesktop.portal.Desktop";
constexpr const char* kPath = "/org/freedesktop/portal/desktop";
constexpr const char* kInterface = "org.freedesktop.portal.Settings";

// A number or a yes or no, in however many variants.
Task<std::optional<uint32_t>> read_setting(Bus* bus, const char* group, const char* name) {
    const auto answer =
        co_await bus->call({kService, kPath, kInterface, "Read"}, "ss", group, name);
    if (!answer) co_return std::nullopt;
    sd_bus_message* message = answer->get();
    char type = 0;
    const char* inner = nullptr;
    while (sd_bus_message_peek_type(message, &type, &inner) > 0 && type == 'v')
        if (sd_bus_message_enter_container(message, 'v', inner) < 0) co_return std::nullopt;
    uint32_t value = 0;  // a boolean is as wide
    if ((type != 'u' && type != 'b') || sd_bus_message_read_basic(message, type, &value) < 0)
        co_return std::nullopt;
    co_return value;
}

int wake(sd_bus_message*, void* changed, sd_bus_error*) {
    static_cast<WaitList*>(changed)->wake_all();
    return 0;
}

}  // namespace

Task<> follow_appearance(std::shared_ptr<Bus> bus, std::function<void(Appearance)> tell) {
    constexpr uint32_t kDark = 1;
    WaitList changed;
    sd_bus_slot* slot = nullptr;
    sd_bus_match_signal_async(bus->get(), &slot, kService, kPath, kInterface, "SettingChanged",
                              wake, nullptr, &changed);
    const BusSlot owned(slot);
    for (;; co_await changed.wait()) {
        const auto scheme =
            co_await read_setting(bus.get(), "org.freedesktop.appearance", "color-scheme");
        const auto moves =
            co_await read_setting(bus.get(), "org.gnome.desktop.interface", "enable-animations");
        tell({.dark = scheme == kDark, .still = moves == 0u});
    }
}

}  // namespace torvale
