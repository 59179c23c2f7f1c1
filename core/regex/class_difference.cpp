#include "regex/class_difference.h"

#include <algorithm>

namespace torvale {
namespace {

constexpr int kDeepest = 20;

struct Class {
    size_t length;  // as written
    std::string expanded;
};

// The class that the text begins with; absent when it has no end.
std::optional<Class> read_class(std::string_view text, int depth) {
    size_t at = text.starts_with("[^") ? 2 : 1;
    const size_t first = at;  // here "]" and "-" stand for themselves
    bool may_differ = depth < kDeepest;
    while (at < text.size()) {
        const std::string_view rest = text.substr(at);
        const size_t posix_end = rest.starts_with("[:") ? rest.find(":]") : rest.npos;
        if (rest[0] == '\\') {
            at += 2;
        } else if (posix_end != rest.npos) {
            at += posix_end + 2;
        } else if (rest[0] == ']' && at > first) {
            return Class{at + 1, std::string(text.substr(0, at + 1))};
        } else if (may_differ && at > first &&
                   (rest.starts_with("-[") || rest.starts_with("--["))) {
            const size_t bracket = at + rest.find('[');
            const auto taken = read_class(text.substr(bracket), depth + 1);
            const size_t end = taken ? bracket + taken->length : text.size();
            if (end < text.size() && text[end] == ']')
                return Class{end + 1, "(?:(?!" + taken->expanded + ")" +
                                          std::string(text.substr(0, at)) + "])"};
            may_differ = false;  // nor is any later one: don't read it all again
            ++at;
        } else {
            ++at;
        }
    }
    return {};
}

}  // namespace

std::optional<size_t> length_of_class(std::string_view pattern) {
    const auto found = read_class(pattern, 0);
    if (!found) return {};
    return found->length;
}

std::string expand_class_differences(std::string_view pattern) {
    if (!pattern.contains("-[")) return std::string(pattern);
    std::string expanded;
    while (!pattern.empty()) {
        size_t length = std::min(pattern.size(), size_t{pattern[0] == '\\' ? 2u : 1u});
        if (pattern[0] == '[') {
            const auto found = read_class(pattern, 0);
            if (!found) break;
            expanded += found->expanded;
            length = found->length;
        } else {
            expanded += pattern.substr(0, length);
        }
        pattern.remove_prefix(length);
    }
    return expanded.append(pattern);
}

}  // namespace torvale
