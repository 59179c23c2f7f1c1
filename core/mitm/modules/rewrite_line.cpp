#include "mitm/modules/rewrite_line.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <span>

#include "base/hex.h"
#include "base/text.h"
#include "base/utf8.h"
#include "json/json.h"
#include "mitm/modules/mocks.h"
#include "mitm/modules/splitting.h"
#include "mitm/modules/texts.h"
#include "mitm/rules/line_fields.h"
#include "mitm/rules/lines.h"
#include "yaml/json.h"

namespace torvale::mitm {
namespace {

using Action = UrlRewrite::Action;
using Values = std::span<const Field>;

// Blanks separate fields; quotes, which may begin anywhere, keep them together.
Taken<std::vector<Field>> split_quoted(std::string_view line) {
    std::vector<Field> fields;
    size_t i = 0;
    while ((i = line.find_first_not_of(" \t", i)) != line.npos) {
        Field field;
        char quote = 0;
        for (; i < line.size(); ++i) {
            const char c = line[i];
            if (quote == 0) {
                if (c == ' ' || c == '\t') break;
                const bool may_begin = field.text.empty() || field.text.ends_with('=');
                if (c == '"' || (c == '\'' && may_begin)) {
                    quote = c;
                    continue;
                }
            } else if (c == quote) {
                quote = 0;
                continue;
            } else if (quote == '"' && c == '\\' && i + 1 < line.size()) {
                if (line[i + 1] != '"') field.text += c;
                ++i;
            }
            field.text += line[i];
        }
        if (quote != 0) return unreadable("unclosed quote");
        field.end = i;
        fields.push_back(std::move(field));
    }
    return fields;
}

// Cuts at blanks outside quotes and brackets, which stay.
Parsed<std::vector<std::string_view>> split_json(std::string_view text) {
    std::vector<std::string_view> items;
    size_t start = text.npos, depth = 0;
    bool is_quoted = false;
    for (size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        const bool is_blank = c == ' ' || c == '\t';
        if (is_blank && !is_quoted && depth == 0) {
            if (start != text.npos) items.push_back(text.substr(start, i - start));
            start = text.npos;
            continue;
        }
        if (start == text.npos) start = i;
        if (is_quoted && c == '\\') {
            ++i;
        } else if (c == '"') {
            is_quoted = !is_quoted;
        } else if (!is_quoted && (c == '[' || c == '{')) {
            ++depth;
        } else if (!is_quoted && (c == ']' || c == '}')) {
            depth -= depth > 0;
        }
    }
    if (is_quoted || depth > 0) return refuse(IssueKind::Syntax, "unclosed quote or bracket");
    if (start != text.npos) items.push_back(text.substr(start));
    return items;
}

// JSON, or a text in which \x41 stands for a character.
std::string to_json_value(std::string_view written) {
    if (const auto value = from_json(written)) return to_json(*value);
    written = strip_quotes(written);
    std::string text;
    for (size_t i = 0; i < written.size(); ++i) {
        if (written.substr(i).starts_with("\\x"))
            if (const auto code = from_hex(written.substr(i + 2, 2)); code && code->size() == 1) {
                append_utf8(text, (*code)[0]);
                i += 3;
                continue;
            }
        text += written[i];
    }
    return json::write(repair_utf8(std::move(text)));
}

Parsed<std::string> to_path(std::string_view item) {
    auto path = to_jq_path(item);
    if (!path) return refuse(IssueKind::Invalid, *path.error().detail);
    return std::move(*path);
}

// The program for body-json-add, -replace and -del.
Parsed<std::string> to_program(std::string_view action, std::string_view text) {
    const auto items = TRY(split_json(text));
    if (items.empty() || (action != "del" && items.size() % 2 != 0))
        return refuse(IssueKind::Syntax, "a key path is missing its value");
    std::vector<std::string> steps;
    for (size_t i = 0; i < items.size(); ++i) {
        const std::string path = TRY(to_path(items[i]));
        if (action == "del") {
            steps.push_back(path);
            continue;
        }
        const std::string value = to_json_value(items[++i]);
        steps.push_back(write_jq_edit(action, path, value));
    }
    if (action == "del") return fmt::format("del({})", fmt::join(steps, ", "));
    return fmt::format("{}", fmt::join(steps, " | "));
}

Parsed<std::vector<decltype(HeaderRewrite::action)>> read_headers(std::string_view action,
                                                                  Values values) {
    const size_t size = action == "header-del" ? 1 : action == "header-replace-regex" ? 3 : 2;
    if (values.empty() || values.size() % size != 0)
        return refuse(IssueKind::Syntax,
                      fmt::format("{} takes {} values per header", action, size));
    std::vector<decltype(HeaderRewrite::action)> actions;
    for (; !values.empty(); values = values.subspan(size)) {
        std::string name = TRY(check_header_name(values[0].text));
        if (size == 1)
            actions.push_back(HeaderRewrite::Delete{std::move(name)});
        else if (size == 3)
            actions.push_back(HeaderRewrite::ReplaceInValue{
                std::move(name), RulePattern(values[1].text), values[2].text});
        else if (action == "header-add")
            actions.push_back(
                HeaderRewrite::Add{std::move(name), TRY(check_header_value(values[1].text))});
        else
            actions.push_back(
                HeaderRewrite::Replace{std::move(name), TRY(check_header_value(values[1].text))});
    }
    return actions;
}

Parsed<decltype(BodyRewrite::edit)> read_edit(std::string_view action, std::string_view rest,
                                              Values values) {
    if (action == "body-json-jq") return BodyRewrite::Jq{std::string(strip_quotes(rest))};
    constexpr std::string_view kJson = "body-json-";
    if (action.starts_with(kJson))
        return BodyRewrite::Jq{TRY(to_program(action.substr(kJson.size()), rest))};
    if (values.empty() || values.size() % 2 != 0)
        return refuse(IssueKind::Syntax, "a regex is missing its replacement");
    std::vector<BodyRewrite::Replacement> replacements;
    for (; !values.empty(); values = values.subspan(2))
        replacements.push_back(
            {RulePattern(values[0].text, RulePattern::Meant::Lines), values[1].text});
    return replacements;
}

Parsed<Mock> read_mock_values(Mock mock, Values values) {
    std::map<std::string, std::string> options;
    for (const Field& value : values) {
        const auto parts = split_once(value.text, "=");
        if (!parts)
            return refuse(IssueKind::Syntax, "expected key=value, got " + quote(value.text));
        options[to_lower(parts->first)] = parts->second;
    }
    const std::string type = options.contains("data-type") ? options["data-type"] : "text";
    mock.content_type = media_type_called(type);
    if (mock.content_type.empty())
        return refuse(IssueKind::Unknown, "unknown data-type " + quote(type));
    const bool is_base64 = equal_ignoring_case(options["mock-data-is-base64"], "true");
    if (options.contains("data-path"))
        mock.body = Mock::File{options["data-path"], is_base64};
    else if (is_base64)
        mock.body = Mock::Bytes{TRY(decode_base64(options["data"]))};
    else
        mock.body = Mock::Text{options["data"]};
    if (mock.use == Mock::Use::Answer && options.contains("status-code")) {
        const auto status = parse_mock_status(options["status-code"]);
        if (!status)
            return refuse(IssueKind::Invalid,
                          "invalid status-code " + quote(options["status-code"]));
        mock.status = *status;
    }
    return mock;
}

std::optional<Action> find_reject(std::string_view type) {
    if (is_one_of(type, {"reject-drop", "reject-no-drop"})) return Action::Reject;
    const auto action = find_url_action(type);
    return action && !has_target(*action) ? action : std::nullopt;
}

class LineReader {
  public:
    LineReader(ModuleBuilder& module, std::string_view line, uint32_t number,
               const std::vector<Field>& fields)
        : module_(module), line_(line), number_(number), fields_(fields) {}

