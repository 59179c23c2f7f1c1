#include "script_worker/jq_numbers.h"

#include <algorithm>
#include <string_view>

#include "base/character.h"

namespace torvale::script_worker {
namespace {

constexpr std::string_view kMark = "\U0010fffe";                // stands for no character at all
constexpr std::string_view kLargestExact = "9007199254740992";  // 2^53

// The digits at the front, behind a sign.
size_t whole_number(std::string_view text) {
    const size_t sign = text.starts_with('-');
    size_t end = sign;
    while (end < text.size() && is_digit(text[end]))
        ++end;
    return end > sign ? end : 0;
}

bool is_large(std::string_view number) {
    if (number.starts_with('-')) number.remove_prefix(1);
    return number.size() != kLargestExact.size() ? number.size() > kLargestExact.size()
                                                 : number > kLargestExact;
}

// Just behind the closing quote of the text that begins here.
size_t end_of_text(std::string_view json, size_t at) {
    for (++at; at < json.size() && json[at] != '"'; ++at)
        if (json[at] == '\\') ++at;
    return std::min(at + 1, json.size());
}

}  // namespace

std::string hold_large_numbers(std::string json) {
    std::string held;  // up to `copied`; nothing is copied where there is nothing to hold
    size_t copied = 0;
    for (size_t at = 0; at < json.size();) {
        const std::string_view rest = std::string_view(json).substr(at);
        if (json[at] == '"') {
            at = end_of_text(json, at);
        } else if (const size_t length = whole_number(rest); length > 0) {
            size_t end = at + length;
            const bool is_whole =
                end == json.size() || !std::string_view(".eE").contains(json[end]);
            if (is_whole && is_large(rest.substr(0, length))) {
                held.append(json, copied, at - copied).append("\"").append(kMark);
                held.append(rest.substr(0, length)).append("\"");
                copied = end;
            }
            while (end < json.size() && std::string_view("0123456789.eE+-").contains(json[end]))
                ++end;
            at = end;
        } else {
            ++at;
        }
    }
    if (copied == 0) return json;
    return held.append(json, copied);
}

std::string release_large_numbers(std::string json) {
    size_t mark = json.find(kMark);
    if (mark == std::string::npos) return json;
    std::string released;
    size_t copied = 0;
    for (; mark != std::string::npos; mark = json.find(kMark, copied)) {
        const size_t begin = mark + kMark.size();
        const size_t end = begin + whole_number(std::string_view(json).substr(begin));
        // Alone in its text it is the number again; a program may have put it into a longer one.
        const bool is_alone = json[mark - 1] == '"' && json[end] == '"';
        released.append(json, copied, mark - copied - is_alone).append(json, begin, end - begin);
        copied = end + is_alone;
    }
    return released.append(json, copied);
}

}  // namespace torvale::script_worker
