#include "base/domain_name.h"

#include "base/text.h"

namespace torvale {
namespace {

std::string_view without_dots(std::string_view name) {
    return name.substr(0, name.find_last_not_of('.') + 1);
}

}  // namespace

std::string normalize_domain_name(std::string_view name) {
    return to_lower(without_dots(name));
}

bool is_same_domain_name(std::string_view a, std::string_view b) {
    return equal_ignoring_case(without_dots(a), without_dots(b));
}

}  // namespace torvale
