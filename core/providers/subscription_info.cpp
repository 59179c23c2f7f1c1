#include "providers/subscription_info.h"

#include <charconv>
#include <cmath>
#include <optional>
#include <string>

#include "base/text.h"
#include "log/log.h"

namespace torvale {
namespace {

template <class T>
std::optional<T> read(std::string_view text) {
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    T number{};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (text.empty() || error != std::errc() || end != text.data() + text.size()) return {};
    return number;
}

// Toward zero; what is beyond the limits becomes the limit.
int64_t whole(double number) {
    if (std::isnan(number)) return 0;
    if (number >= 0x1p63) return INT64_MAX;
    if (number < -0x1p63) return INT64_MIN;
    return int64_t(number);
}

}  // namespace

SubscriptionInfo parse_subscription_info(std::string_view text) {
    SubscriptionInfo info;
    std::string folded = to_lower(text);
    std::erase(folded, ' ');
    for (const std::string_view piece : Split(folded, ';')) {
        const size_t equals = piece.find('=');
        if (equals == piece.npos) continue;
        const auto key = piece.substr(0, equals), value = piece.substr(equals + 1);
        auto number = read<int64_t>(value);
        if (!number)
            if (const auto real = read<double>(value)) number = whole(*real);
        if (!number) {
            log_warning("[Provider] get subscription-userinfo: failed to parse value '{}'", value);
            continue;
        }
        if (key == "upload") info.upload = *number;
        if (key == "download") info.download = *number;
        if (key == "total") info.total = *number;
        if (key == "expire") info.expire = *number;
    }
    return info;
}

}  // namespace torvale
