#pragma once

#include <optional>
#include <string>
#include <variant>

#include "engine/engine.h"
#include "platform/home.h"
#include "profile/profile.h"

namespace torvale {

struct ReadProfile {
    Profile profile;
    std::optional<std::string> text;  // to store in the home directory; absent: it is there already
};

// Reads and converts what a source names. Takes its time: not for the main loop.
Result<ReadProfile> read_profile(const Home& home, const ProfileSource& source);

// Makes it the stored one. Blocks.
Result<> store_profile(const Home& home, std::string_view text);

}  // namespace torvale
