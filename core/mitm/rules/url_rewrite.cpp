#include "base/find_word.h"
#include "base/text.h"
#include "mitm/rules/line_fields.h"
#include "mitm/rules/lines.h"

namespace torvale::mitm {
namespace {

using Action = UrlRewrite::Action;

struct Target {
    Action action;
    std::string_view replacement;
};

Parsed<Action> read_action(std::string_view word) {
    if (const auto action = find_url_action(word)) return *action;
    return refuse(IssueKind::Unknown, "unknown type " + quote(word));
}

// PATTERN NEW-URL, NEW-URL 302, 302 NEW-URL, reject, or "url 302 NEW-URL", after which all may
// come.
Parsed<Target> read_target(std::span<const Field> fields) {
    if (fields.empty()) return refuse(IssueKind::Missing, "url-and-header needs a type");
    const std::string_view first = fields[0].text;
    if (fields.size() == 1) {
        const auto action = find_url_action(first);
        const bool is_reject = action && !has_target(*action);
        return Target{is_reject ? *action : Action::Header, first};
    }
    const std::string_view second = fields[1].text;
    if (first == "url")
        return Target{TRY(read_action(second)),
                      fields.size() > 2 ? fields[2].text : std::string_view()};
    if (fields.size() > 2) return refuse(IssueKind::Syntax, "too many fields");
    if (const auto action = find_url_action(second)) return Target{*action, first};
    const auto action = find_url_action(first);
    if (!action) return refuse(IssueKind::Unknown, "unknown type " + quote(second));
    return Target{*action, second};
}

}  // namespace

std::optional<Action> find_url_action(std::string_view word) {
    return word == "reject-tinygif" ? Action::RejectImage : find_word<Action>(word);
}

bool has_target(Action action) {
    return action <= Action::Redirect307;
}

Parsed<UrlRewrite> read_url_rewrite(std::string_view line) {
    const std::vector<Field> fields = TRY(split_fields(line));
    if (fields.size() < 2)
        return refuse(IssueKind::Syntax, "expected a pattern and a replacement or type");

    UrlRewrite rule;
    size_t next = 1;
    if (fields.size() > 2 && equal_ignoring_case(fields[2].text, "url-and-header")) {
        rule.request_head = TRY(check_pattern(fields[1].text, RulePattern::Meant::Head));
        next = 3;
    }
    const Target target = TRY(read_target(std::span(fields).subspan(next)));
    rule.action = target.action;
    if (has_target(rule.action)) {
        if (is_one_of(target.replacement, {"", "_"}))
            return refuse(IssueKind::Missing,
                          std::string(word_of(rule.action)) + " needs a replacement URL");
        rule.replacement = target.replacement;
    }
    rule.pattern = TRY(check_pattern(fields[0].text));
    return rule;
}

}  // namespace torvale::mitm
