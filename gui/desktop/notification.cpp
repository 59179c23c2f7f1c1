/*
 * Keeps one desktop notification in step with what the program last asked for. A request is only
 * stored and wakes the loop in run, which alone makes the calls, one after the other, and
 * remembers the number the desktop gave. The signal handlers compare that number to pick out
 * clicks on this notification.
 */
#include "desktop/notification.h"

#include <string_view>
#include <utility>

#include "desktop/entry.h"
#include "log/log.h"

namespace torvale {
namespace {

constexpr const char* kService = "org.freedesktop.Notifications";
constexpr const char* kPath = "/org/freedesktop/Notifications";
constexpr const char* kOpen = "default";  // what a click on the message itself does

std::string escaped(std::string_view text) {  // some desktops read marks in it
    std::string result;
    // One pass over the original text, so the & of a replacement isn't replaced again.
    for (const char c : text)
        if (c == '&')
            result += "&amp;";
        else if (c == '<')
            result += "&lt;";
        else
            result += c;
    return result;
}

}  // namespace

Notification::Notification(std::shared_ptr<Bus> bus, Action on_activate)
    : bus_(std::move(bus)), on_activate_(std::move(on_activate)) {
    const auto hear = [this](const char* signal, sd_bus_message_handler_t take) {
        sd_bus_slot* slot = nullptr;
        sd_bus_match_signal_async(bus_->get(), &slot, kService, kPath, kService, signal, take,
                                  nullptr, this);
        return BusSlot(slot);
    };
    tokens_ = hear("ActivationToken", take_token);
    activations_ = hear("ActionInvoked", activate);
}

int Notification::take_token(sd_bus_message* signal, void* self, sd_bus_error*) {
    auto& notification = *static_cast<Notification*>(self);
    uint32_t id = 0;
    const char* token = "";
    sd_bus_message_read(signal, "us", &id, &token);
    // Signals about other programs' messages arrive here too; the number tells them apart.
    if (id == notification.id_) notification.token_ = token;
    return 0;
}

int Notification::activate(sd_bus_message* signal, void* self, sd_bus_error*) {
    auto& notification = *static_cast<Notification*>(self);
    uint32_t id = 0;
    const char* action = "";
    sd_bus_message_read(signal, "us", &id, &action);
    // The token is handed out once; a later click without a new one passes an empty string.
    if (id == notification.id_ && std::string_view(action) == kOpen)
        notification.on_activate_(std::exchange(notification.token_, {}));
    return 0;
}

void Notification::show(std::string title, std::string text) {
    wanted_ = {std::move(title), std::move(text)};
    changed_.wake_all();
}

Task<> Notification::run() {
    for (Message shown;;) {
        // If show was called during the call below, this doesn't wait. Of several such changes
        // only the last is sent.
        while (wanted_ == shown)
            co_await changed_.wait();
        shown = wanted_;
        // The number is reset as the call is made, so late signals for the closed message no
        // longer match and the next one starts afresh.
        if (shown.title.empty()) {
            (void)co_await bus_->call({kService, kPath, kService, "CloseNotification"}, "u",
                                      std::exchange(id_, 0));
            continue;
        }
        const std::string text = escaped(shown.text);
        // With 0 as its number the desktop makes a new message, otherwise it replaces that one.
        // The final -1 leaves the time on screen to the desktop.
        const auto answer = co_await bus_->call({kService, kPath, kService, "Notify"},
                                                "susssasa{sv}i", kDesktopName, id_, "network-error",
                                                shown.title.c_str(), text.c_str(), 2, kOpen, "", 1,
                                                "desktop-entry", "s", kDesktopName, -1);
        if (answer)
            sd_bus_message_read(answer->get(), "u", &id_);
        else
            log_info("this desktop shows no notifications: {}", answer.error().text());
    }
}

}  // namespace torvale
