#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "async/sync.h"
#include "async/task.h"
#include "base/error.h"
#include "cells/cell.h"
#include "json/value.h"
#include "settings/preferences.h"

namespace torvale {

// Up to three numbers: "1.2" is 1.2.0, and what follows a "+" doesn't count.
using Version = std::array<uint32_t, 3>;
std::optional<Version> parse_version(std::string_view text);

enum class UpdateLevel : uint8_t { None, Available, Required };
constexpr std::array<std::string_view, 3> words(UpdateLevel) {
    return {"none", "available", "required"};
}

// What the service says of its program. Anything may be missing.
struct ClientRelease {
    std::string latest;
    std::string minimum;  // that is still served
    std::string download_url;

    static ClientRelease read(const json::Value& site_config);

    UpdateLevel level_for(std::string_view version) const;
    bool operator==(const ClientRelease&) const = default;
};

// Whether a link leads to the service's own pages, safely; any other isn't opened.
bool is_trusted_download(std::string_view url);

// Knows whether there is a newer version, and when to tell the user.
class UpdateChecker {
  public:
    using Fetch = std::function<Task<Result<json::Value>>()>;  // the service's site configuration

    UpdateChecker(std::string version, PreferencesFile* preferences, Fetch fetch)
        : version_(std::move(version)), preferences_(*preferences), fetch_(std::move(fetch)) {}

    Cell<UpdateLevel> level;
    Cell<ClientRelease> release;

    Task<> check();          // nothing, if the last answer isn't six hours old
    Task<bool> check_now();  // for the user; false: there was no answer

    // What to ask the user now; None: nothing. He is asked once about a version, unless he asked
    // himself or it is required, and again after `forget_silence` if he gave no answer.
    UpdateLevel prompt(bool for_user = false);
    void forget_silence() { asked_.clear(); }
    void later();          // says the user, for good
    void answer_prompt();  // in any other way, for this run

  private:
    const std::string version_;
    PreferencesFile& preferences_;
    const Fetch fetch_;
    Mutex checking_;
    std::optional<Clock::time_point> checked_;
    std::string asked_, answered_;  // the versions
};

}  // namespace torvale