    Taken<> read() {
        const size_t place = fields_.size() > 2 && is_one_of(fields_[1].text, {"_", "-"}) ? 2 : 1;
        const std::string type = to_lower(fields_[place].text);
        const Values values = Values(fields_).subspan(place + 1);
        const auto action = find_url_action(type);
        if (action && has_target(*action) && !values.empty())
            return add_url(*action, values[0].text);
        if (const auto reject = find_reject(type)) return add_url(*reject, {});
        if (type == "reject-video") {
            module_.add(
                Mock{.pattern = pattern_, .body = Mock::Text(), .content_type = "video/mp4"},
                number_);
            return {};
        }
        if (fields_.size() == 3) {
            const auto last = find_url_action(to_lower(fields_[2].text));
            if (last && has_target(*last)) return add_url(*last, fields_[1].text);
        }
        if (type == "url") {
            module_.add_parsed(section().url_rewrite, read_url_rewrite(line_), number_);
            return {};
        }
        if (fields_.size() == 2 && !type.contains('-'))
            return add_url(Action::Header, fields_[1].text);
        return read_edit_of(type, trim(line_.substr(fields_[place].end)), values);
    }

  private:
    Section& section() { return module_.module.section; }

    Taken<> add_url(Action action, std::string replacement) {
        module_.add(UrlRewrite{pattern_, action, std::move(replacement), {}}, number_);
        return {};
    }

