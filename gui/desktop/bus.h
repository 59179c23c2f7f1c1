#pragma once

#include <systemd/sd-bus.h>

#include <memory>
#include <optional>
#include <string>
#include <variant>

#include "async/loop.h"
#include "async/sync.h"
#include "async/task.h"
#include "base/error.h"

namespace torvale {

struct BusDeleter {
    void operator()(sd_bus* bus) const { sd_bus_flush_close_unref(bus); }
    void operator()(sd_bus_slot* slot) const { sd_bus_slot_unref(slot); }
    void operator()(sd_bus_message* message) const { sd_bus_message_unref(message); }
};
using BusSlot = std::unique_ptr<sd_bus_slot, BusDeleter>;
using BusMessage = std::unique_ptr<sd_bus_message, BusDeleter>;

// Where a method or signal is found on the bus.
struct BusMethod {
    const char* service;
    const char* path;
    const char* interface;
    const char* name;
};

// Tells one coroutine that something has changed since it asked last, also what came while it was
// busy with the change before.
class News {
  public:
    void tell() { change_.try_send({}); }
    Task<> next() { (void)co_await change_.receive(); }

  private:
    Channel<std::monostate> change_{1};
};

// The message bus of the user's session, by which programs reach the desktop's services. Whoever
// offers objects of his own does that with sd-bus itself.
class Bus {
  public:
    static Result<std::shared_ptr<Bus>> open();

    sd_bus* get() const { return bus_.get(); }

    // Tells each time that the service with this name comes or goes, while the slot lives.
    BusSlot watch(const char* service, News* news);

    // Tells of each such signal, while the slot lives.
    BusSlot hear(BusMethod signal, News* news);

    // Everything on the bus happens while this runs. It ends with the bus.
    static Task<> run(std::shared_ptr<Bus> self);

    // Types and values as sd_bus_message_append takes them. Fails when the service does, or isn't
    // there.
    template <class... Values>
    Task<Result<BusMessage>> call(BusMethod method, const char* types = "", Values... values) {
        sd_bus_message* message = nullptr;
        if (sd_bus_message_new_method_call(get(), &message, method.service, method.path,
                                           method.interface, method.name) >= 0 &&
            *types)
            sd_bus_message_append(message, types, values...);
        return call(BusMessage(message));
    }
    Task<Result<BusMessage>> call(BusMessage request);

  private:
    explicit Bus(sd_bus* bus) : bus_(bus) {}

    const std::unique_ptr<sd_bus, BusDeleter> bus_;
};

}  // namespace torvale
