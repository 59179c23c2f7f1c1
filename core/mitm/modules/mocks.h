#pragma once

#include <optional>
#include <string_view>

#include "mitm/rules/records.h"

namespace torvale::mitm {

// The type of content that modules call "json", "png" and so on; empty: they don't know it.
std::string_view media_type_called(std::string_view name);

// Of a mock that says so.
std::optional<uint16_t> parse_mock_status(std::string_view text);

}  // namespace torvale::mitm
