/*
 * Wraps an sd-bus connection for coroutines. One task runs the bus and dispatches its messages;
 * replies and signals reach their waiters through the callbacks that this sets off, so calls get
 * no answer unless run() is active.
 */
#include "desktop/bus.h"

#include <fmt/format.h>
#include <unistd.h>

#include <chrono>

#include "async/fd.h"
#include "async/race.h"

namespace torvale {
namespace {

// Some services ask the user first.
constexpr auto kLimit = std::chrono::minutes(2);

Task<> changed(Fd* fd) {
    const auto readable = [](Fd* fd) -> Task<> { co_await fd->readable(); };
    const auto writable = [](Fd* fd) -> Task<> { co_await fd->writable(); };
    (void)co_await race(readable(fd), writable(fd));
}

int tell(sd_bus_message*, void* news, sd_bus_error*) {
    static_cast<News*>(news)->tell();
    return 0;
}

struct Reply {
    BusMessage message;
    WaitList arrived;

    static int take(sd_bus_message* message, void* self, sd_bus_error*) {
        auto& reply = *static_cast<Reply*>(self);
        // sd-bus only lends the message for the duration of the callback, so a reference is taken
        // to keep it.
        reply.message.reset(sd_bus_message_ref(message));
        reply.arrived.wake_all();
        return 1;
    }

    Task<> wait() {
        // The message is checked first, since it may have arrived before anyone waits.
        while (!message)
            co_await arrived.wait();
    }
};

}  // namespace

Result<std::shared_ptr<Bus>> Bus::open() {
    sd_bus* bus = nullptr;
    if (const int code = sd_bus_open_user(&bus); code < 0)
        return fail(Error::from_errno(-code).while_doing("connect to the session's message bus"));
    sd_bus_set_method_call_timeout(bus, UINT64_MAX);  // `call` has its own
    return std::shared_ptr<Bus>(new Bus(bus));
}

BusSlot Bus::watch(const char* service, News* news) {
    const std::string match = fmt::format(
        "type='signal',sender='org.freedesktop.DBus',member='NameOwnerChanged',arg0='{}'", service);
    sd_bus_slot* slot = nullptr;
    sd_bus_add_match_async(get(), &slot, match.c_str(), tell, nullptr, news);
    return BusSlot(slot);
}

BusSlot Bus::hear(BusMethod signal, News* news) {
    sd_bus_slot* slot = nullptr;
    sd_bus_match_signal_async(get(), &slot, signal.service, signal.path, signal.interface,
                              signal.name, tell, nullptr, news);
    return BusSlot(slot);
}

Task<> Bus::run(std::shared_ptr<Bus> self) {
    // The descriptor remains the property of the bus, so a duplicate is handed to Fd.
    Fd fd(dup(sd_bus_get_fd(self->get())));
    for (;;) {
        const int done = sd_bus_process(self->get(), nullptr);
        if (done < 0) co_return;
        // Something was processed, and more may already lie in the bus's own buffer, which the
        // descriptor wouldn't show. Hence it is asked again before waiting, after other tasks have
        // had a turn.
        if (done > 0)
            co_await Yield{};
        else
            co_await changed(&fd);
    }
}

Task<Result<BusMessage>> Bus::call(BusMessage request) {
    Reply reply;
    sd_bus_slot* slot = nullptr;
    const int code =
        sd_bus_call_async(get(), &slot, request.get(), Reply::take, &reply, UINT64_MAX);
    // Declared after `reply`, so it is released first. If the call times out or is dropped, the
    // callback is thereby cancelled before the memory that it writes to is gone.
    const BusSlot pending(slot);
    if (code < 0) co_return fail_errno(-code);
    CO_TRY(co_await timeout(kLimit, reply.wait()));
    // A service's refusal arrives as a message as well. Its text may be missing, and then the
    // error's name stands in.
    if (const sd_bus_error* error = sd_bus_message_get_error(reply.message.get()))
        co_return fail(ErrorKind::Other, error->message ? error->message : error->name);
    co_return std::move(reply.message);
}

}  // namespace torvale
