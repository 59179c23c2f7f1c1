/*
 * Stores and fetches named secrets through the Secret Service on the message bus. A read searches
 * by attributes, unlocks the item if need be, opens a session and fetches the bytes; a write
 * unlocks the default collection, opens a session and creates the item. Unlocking and creating may
 * both answer with the path of a prompt, and then the user's answer, which comes as a signal,
 * decides the result.
 */
#include "desktop/keyring.h"

#include <optional>

#include "async/race.h"

namespace torvale {
namespace {

constexpr const char* kService = "org.freedesktop.secrets";
constexpr const char* kServicePath = "/org/freedesktop/secrets";
constexpr const char* kCollection = "/org/freedesktop/secrets/aliases/default";
constexpr const char* kPrompt = "org.freedesktop.Secret.Prompt";

constexpr BusMethod service(const char* name) {
    return {kService, kServicePath, "org.freedesktop.Secret.Service", name};
}

}  // namespace

// With "plain" both sides agree on no encryption, so a secret's parameters stay empty and its
// bytes need no decoding.
Task<Result<std::string>> Keyring::open_session() {
    const BusMessage reply =
        CO_TRY(co_await bus_->call(service("OpenSession"), "sv", "plain", "s", ""));
    const char* session = "";
    sd_bus_message_skip(reply.get(), "v");
    sd_bus_message_read(reply.get(), "o", &session);
    co_return std::string(session);
}

Task<Result<>> Keyring::prompt(std::string path) {
    if (path == "/") co_return Result<>{};
    struct Answer {
        std::optional<bool> dismissed;
        WaitList given;
    } answer;
    // Only the flag is read from the signal. It starts as 1, so a signal that can't be read counts
    // as dismissed.
    const auto take = [](sd_bus_message* message, void* data, sd_bus_error*) {
        auto& answer = *static_cast<Answer*>(data);
        int dismissed = 1;
        sd_bus_message_read(message, "b", &dismissed);
        answer.dismissed = dismissed;
        answer.given.wake_all();
        return 0;
    };
    sd_bus_slot* slot = nullptr;
    // Listens before it asks, or a quick answer could be missed. The slot is declared after
    // `answer`, which the handler writes to, and so is destroyed before it.
    sd_bus_match_signal_async(bus_->get(), &slot, kService, path.c_str(), kPrompt, "Completed",
                              take, nullptr, &answer);
    const BusSlot match(slot);
    News gone;
    const BusSlot watch = bus_->watch(kService, &gone);
    const auto ask = [](Bus* bus, const char* path, Answer* answer) -> Task<Result<>> {
        CO_TRY(co_await bus->call({kService, path, kPrompt, "Prompt"}, "s", ""));
        while (!answer->dismissed)
            co_await answer->given.wait();
        if (*answer->dismissed) co_return fail(ErrorKind::Cancelled, "the keyring stays locked");
        co_return Result<>{};
    };
    // Whichever ends first decides. Without the second, the wait would go on after the service had
    // gone.
    auto end = co_await race(ask(bus_.get(), path.c_str(), &answer), gone.next());
    if (end.index() == 0) co_return std::move(std::get<0>(end));
    co_return fail(ErrorKind::NotConnected, "the keyring has gone while it asked the user");
}

Task<Result<>> Keyring::unlock(std::string object) {
    const BusMessage reply =
        CO_TRY(co_await bus_->call(service("Unlock"), "ao", 1, object.c_str()));
    const char* path = "/";
    // The objects that were unlocked at once come first, then the prompt's path.
    sd_bus_message_skip(reply.get(), "ao");
    sd_bus_message_read(reply.get(), "o", &path);
    co_return co_await prompt(path);
}

Task<Result<std::optional<std::string>>> Keyring::read(std::string name) {
    const BusMessage found = CO_TRY(co_await bus_->call(
        service("SearchItems"), "a{ss}", 2, "application", "quillmont", "name", name.c_str()));
    std::string item;
    // The reply holds two lists: unlocked items, then locked ones. The first path found wins, so
    // the user is asked only if no unlocked item matches. The other paths are still read, as a
    // container can be left only at its end.
    for (const bool is_locked : {false, true}) {
        const char* path = nullptr;
        sd_bus_message_enter_container(found.get(), 'a', "o");
        while (sd_bus_message_read(found.get(), "o", &path) > 0)
            if (item.empty()) {
                item = path;
                if (is_locked) CO_TRY(co_await unlock(item));
            }
        sd_bus_message_exit_container(found.get());
    }
    // No such secret is a normal result, not a failure.
    if (item.empty()) co_return std::nullopt;

    const std::string session = CO_TRY(co_await open_session());
    const BusMessage secret = CO_TRY(
        co_await bus_->call({kService, item.c_str(), "org.freedesktop.Secret.Item", "GetSecret"},
                            "o", session.c_str()));
    const void* text = nullptr;
    size_t size = 0;
    sd_bus_message_enter_container(secret.get(), 'r', "oayays");
    sd_bus_message_skip(secret.get(), "oay");
    if (sd_bus_message_read_array(secret.get(), 'y', &text, &size) < 0)
        co_return fail(ErrorKind::InvalidData, "the keyring gave no secret");
    // Copied by its size, so zero bytes inside it survive, and while `secret` still holds them.
    co_return std::string(static_cast<const char*>(text), size);
}

Task<Result<>> Keyring::write(std::string name, std::string secret) {
    CO_TRY(co_await unlock(kCollection));
    const std::string session = CO_TRY(co_await open_session());
    sd_bus_message* item = nullptr;
    sd_bus_message_new_method_call(bus_->get(), &item, kService, kCollection,
                                   "org.freedesktop.Secret.Collection", "CreateItem");
    // Owns the message from here on; `item` only points to it and is of no use once `call` is
    // moved away.
    BusMessage call(item);
    // These are the two attributes that read searches for, so both places must change together.
    sd_bus_message_append(item, "a{sv}", 2, "org.freedesktop.Secret.Item.Label", "s", "quillmont",
                          "org.freedesktop.Secret.Item.Attributes", "a{ss}", 2, "application",
                          "quillmont", "name", name.c_str());
    sd_bus_message_open_container(item, 'r', "oayays");
    sd_bus_message_append(item, "oay", session.c_str(), 0);
    sd_bus_message_append_array(item, 'y', secret.data(), secret.size());
    sd_bus_message_append(item, "s", "text/plain");
    sd_bus_message_close_container(item);
    sd_bus_message_append(item, "b", 1);
    const BusMessage made = CO_TRY(co_await bus_->call(std::move(call)));
    const char* path = "/";
    sd_bus_message_skip(made.get(), "o");
    sd_bus_message_read(made.get(), "o", &path);
    co_return co_await prompt(path);
}

}  // namespace torvale
