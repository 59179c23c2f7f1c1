#include "tls/server_name.h"

#include <algorithm>

#include "base/text.h"

namespace torvale {
namespace {

bool is_label(std::string_view label) {
    return !label.empty() && label.size() <= 63 && label.front() != '-' && label.back() != '-' &&
           std::ranges::all_of(label, [](char c) {
               return (to_lower(c) >= 'a' && to_lower(c) <= 'z') || (c >= '0' && c <= '9') ||
                      c == '-' || c == '_';
           });
}

bool is_host_name(std::string_view name) {
    if (name.size() > 253) return false;
    if (name.ends_with('.')) name.remove_suffix(1);
    std::string_view last;
    for (std::string_view label : Split(name, '.')) {
        if (!is_label(label)) return false;
        last = label;
    }
    return !std::ranges::all_of(last, [](char c) { return c >= '0' && c <= '9'; });
}

}  // namespace

std::optional<ServerName> ServerName::parse(std::string_view text) {
    if (is_host_name(text)) return ServerName{std::string(text), {}};
    if (auto ip = IpAddress::parse(text)) return ServerName{std::string(text), ip};
    return {};
}

}  // namespace torvale
