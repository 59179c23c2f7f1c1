#include "base/domain_text.h"

#include <fmt/format.h>

#include <string>

#include "base/text.h"

namespace torvale {
namespace {

std::string fault_of_label(std::string_view label, size_t number, bool is_last) {
    if (label.contains('+')) {
        if (label.size() > 1)
            return fmt::format("\"+\" wildcard must occupy the entire label {}", number);
        if (number > 1) return "\"+\" wildcard is only allowed in the first label";
        if (is_last) return "\"+\" wildcard must be followed by another label";
    }
    if (label.contains('*') && label.size() > 1)
        return fmt::format("\"*\" wildcard must occupy the entire label {}", number);
    return {};
}

// Empty when nothing is wrong.
std::string fault_of(std::string_view text) {
    if (text.empty()) return "domain is empty";
    if (text.ends_with('.')) return "trailing dot is not allowed";
    std::string_view trimmed = trim(text);
    if (trimmed.data() != text.data()) return "leading whitespace is not allowed";
    if (trimmed.size() != text.size()) return "trailing whitespace is not allowed";

    size_t labels = 0;
    for (std::string_view label : Split(text, '.')) {
        if (++labels > 1 && label.empty()) return fmt::format("label {} is empty", labels);
    }
    size_t number = 0;
    for (std::string_view label : Split(text, '.')) {
        number++;
        std::string fault = fault_of_label(label, number, number == labels);
        if (!fault.empty()) return fault;
    }
    return {};
}

}  // namespace

Result<void> check_domain_pattern(std::string_view text) {
    std::string fault = fault_of(text);
    if (fault.empty()) return {};
    return fail(ErrorKind::InvalidInput, fmt::format("invalid domain {}: {}", text, fault));
}

}  // namespace torvale
