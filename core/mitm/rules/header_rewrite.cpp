#include "base/text.h"
#include "mitm/rules/line_fields.h"
#include "mitm/rules/lines.h"

namespace torvale::mitm {
namespace {

using Fields = std::span<const Field>;

// Everything after the header's name, blanks and quotes included.
Parsed<std::string> read_value(std::string_view line, const Field& name) {
    const std::string_view written = trim(line.substr(name.end));
    return check_header_value(unquote(written).value_or(std::string(written)));
}

Parsed<decltype(HeaderRewrite::action)> read_action(std::string_view line, std::string_view action,
                                                    Fields arguments) {
    std::string name = TRY(check_header_name(arguments[0].text));
    const std::string word = to_lower(action);
    if (word == "header-replace-regex") {
        if (arguments.size() < 3)
            return refuse(IssueKind::Syntax,
                          "header-replace-regex needs a pattern and a replacement");
        return HeaderRewrite::ReplaceInValue{std::move(name), TRY(check_pattern(arguments[1].text)),
                                             arguments[2].text};
    }
    if (word == "header-replace")
        return HeaderRewrite::Replace{std::move(name), TRY(read_value(line, arguments[0]))};
    if (word == "header-add")
        return HeaderRewrite::Add{std::move(name), TRY(read_value(line, arguments[0]))};
    if (word == "header-del") return HeaderRewrite::Delete{std::move(name)};
    return refuse(IssueKind::Unknown, "unknown action " + quote(action));
}

}  // namespace

Parsed<HeaderRewrite> read_header_rewrite(std::string_view line) {
    const std::vector<Field> split = TRY(split_fields(line));
    Fields fields = split;
    HeaderRewrite rule;
    if (!fields.empty()) {
        const std::string word = to_lower(fields[0].text);
        if (word == "http-response") rule.phase = Phase::Response;
        if (is_one_of(word, {"http-request", "http-response"})) fields = fields.subspan(1);
    }
    const std::string_view pattern = fields.empty() ? std::string_view() : fields[0].text;
    if (!fields.empty()) fields = fields.subspan(1);
    rule.heads = TRY(take_head_patterns(fields, rule.phase));
    const std::string_view action = fields.empty() ? std::string_view() : fields[0].text;
    const Fields arguments = fields.empty() ? fields : fields.subspan(1);

    if (equal_ignoring_case(action, "header-text-replace")) {
        if (arguments.size() != 2)
            return refuse(IssueKind::Syntax,
                          "header-text-replace needs a pattern and a replacement");
        rule.pattern = TRY(check_pattern(pattern));
        rule.action = HeaderRewrite::ReplaceInHead{
            TRY(check_pattern(arguments[0].text, RulePattern::Meant::Head)), arguments[1].text};
        return rule;
    }
    if (arguments.empty())
        return refuse(IssueKind::Syntax, "expected a pattern, an action and a header name");
    rule.action = TRY(read_action(line, action, arguments));
    rule.pattern = TRY(check_pattern(pattern));
    return rule;
}

}  // namespace torvale::mitm
