#include "proxy/anytls/settings.h"

#include <algorithm>

#include "base/number.h"
#include "base/text.h"

namespace torvale::anytls {

std::optional<std::string_view> find_setting(std::string_view settings, std::string_view key) {
    std::optional<std::string_view> found;
    for (const std::string_view line : Split(settings, '\n'))
        if (const auto parts = split_once(line, "="); parts && parts->first == key)
            found = parts->second;
    return found;
}

int64_t version_in(std::string_view settings) {
    const auto version = parse_written_number<int64_t>(find_setting(settings, "v").value_or(""));
    return std::max<int64_t>(version.value_or(0), 0);
}

}  // namespace torvale::anytls
