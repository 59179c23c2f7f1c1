#include "regex/pattern.h"

#include <algorithm>
#include <chrono>
#include <vector>

#include "base/byte_budget.h"
#include "base/number.h"
#include "base/text.h"
#include "regex/dialect.h"
#include "regex/engine.h"

namespace torvale {
namespace {

constexpr std::chrono::seconds kLongestReplacing{5};
constexpr size_t kMostKinds = 1000;

// Whether the pattern has \w or another escape that means more in Unicode than in ASCII.
bool asks_for_kinds_of_letters(std::string_view pattern) {
    for (size_t at = pattern.find('\\'); at < pattern.size() - 1; at = pattern.find('\\', at + 2))
        if (std::string_view("wWdDsSbB").contains(pattern[at + 1])) return true;
    return false;
}

size_t count(std::string_view text, std::string_view part) {
    size_t found = 0;
    for (size_t at = text.find(part); at != text.npos; at = text.find(part, at + part.size()))
        ++found;
    return found;
}

size_t next_character(std::string_view text, size_t at) {
    do {
        ++at;
    } while (at < text.size() && (text[at] & 0xc0) == 0x80);
    return at;
}

}  // namespace

Result<Pattern> Pattern::compile(std::string_view pattern, Letters letters) {
    // The libraries look for the end of each [:alpha:] in all of the rest.
    if (count(pattern, "[:") > kMostKinds)
        return fail(ErrorKind::InvalidInput, "regular expression is too large");
    const std::string expanded = translate_pattern(pattern);
    Pattern compiled;
    if (auto linear = compile_linear(expanded, letters)) compiled.engine_ = *linear;
    if (!compiled.engine_)
        compiled.engine_ = TRY(compile_backtracking(expanded, letters));
    else if (asks_for_kinds_of_letters(expanded))
        compiled.beyond_ascii_ = TRY(compile_backtracking(expanded, letters));
    return compiled;
}

const RegexEngine& Pattern::engine_for(std::string_view text) const {
    return beyond_ascii_ && !is_ascii(text) ? *beyond_ascii_ : *engine_;
}

bool Pattern::matches(std::string_view text) const {
    return engine_for(text).search(Subject(text), 0, {}).value_or(false);
}

namespace {

// Writes what a replacement stands for, match by match.
class Replacer {
  public:
    Replacer(const RegexEngine& engine, std::string_view text, std::string_view replacement,
             size_t most, Pattern::Words words)
        : engine_(engine), text_(text), replacement_(replacement), budget_(most), words_(words) {}

    Result<> add(std::string_view part) {
        TRY(budget_.spend(part.size()));
        result_ += part;
        return {};
    }

    Result<> add_replacement(std::span<const std::string_view> groups) {
        std::string_view rest = replacement_;
        while (!rest.empty()) {
            const size_t dollar = std::min(rest.find('$'), rest.size());
            TRY(add(rest.substr(0, dollar)));
            rest.remove_prefix(dollar);
            if (rest.empty()) break;
            const Reference reference = read(rest, groups);
            TRY(add(reference.meaning));
            rest.remove_prefix(reference.length);
        }
        return {};
    }

    std::string take() { return std::move(result_); }

  private:
    struct Reference {
        size_t length;
        std::string_view meaning;
    };

    // `from` begins with a dollar sign.
    Reference read(std::string_view from, std::span<const std::string_view> groups) const {
        const std::string_view match = groups[0];
        const size_t start = match.data() - text_.data();
        switch (from.size() > 1 ? from[1] : '\0') {
            case '$':
                return {2, "$"};
            case '&':
                return {2, match};
            case '`':
                return {2, text_.substr(0, start)};
            case '\'':
                return {2, text_.substr(start + match.size())};
            case '_':
                return {2, text_};
            case '+':
                if (words_ == Pattern::Words::WithLastGroup) return {2, groups.back()};
                return {1, "$"};
            case '{':
                return read_braces(from, groups);
        }
        // As many digits as still name a group: with nine groups, $10 is $1 and a zero.
        Reference found = {1, "$"};
        for (size_t length = 2; length <= from.size(); ++length) {
            const auto number = parse_number<uint32_t>(from.substr(1, length - 1));
            if (!number || *number >= groups.size()) break;
            found = {length, groups[*number]};
        }
        return found;
    }

    Reference read_braces(std::string_view from, std::span<const std::string_view> groups) const {
        const size_t end = from.find('}');
        if (end == from.npos) return {1, "$"};
        const std::string_view name = from.substr(2, end - 2);
        if (int group = engine_.find_group(std::string(name))) return {end + 1, groups[group]};
        const auto number = parse_number<uint32_t>(name);
        if (number && *number < groups.size()) return {end + 1, groups[*number]};
        return {end + 1, from.substr(0, end + 1)};
    }

    const RegexEngine& engine_;
    std::string_view text_;
    std::string_view replacement_;
    ByteBudget budget_;
    const Pattern::Words words_;
    std::string result_;
};

}  // namespace

Result<std::string> Pattern::replace(std::string_view text, std::string_view replacement,
                                     size_t most, Which which, Words words) const {
    const RegexEngine& engine = engine_for(text);
    const Subject subject(text);
    const auto end = std::chrono::steady_clock::now() + kLongestReplacing;
    Replacer replacer(engine, text, replacement, most, words);
    std::vector<std::string_view> groups(1 + engine.group_count());
    size_t copied = 0;  // up to here the result has what it needs of the text
    for (size_t start = 0; start <= text.size();) {
        if (!TRY(engine.search(subject, start, groups))) break;
        if (std::chrono::steady_clock::now() > end) return fail(ErrorKind::TimedOut);
        const size_t from = groups[0].data() - text.data(), to = from + groups[0].size();
        // Right behind a match, an empty one would be its own end once more.
        const bool is_repeated = to == from && from == copied && copied > 0;
        start = to == from ? next_character(text, to) : to;
        if (is_repeated) continue;
        TRY(replacer.add(text.substr(copied, from - copied)));
        TRY(replacer.add_replacement(groups));
        copied = to;
        if (which == Which::First) break;
    }
    TRY(replacer.add(text.substr(copied)));
    return replacer.take();
}

bool matches_any(std::span<const Pattern> patterns, std::string_view text) {
    return std::ranges::any_of(patterns, [&](const Pattern& one) { return one.matches(text); });
}

Result<Pattern> compile_profile_pattern(std::string_view pattern, Letters letters) {
    auto compiled = Pattern::compile(pattern, letters);
    if (!compiled) return fail(compiled.error().while_doing("error parsing regexp"));
    return compiled;
}

}  // namespace torvale
