#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace torvale::anytls {

// What the ends tell about themselves, as lines of "key=value"; the last line with the key counts.
std::optional<std::string_view> find_setting(std::string_view settings, std::string_view key);

// Which version of the protocol the peer speaks; 0 where it doesn't say.
int64_t version_in(std::string_view settings);

}  // namespace torvale::anytls