    Taken<> read_edit_of(std::string_view type, std::string_view rest, Values values) {
        std::string_view action = type;
        const bool is_response = type.starts_with("response-");
        if (is_response || type.starts_with("request-")) action.remove_prefix(type.find('-') + 1);
        const Phase phase = is_response ? Phase::Response : Phase::Request;
        if (is_one_of(action,
                      {"header-add", "header-del", "header-replace", "header-replace-regex"})) {
            auto edits = read_headers(action, values);
            if (!edits) {
                module_.add_parsed(section().header_rewrite,
                                   Parsed<HeaderRewrite>(std::unexpected(edits.error())), number_);
                return {};
            }
            for (auto& edit : *edits)
                module_.add(HeaderRewrite{phase, pattern_, {}, std::move(edit)}, number_);
        } else if (is_one_of(action, {"body-json-jq", "body-json-add", "body-json-replace",
                                      "body-json-del", "body-replace-regex"})) {
            auto edit = mitm::read_edit(action, rest, values);
            Parsed<BodyRewrite> rule = std::unexpected(LineError());
            if (edit)
                rule = BodyRewrite{phase, pattern_, {}, std::move(*edit)};
            else
                rule = std::unexpected(edit.error());
            module_.add_parsed(section().body_rewrite, std::move(rule), number_);
        } else if (!is_response && is_one_of(action, {"mock-request-body", "mock-response-body"})) {
            const bool is_answer = action == "mock-response-body";
            module_.add_parsed(
                is_answer ? section().map_local : section().request_body_mock,
                read_mock_values({.use = is_answer ? Mock::Use::Answer : Mock::Use::RequestBody,
                                  .pattern = pattern_},
                                 values),
                number_);
        } else {
            return unreadable(fmt::format("unknown action {}", type));
        }
        return {};
    }

    ModuleBuilder& module_;
    std::string_view line_;
    uint32_t number_;
    const std::vector<Field>& fields_;
    const RulePattern pattern_{fields_[0].text};
};

}  // namespace

Taken<> read_rewrite_line(ModuleBuilder& module, std::string_view line, uint32_t number) {
    const std::vector<Field> fields = TRY(split_quoted(line));
    if (fields.size() < 2) return unreadable("expected a pattern and an action");
    return LineReader(module, line, number, fields).read();
}

}  // namespace torvale::mitm
