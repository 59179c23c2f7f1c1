#include "script_worker/jq_problems.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>
#include <string_view>

#include "base/text.h"

namespace torvale::script_worker {
namespace {

constexpr size_t kShown = 24;  // characters of the program behind an error

std::string joined(const std::vector<std::string>& texts, std::string_view separator) {
    std::string all;
    for (const std::string& text : texts)
        all.append(all.empty() ? "" : separator).append(text);
    return all;
}

std::string place(std::string_view rest) {
    if (rest.empty()) return " at the end";
    size_t end = 0;
    for (size_t count = 0; end < rest.size(); ++end)
        if ((uint8_t(rest[end]) & 0xc0) != 0x80 && count++ == kShown) break;
    return " near " + quote(rest.substr(0, end));
}

std::string_view closing_of(char opening) {
    switch (opening) {
        case '(':
            return "closing parenthesis";
        case '[':
            return "closing bracket";
        case '{':
            return "closing brace";
        default:
            return "closing quote";
    }
}

char opening_of(char closing) {
    return closing == ')' ? '(' : closing == ']' ? '[' : '{';
}

// jq only says that it came upon something unexpected, which may be far behind the open bracket.
std::vector<std::string> find_open_brackets(std::string_view program) {
    std::vector<std::string> problems;
    std::string open;  // brackets and quotes, the innermost last
    for (size_t at = 0; at < program.size(); ++at) {
        const char c = program[at];
        if (open.ends_with('"')) {
            if (c == '"')
                open.pop_back();
            else if (c == '\\' && program.substr(++at).starts_with('('))
                open.push_back('(');
        } else if (c == '#') {
            at = std::min(program.find('\n', at), program.size());
        } else if (c == '"' || c == '(' || c == '[' || c == '{') {
            open.push_back(c);
        } else if (c == ')' || c == ']' || c == '}') {
            if (!open.ends_with(opening_of(c)))
                problems.push_back(fmt::format("expected {}{}",
                                               open.empty() ? "token" : closing_of(open.back()),
                                               place(program.substr(at))));
            if (!open.empty()) open.pop_back();
        }
    }
    for (; !open.empty(); open.pop_back())
        problems.push_back(fmt::format("expected {}{}", closing_of(open.back()), place("")));
    return problems;
}

// "foo/1", or "variable $x".
std::optional<std::string> undefined_item(std::string_view problem) {
    const auto parts = split_once(problem, " is not defined");
    if (!parts) return {};
    constexpr std::string_view kLabel = "$*label-";
    if (parts->first.starts_with(kLabel))
        return fmt::format("label ${}", parts->first.substr(kLabel.size()));
    return fmt::format("{}{}", parts->first.starts_with('$') ? "variable " : "", parts->first);
}

}  // namespace

std::string explain_jq(const std::string& program, const std::vector<std::string>& problems) {
    std::vector<std::string> undefined, others;
    for (std::string_view problem : problems) {
        constexpr std::string_view kLead = "jq: error: ";
        if (!problem.starts_with(kLead)) continue;  // how many there are
        problem.remove_prefix(kLead.size());
        if (auto item = undefined_item(problem)) {
            undefined.push_back(std::move(*item));
            continue;
        }
        for (const std::string_view end : {"\n", " at <top-level>", " (Unix shell quoting"})
            problem = problem.substr(0, problem.find(end));
        others.emplace_back(problem);
    }
    if (auto brackets = find_open_brackets(program); !others.empty() && !brackets.empty())
        others = std::move(brackets);
    if (!undefined.empty()) others.push_back("undefined " + joined(undefined, ", "));
    return joined(others, "; ");
}

}  // namespace torvale::script_worker
