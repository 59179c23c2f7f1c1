#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "async/sync.h"
#include "async/task.h"
#include "base/error.h"
#include "cells/watch.h"
#include "platform/home.h"
#include "settings/sealing_key.h"
#include "settings/settings.h"

namespace torvale {

// What the program remembers from one run to the next.
struct Preferences {
    Settings settings = Settings::of_new_user();
    std::string host_credential;  // "user:password", which the core asks dashboards' hosts for
    std::optional<std::string> last_node;
    std::vector<std::string> dismissed_reminders;  // of the traffic's notices
    std::optional<std::string> dismissed_update;
    std::string last_api;  // the account service's address that answered last

    bool operator==(const Preferences&) const = default;

    void describe(json::Record& record) {
        record.or_default("config", settings);
        record.or_default("host_credential", host_credential);
        record.or_default("last_node", last_node);
        record.or_default("traffic_reminders_dismissed", dismissed_reminders);
        record.or_default("update_dismissed_version", dismissed_update);
        record.or_default("api_base_url", last_api);
    }
};

// The preferences' file is no JSON.
struct DamagedSettings : ErrorCause {
    explicit DamagedSettings(Error e) : error(std::move(e)) {}
    std::string text() const override { return "the saved settings are damaged: " + error.text(); }
    const Error* source() const override { return &error; }

    const Error error;
};

// The preferences while the program runs, and their file, which follows what changes.
class PreferencesFile {
  public:
    // Fails when the file can't be read, or is damaged: whoever starts the program then asks the
    // user before anything is lost. Blocks.
    static Result<std::unique_ptr<PreferencesFile>> open(std::shared_ptr<const Home> home);

    Cell<Preferences> current;

    // Saves whatever changes, once nothing has changed for a moment. Runs for as long as it's let.
    Task<> keep_saved();

    // Saves at once. A failure is logged and leaves the old file.
    Task<bool> save();

  private:
    PreferencesFile(std::shared_ptr<const Home> home, SealingKey key, Preferences preferences);

    const std::shared_ptr<const Home> home_;
    const SealingKey key_;
    std::optional<Preferences> last_save_;
    WaitList changed_;
    Mutex saving_;
    Watch watch_;
};

}  // namespace torvale
