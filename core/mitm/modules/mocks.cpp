#include "mitm/modules/mocks.h"

#include <algorithm>

#include "base/number.h"
#include "base/text.h"

namespace torvale::mitm {

std::string_view media_type_called(std::string_view name) {
    constexpr std::pair<std::string_view, std::string_view> kTypes[] = {
        {"json", "application/json"},
        {"text", "text/plain; charset=utf-8"},
        {"text/event-stream", "text/event-stream"},
        {"css", "text/css; charset=utf-8"},
        {"html", "text/html; charset=utf-8"},
        {"javascript", "text/javascript; charset=utf-8"},
        {"plain", "text/plain; charset=utf-8"},
        {"png", "image/png"},
        {"gif", "image/gif"},
        {"jpeg", "image/jpeg"},
        {"tiff", "image/tiff"},
        {"svg", "image/svg+xml"},
        {"mp4", "video/mp4"},
        {"form-data", "multipart/form-data"}};
    const std::string known = to_lower(name);
    for (const auto& [word, type] : kTypes)
        if (word == known) return type;
    return {};
}

std::optional<uint16_t> parse_mock_status(std::string_view text) {
    const auto status = parse_written_number<uint16_t>(text);
    return status && *status >= 200 && *status < 600 ? status : std::nullopt;
}

}  // namespace torvale::mitm
