#include "regex/dialect.h"

#include <algorithm>

#include "base/character.h"

namespace torvale {
namespace {

constexpr int kDeepest = 20;

// Of the [:alpha:] that the text begins with, inside a class; 0: it is none.
size_t length_of_kind(std::string_view text) {
    if (!text.starts_with("[:")) return 0;
    size_t end = 2;
    while (end < text.size() && (is_letter(text[end]) || text[end] == '^'))
        ++end;
    return text.substr(end).starts_with(":]") ? end + 2 : 0;
}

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
        if (rest[0] == '\\') {
            at += 2;
        } else if (const size_t kind = length_of_kind(rest)) {
            at += kind;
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

// Of the escape that the text begins with.
size_t length_of_escape(std::string_view text) {
    const char letter = text.size() > 1 ? text[1] : '\0';
    size_t length = 2;
    if (letter == 'Q') length = std::min(text.find("\\E"), text.size());
    if (letter == 'p' || letter == 'P')
        length = text.substr(2).starts_with('{') ? text.find('}') + 1 : 3;
    return length ? std::min(length, text.size()) : text.size();
}

// The digits of \u9999 or \U00009999; empty for another escape.
std::string_view number_in(std::string_view escape) {
    const size_t size = escape.starts_with("\\u") ? 4 : escape.starts_with("\\U") ? 8 : 0;
    const std::string_view digits =
        escape.substr(std::min<size_t>(2, escape.size())).substr(0, size);
    const bool is_number = digits.find_first_not_of("0123456789abcdefABCDEF") == digits.npos;
    return digits.size() == size && is_number ? digits : "";
}

std::string translate_escapes(std::string_view pattern) {
    std::string translated;
    bool in_class = false;
    while (!pattern.empty()) {
        size_t length = 1;
        bool is_kind = false;  // of letters
        if (const std::string_view number = number_in(pattern); !number.empty()) {
            translated.append("\\x{").append(number).append("}");
            pattern.remove_prefix(2 + number.size());
            continue;
        }
        if (pattern[0] == '\\') {
            length = length_of_escape(pattern);
            is_kind = length > 1 && std::string_view("wWdDsSpP").contains(pattern[1]);
        } else if (const size_t kind = in_class ? length_of_kind(pattern) : 0) {
            length = kind;
            is_kind = true;
        } else if (pattern[0] == '[' && !in_class) {
            in_class = true;
            length = pattern.starts_with("[^") ? 2 : 1;
            length += pattern.substr(length).starts_with(']');  // that stands for itself
        } else if (pattern[0] == ']') {
            in_class = false;
        }
        translated += pattern.substr(0, length);
        pattern.remove_prefix(length);
        const bool is_literal = pattern.starts_with('-') && !pattern.starts_with("-]");
        if (in_class && is_kind && is_literal) translated += '\\';
    }
    return translated;
}

}  // namespace

std::string translate_pattern(std::string_view pattern) {
    return translate_escapes(expand_class_differences(pattern));
}

std::optional<size_t> length_of_class(std::string_view pattern) {
    const auto found = read_class(pattern, 0);
    if (!found) return {};
    return found->length;
}

}  // namespace torvale
