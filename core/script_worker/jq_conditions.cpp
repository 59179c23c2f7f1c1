#include "script_worker/jq_conditions.h"

#include <algorithm>

#include "base/character.h"

namespace torvale::script_worker {
namespace {

constexpr char kIf = 'i', kIfWithElse = 'e';  // beside quotes and brackets

bool is_of_word(char c) {
    return is_letter_or_digit(c) || c == '_';
}

// What may also be called like a keyword.
bool is_field_or_variable(std::string_view before) {
    return before.ends_with('.') || before.ends_with('$');
}
bool is_key(std::string_view open, std::string_view after) {
    const size_t next = after.find_first_not_of(" \t\r\n");
    return open.ends_with('{') && next != after.npos &&
           std::string_view(":,}").contains(after[next]);
}

}  // namespace

std::string complete_conditions(std::string_view program) {
    std::string complete, open;  // the innermost last
    for (size_t at = 0; at < program.size();) {
        const size_t begin = at;
        const char c = program[at++];
        if (open.ends_with('"')) {
            if (c == '"')
                open.pop_back();
            else if (c == '\\' && at < program.size() && program[at++] == '(')
                open.push_back('(');
        } else if (c == '#') {
            at = std::min(program.find('\n', at), program.size());
        } else if (std::string_view("\"([{").contains(c)) {
            open.push_back(c);
        } else if (std::string_view(")]}").contains(c)) {
            if (!open.empty()) open.pop_back();
        } else if (is_of_word(c)) {
            while (at < program.size() && is_of_word(program[at]))
                ++at;
            const std::string_view word = program.substr(begin, at - begin);
            const bool is_name =
                is_field_or_variable(program.substr(0, begin)) || is_key(open, program.substr(at));
            if (word == "if" && !is_name) {
                open.push_back(kIf);
            } else if (word == "else" && open.ends_with(kIf)) {
                open.back() = kIfWithElse;
            } else if (word == "end" && !is_name && !open.empty()) {
                if (open.back() == kIf) complete += "else . ";
                open.pop_back();
            }
        }
        complete += program.substr(begin, at - begin);
    }
    return complete;
}

}  // namespace torvale::script_worker
