/*
 * Reads the preferences at the start and writes them back as they change. PreferencesFile::open
 * mends, unseals and settles what was stored before it makes the object. From then on a change of
 * current wakes keep_saved, which waits for quiet and calls save. Sealing and unsealing go through
 * one list of strings, so neither can forget one.
 */
#include "settings/preferences.h"

#include <utility>

#include "async/runtime.h"
#include "async/wait_for.h"
#include "base/bytes.h"
#include "base/random.h"
#include "log/log.h"
#include "settings/repair.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr const char* kFile = "shared_preferences.json";
constexpr uint64_t kLongest = 64 << 20;
constexpr auto kQuiet = 600ms;

std::string new_secret(size_t length) {
    return random_text(length, "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789");
}

Preferences read_preferences(json::Value stored) {
    // Taken out first, so that the repair below judges only the other members; Settings::read
    // deals with this part.
    json::Value config = std::exchange(stored["config"], {});
    repair<Preferences>("preferences", stored);
    auto preferences = json::read<Preferences>(json::write(stored)).value_or(Preferences());
    if (config.as<json::Value::Object>()) preferences.settings = Settings::read(std::move(config));
    return preferences;
}

// What holds for every run, whatever was stored.
void settle(Preferences& preferences) {
    // 49 characters: 16, a colon and 32. The alphabet has no colon, so the user's name ends at the
    // first.
    if (preferences.host_credential.empty())
        preferences.host_credential = new_secret(16) + ":" + new_secret(32);
    CoreSettings& core = preferences.settings.core;
    if (core.external_controller == ControllerAccess::Closed) core.secret.clear();
    if (core.external_controller == ControllerAccess::Open && core.secret.empty())
        core.secret = new_secret(32);
    preferences.settings.app.traffic_statistics = false;
    preferences.settings.network.system_proxy = false;
}

// What is stored sealed. The controller's secret isn't: its owner reads it in the file, which
// nobody else can.
void change_sealed(Preferences& preferences, auto&& change) {
    for (std::string* secret :
         {&preferences.host_credential, &preferences.settings.network.authentication.password})
        *secret = change(*secret);
}

}  // namespace

Result<std::unique_ptr<PreferencesFile>> PreferencesFile::open(std::shared_ptr<const Home> home) {
    const SealingKey key = TRY(SealingKey::load(*home));
    auto text = home->read(kFile, kLongest);
    if (!text && text.error().kind != ErrorKind::NotFound)
        return fail(text.error().while_doing("read the saved settings"));
    Preferences preferences;
    if (text && !text->empty()) {
        auto stored = json::read<json::Value>(*text);
        if (!stored)
            return fail({ErrorKind::InvalidData,
                         std::make_shared<DamagedSettings>(std::move(stored).error())});
        preferences = read_preferences(*std::move(stored));
        change_sealed(preferences, [&](const std::string& sealed) { return key.open(sealed); });
        std::string& secret = preferences.settings.core.secret;
        secret = key.open(secret);  // it was sealed once
    }
    settle(preferences);
    return std::unique_ptr<PreferencesFile>(
        new PreferencesFile(std::move(home), key, std::move(preferences)));
}

PreferencesFile::PreferencesFile(std::shared_ptr<const Home> home, SealingKey key,
                                 Preferences preferences)
    : current(std::move(preferences)),
      home_(std::move(home)),
      key_(key),
      watch_([this] { return *current; }, [this](const Preferences&) { changed_.wake_all(); }) {}

Task<> PreferencesFile::keep_saved() {
    for (;;) {
        // Empty until the first save and then equal to nothing, so what settle has just made is
        // stored even if nothing changes.
        while (last_save_ == *current)
            co_await changed_.wait();
        // Index 0 means that a change came before the quiet was over, and the wait begins anew.
        // Changes at 0, 400 and 900 ms are saved at 1500.
        while ((co_await race(wait_for(&changed_), sleep(kQuiet))).index() == 0) {
        }
        (void)co_await save();  // the next change brings the next attempt
    }
}

Task<bool> PreferencesFile::save() {
    const auto turn = co_await saving_.lock();
    // Set before writing, so a change made meanwhile still differs from it and gets a save of its
    // own.
    last_save_ = *current;
    Preferences sealed = *current;
    change_sealed(sealed, [&](const std::string& secret) { return key_.seal(secret); });
    // The job owns its text and a share of home, and needs nothing else of this object while it
    // runs.
    const auto saved = co_await run_blocking(
        [home = home_, text = json::write(sealed)] { return home->save(kFile, as_bytes(text)); });
    if (!saved) log_warning("Save preferences failed: {}", saved.error().text());
    co_return saved.has_value();
}

}  // namespace torvale
