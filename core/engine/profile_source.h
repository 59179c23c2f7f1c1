#pragma once

#include <optional>
#include <string>
#include <variant>

#include "engine/engine.h"
#include "platform/home.h"
#include "profile/profile.h"

namespace torvale {

// Where the home directory keeps the profile that runs. It holds passwords, like all that `Home`
// saves it is for its owner's eyes only.
inline constexpr const char* kStoredProfile = "config.yaml";

struct ReadProfile {
    Profile profile;
    std::optional<std::string> text;  // to store in the home directory; absent: it is there already
};

// Reads and converts what a source names. Takes its time: not for the main loop.
Result<ReadProfile> read_profile(const Home& home, const ProfileSource& source);

}  // namespace torvale
