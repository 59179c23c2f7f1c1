#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "async/sync.h"
#include "async/task.h"
#include "desktop/bus.h"

namespace torvale {

// What the program has to say while the user looks elsewhere: one message at a time, which the
// desktop shows in its own way.
class Notification {
  public:
    // `on_activate` is told the desktop's token for raising a window, if it gives one.
    using Action = std::function<void(const std::string& token)>;
    Notification(std::shared_ptr<Bus> bus, Action on_activate);

    // Brings to the desktop what is wanted. Run it as long as the object lives.
    Task<> run();

    // Takes the place of the last one. Without a title there is none.
    void show(std::string title, std::string text);
    void hide() { show("", ""); }

  private:
    struct Message {
        std::string title, text;
        bool operator==(const Message&) const = default;
    };

    static int take_token(sd_bus_message* signal, void* self, sd_bus_error*);
    static int activate(sd_bus_message* signal, void* self, sd_bus_error*);

    const std::shared_ptr<Bus> bus_;
    const Action on_activate_;
    BusSlot tokens_, activations_;
    std::string token_;  // for the click that follows
    Message wanted_;
    WaitList changed_;
    uint32_t id_ = 0;  // of the one that is shown, by the desktop; 0: none
};

}  // namespace torvale
