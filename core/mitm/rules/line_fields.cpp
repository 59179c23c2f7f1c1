#include "mitm/rules/line_fields.h"

#include <fmt/format.h>

#include "base/base64.h"
#include "base/text.h"
#include "http_head/headers.h"

namespace torvale::mitm {
namespace {

constexpr std::string_view kBlanks = " \t";

bool is_blank(char c) {
    return c == ' ' || c == '\t';
}

// Where the text at `from` has its next quote that no backslash stands before.
size_t find_quote(std::string_view text, size_t from) {
    for (size_t i = from; i < text.size(); ++i) {
        if (text[i] == '"') return i;
        if (text.substr(i).starts_with("\\\"")) ++i;
    }
    return text.npos;
}

// "ab"cd is a field with quotes in it, not a text in quotes.
bool begins_with_plain_quote(std::string_view line, size_t start) {
    if (line[start] != '"') return false;
    const size_t close = find_quote(line, start + 1);
    return close != line.npos && close + 1 < line.size() && !is_blank(line[close + 1]);
}

// Reads the field that begins at `start`; absent: a quote isn't closed.
std::optional<Field> read_field(std::string_view line, size_t start) {
    const bool has_plain_quotes = begins_with_plain_quote(line, start);
    Field field;
    bool is_inside = false, is_value = false;
    size_t i = start;
    for (; i < line.size(); ++i) {
        const char c = line[i];
        if (!is_inside && is_blank(c)) break;
        if (is_inside && line.substr(i).starts_with("\\\"")) {
            field.text += '"';
            ++i;
        } else if (c != '"' || has_plain_quotes) {
            field.text += c;
        } else if (!is_inside) {
            is_inside = true;
            is_value = field.text.ends_with('=');
        } else if (is_value && i + 1 < line.size() && !is_blank(line[i + 1])) {
            field.text += c;
        } else {
            is_inside = false;
        }
    }
    if (is_inside) return {};
    field.end = i;
    return field;
}

}  // namespace

Parsed<std::vector<Field>> split_fields(std::string_view line) {
    std::vector<Field> fields;
    size_t at = 0;
    while ((at = line.find_first_not_of(kBlanks, at)) != line.npos) {
        std::optional<Field> field = read_field(line, at);
        if (!field) return refuse(IssueKind::Syntax, "unclosed quote");
        at = field->end;
        fields.push_back(std::move(*field));
    }
    return fields;
}

std::optional<std::pair<std::string, std::string_view>> take_token(std::string_view text) {
    text = text.substr(std::min(text.find_first_not_of(" \t\r\n\f\v"), text.size()));
    if (!text.starts_with('"')) {
        const size_t end = std::min(text.find_first_of(kBlanks), text.size());
        return {{std::string(text.substr(0, end)), text.substr(end)}};
    }
    const size_t close = find_quote(text, 1);
    if (close == text.npos) return {};
    return {{*unquote(text.substr(0, close + 1)), text.substr(close + 1)}};
}

std::optional<std::string> unquote(std::string_view text) {
    if (text.size() < 2 || !text.starts_with('"') || !text.ends_with('"')) return {};
    text = text.substr(1, text.size() - 2);
    std::string result;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text.substr(i).starts_with("\\\"")) ++i;
        result += text[i];
    }
    return result;
}

Parsed<RulePattern> check_pattern(std::string_view text, RulePattern::Meant meant) {
    RulePattern pattern(std::string(text), meant);
    if (const auto& compiled = pattern.compiled(); !compiled)
        return refuse(IssueKind::Pattern, compiled.error().text());
    return pattern;
}

Parsed<bool> take_head_pattern(std::string_view keyword, const std::string* value, Phase phase,
                               HeadPatterns& heads) {
    const std::string name = to_lower(keyword);
    const bool is_response = name == "response-head";
    if (!is_response && name != "request-head") return false;
    if (is_response && phase != Phase::Response)
        return refuse(IssueKind::Unsupported, "response-head needs an http-response rule");
    if (!value) return refuse(IssueKind::Missing, name + " needs a pattern");
    std::optional<RulePattern>& pattern = is_response ? heads.response : heads.request;
    if (pattern) return refuse(IssueKind::Syntax, name + " is given twice");
    pattern = TRY(check_pattern(*value, RulePattern::Meant::Head));
    return true;
}

Parsed<HeadPatterns> take_head_patterns(std::span<const Field>& fields, Phase phase) {
    HeadPatterns heads;
    while (!fields.empty()) {
        const std::string* value = fields.size() > 1 ? &fields[1].text : nullptr;
        if (!TRY(take_head_pattern(fields[0].text, value, phase, heads))) break;
        fields = fields.subspan(2);
    }
    return heads;
}

Parsed<std::string> check_header_name(std::string_view name) {
    std::string canonical = http::canonical_name(name);
    if (canonical == "Transfer-Encoding" || canonical == "Content-Length")
        return refuse(IssueKind::Unsupported,
                      canonical + " frames the message and cannot be rewritten");
    if (!http::is_token(canonical))
        return refuse(IssueKind::Invalid, "invalid header name " + quote(canonical));
    return canonical;
}

Parsed<std::string> check_header_value(std::string_view value) {
    if (!http::is_field_value(value))
        return refuse(IssueKind::Invalid, "invalid header value " + quote(value));
    return std::string(value);
}

std::string_view strip_quotes(std::string_view text) {
    for (const char quote : {'"', '\''})
        if (text.size() > 1 && text.front() == quote && text.back() == quote)
            return text.substr(1, text.size() - 2);
    return text;
}

Parsed<std::vector<uint8_t>> decode_base64(std::string_view text) {
    for (const Base64 alphabet : {Base64::Standard, Base64::UrlSafe})
        if (auto bytes = from_base64(text, alphabet, Base64Form::Lenient)) return std::move(*bytes);
    return refuse(IssueKind::Invalid, "invalid base64");
}

}  // namespace torvale::mitm
