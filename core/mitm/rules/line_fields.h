#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "mitm/rules/records.h"

// What the readers of lines have in common.
namespace torvale::mitm {

struct Field {
    std::string text;  // without its quotes
    size_t end = 0;    // of the field in the line
};

// The fields between blanks. Quotes keep blanks inside, also those of key="a value"; a quote that
// no blank follows is part of such a value.
Parsed<std::vector<Field>> split_fields(std::string_view line);

// The next field, which may stand in quotes, and what follows it. Absent: a quote isn't closed.
std::optional<std::pair<std::string, std::string_view>> take_token(std::string_view text);

Parsed<RulePattern> check_pattern(std::string_view text,
                                  RulePattern::Meant meant = RulePattern::Meant::Text);

// Takes the pair `request-head PATTERN` or `response-head PATTERN`; false: it is something else.
Parsed<bool> take_head_pattern(std::string_view keyword, const std::string* value, Phase phase,
                               HeadPatterns& heads);

// The same for all such pairs at the front of the fields, which it removes there.
Parsed<HeadPatterns> take_head_patterns(std::span<const Field>& fields, Phase phase);

// Without the double or else single quotes around the whole text.
std::string_view strip_quotes(std::string_view text);

// Without the quotes around the whole text, and with \" for quotes inside. Absent: it has none.
std::optional<std::string> unquote(std::string_view text);

// A header's name in its usual letter case, or why rules can't have it.
Parsed<std::string> check_header_name(std::string_view name);
Parsed<std::string> check_header_value(std::string_view value);

// Either alphabet, with padding or without.
Parsed<std::vector<uint8_t>> decode_base64(std::string_view text);

}  // namespace torvale::mitm
