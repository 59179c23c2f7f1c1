/*
 * Turns the actions of a module statement into rule records. For each call between the bars,
 * read_call gathers the name and arguments, check_phase makes sure the action can run where the
 * statement puts it, and an ActionReader appends the records, which all carry the URL pattern of
 * the one condition. Arrays as arguments make a batch, which is first turned into one argument
 * list per action. A refusal anywhere drops the records made so far, so a statement gives all of
 * its rules or none. Which actions may go together is checked last, when all have been seen.
 */
#include "mitm/modules/actions.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/number.h"
#include "base/text.h"
#include "mitm/modules/mocks.h"
#include "mitm/modules/texts.h"
#include "mitm/rules/line_fields.h"

namespace torvale::mitm {
namespace {

using Values = std::vector<const Token*>;

// Why a header can't be what a rule says; some are a matter of principle.
template <class T>
Taken<T> checked(Parsed<T> value) {
    if (value) return std::move(*value);
    const bool is_principle = value.error().kind == IssueKind::Unsupported;
    return refuse(is_principle ? Reason::Condition : Reason::Unreadable, value.error().message);
}

// Writes into the caller's vector and keeps references to the arguments and the condition, so it
// must not outlive any of them.
class ActionReader {
  public:
    ActionReader(const Arguments& arguments, const Condition& condition, Phase phase,
                 std::vector<Record>& records)
        : arguments_(arguments), condition_(condition), phase_(phase), records_(records) {}

    Taken<> read(const std::string& name, const Values& values) {
        // The part after the last dot, such as jq_file of response.json.jq_file. Without a dot
        // rfind gives npos, which wraps to 0 with the 1 added, and the whole name is taken.
        const std::string_view action = std::string_view(name).substr(name.rfind('.') + 1);
        // A name that merely begins like this falls through to the refusal at the end.
        if (name.starts_with("reject")) {
            if (is_one_of(name,
                          {"reject", "reject_img", "reject_dict", "reject_array", "reject_video"}))
                return reject(name, values);
        } else if (name == "redirect" || name == "url.replace") {
            return change_url(name, values);
        } else if (name.contains(".header.")) {
            return edit_header(name, action, values);
        } else if (name.ends_with(".body.replace")) {
            return add_body({std::vector{TRY(replacement(values))}});
        } else if (name.ends_with(".json.jq_file") || name.ends_with(".json.jq")) {
            // This branch has to come before the general one for .json. names, which would take a
            // whole jq program for the arguments of an edit.
            if (values.size() != 1) return wrong_arguments(name);
            std::string text = TRY(this->text(*values[0]));
            if (action == "jq") return add_body(BodyRewrite::Jq{std::move(text)});
            return add_body(BodyRewrite::JqFile{std::move(text)});
        } else if (name.contains(".json.")) {
            return add_body(BodyRewrite::Jq{TRY(edit(name, action, values))});
        } else if (name.contains(".body.mock")) {
            return mock(name, values);
        }
        return wrong_arguments(name);
    }

    // The same action for each of the lists, which are as long as each other.
    Taken<> read_all(const std::string& name, const std::vector<Values>& lists) {
        const std::string_view action = std::string_view(name).substr(name.rfind('.') + 1);
        if (name.contains(".json.")) {
            std::vector<std::string> programs;
            for (const Values& values : lists) {
                if (action == "delete") {
                    if (values.size() != 1) return unreadable("json.delete takes key paths");
                    programs.push_back(TRY(to_jq_path(TRY(text(*values[0])))));
                } else {
                    programs.push_back(TRY(edit(name, action, values)));
                }
            }
            // All paths go into one del, because jq then finds them in the input as it was. Of [x,
            // y, z], del(.[0], .[1]) leaves z, whereas two deletions in a row would leave y, the
            // second index having moved.
            if (action == "delete")
                return add_body(BodyRewrite::Jq{fmt::format("del({})", fmt::join(programs, ", "))});
            // Edits run one after the other, each on the result of the one before.
            return add_body(BodyRewrite::Jq{fmt::format("{}", fmt::join(programs, " | "))});
        }
        if (name.ends_with(".body.replace")) {
            std::vector<BodyRewrite::Replacement> replacements;
            for (const Values& values : lists)
                replacements.push_back(TRY(replacement(values)));
            return add_body(std::move(replacements));
        }
        if (!name.contains(".header.")) return unreadable(name + " takes no arrays");
        // Each list is read like a call of its own, since a header record makes a single edit.
        for (const Values& values : lists)
            TRY(read(name, values));
        return {};
    }

  private:
    static std::unexpected<Refusal> wrong_arguments(const std::string& name) {
        return unreadable(name + " with these arguments");
    }
    template <class T>
    static const T* as(const Values& values, size_t index) {
        // Null when the argument is missing as well as when it is another kind of token, so
        // callers test once for both.
        return index < values.size() ? std::get_if<T>(values[index]) : nullptr;
    }

    Taken<std::string> text(const Token& token) { return to_text(token, arguments_, condition_); }
    Taken<std::string> edit(const std::string& name, std::string_view action,
                            const Values& values) {
        return to_jq_edit(name, action, values, arguments_, condition_);
    }

    Taken<BodyRewrite::Replacement> replacement(const Values& values) {
        const auto* regex = as<RegexLiteral>(values, 0);
        if (!regex || values.size() != 2) return unreadable("expected a regex and its replacement");
        return BodyRewrite::Replacement{RulePattern(regex->text(), RulePattern::Meant::Lines),
                                        TRY(text(*values[1]))};
    }

    Taken<> add_body(decltype(BodyRewrite::edit) edit) {
        records_.push_back(BodyRewrite{phase_, pattern_, condition_.heads, std::move(edit)});
        return {};
    }
    // Keeps the request's head alone: check_phase has already refused the condition for these
    // actions if it tests the response.
    Taken<> add_url(UrlRewrite::Action action, std::string replacement) {
        records_.push_back(
            UrlRewrite{pattern_, action, std::move(replacement), condition_.heads.request});
        return {};
    }
    // Leaves out the condition's response head as well; read_actions refuses a response mock that
    // has one.
    Taken<> add_mock(Mock::Use use, decltype(Mock::body) body, uint16_t status,
                     std::string_view type) {
        records_.push_back(Mock{.use = use,
                                .pattern = pattern_,
                                .request_head = condition_.heads.request,
                                .body = std::move(body),
                                .status = status,
                                .content_type = std::string(type),
                                .is_action = true});
        return {};
    }

    Taken<> reject(const std::string& name, const Values& values) {
        using Action = UrlRewrite::Action;
        struct Form {
            std::string_view name;
            std::optional<Action> action;  // for the status 200
            std::string_view type;
            decltype(Mock::body) body;
        };
        static const Form kForms[] = {
            {"reject", Action::Reject200, "text/plain; charset=utf-8", Mock::Text()},
            {"reject_img", Action::RejectImage, "image/gif", Mock::TinyGif()},
            {"reject_dict", Action::RejectDict, "application/json", Mock::Text{"{}"}},
            {"reject_array", Action::RejectArray, "application/json", Mock::Text{"[]"}},
            {"reject_video", {}, "video/mp4", Mock::Text()}};
        // Can be dereferenced unchecked because read() lets in just the names of this table. A
        // name added there has to be added here.
        const Form& form = *std::ranges::find(kForms, name, &Form::name);

        const auto* number = as<NumberText>(values, 0);
        // Only the plain reject takes a body of its own, as in reject(200, "gone").
        const bool has_body = name == "reject" && values.size() == 2;
        if (!number || (values.size() != 1 && !has_body))
            return unreadable(name + " takes a status");
        const auto status = parse_written_number<uint16_t>(number->text);
        if (!status || *status < 100 || *status > 599)
            return unreadable("invalid status " + number->text);
        if (*status < 200)
            return refuse(Reason::Condition, "an informational status ends no exchange");
        // Status 200 has ready-made actions, apart from reject_video. The rest become mocks:
        // reject(404) answers 404 with the form's body and type, and reject(200, "gone") answers
        // with that text as text/plain.
        if (*status == 200 && !has_body && form.action) return add_url(*form.action, {});
        decltype(Mock::body) body = form.body;
        if (has_body) body = Mock::Text{TRY(text(*values[1]))};
        return add_mock(Mock::Use::Answer, std::move(body), *status, form.type);
    }

    Taken<> change_url(const std::string& name, const Values& values) {
        using Action = UrlRewrite::Action;
        const bool redirects = name == "redirect";
        Action action = Action::Header;
        if (redirects) {
            const auto* status = as<NumberText>(values, 0);
            if (!status || values.size() != 2) return wrong_arguments(name);
            if (!is_one_of(status->text, {"302", "307"}))
                return unreadable("redirect takes 302 or 307");
            action = status->text == "302" ? Action::Redirect302 : Action::Redirect307;
        } else if (values.size() != 1) {
            return wrong_arguments(name);
        }
        // The record has a single pattern for the replacement to work with, so the condition must
        // come down to one URL test.
        if (!condition_.has_single_url_test)
            return unreadable(name + " needs one URL regex every match passes");
        const auto* target = std::get_if<Quoted>(values.back());
        if (!target) return unreadable("expected a string");
        return add_url(action, TRY(to_replacement(*target, arguments_, condition_)));
    }

    Taken<> edit_header(const std::string& name, std::string_view action, const Values& values) {
        if (values.empty()) return unreadable("expected a header name");
        std::string header = TRY(checked(check_header_name(TRY(text(*values[0])))));
        const auto add = [&](decltype(HeaderRewrite::action) edit) {
            records_.push_back(HeaderRewrite{phase_, pattern_, condition_.heads, std::move(edit)});
        };
        if (action == "add" || action == "set") {
            if (values.size() < 2) return unreadable("expected a header value");
            if (values.size() > 2) return wrong_arguments(name);
            std::string value = TRY(checked(check_header_value(TRY(text(*values[1])))));
            // A set is a deletion followed by an addition, and the order matters: the other way
            // round, the new value would be deleted too. The header is copied here because the
            // addition moves it.
            if (action == "set") add(HeaderRewrite::Delete{header});
            add(HeaderRewrite::Add{std::move(header), std::move(value)});
        } else if (action == "del" && values.size() == 1) {
            add(HeaderRewrite::Delete{std::move(header)});
        } else if (action == "replace") {
            // The header name comes first, so the regex and its replacement start at the second
            // value. An empty list has been refused above, which keeps begin() + 1 in range.
            auto pair = TRY(replacement({values.begin() + 1, values.end()}));
            // Makes the pattern anew from its text, without the Lines meaning that replacement()
            // gives to those of bodies.
            add(HeaderRewrite::ReplaceInValue{std::move(header), RulePattern(pair.pattern.text()),
                                              std::move(pair.replacement)});
        } else {
            return wrong_arguments(name);
        }
        return {};
    }

    // TYPE, DATA[, STATUS[, true]]; for requests without the status.
    Taken<> mock(const std::string& name, const Values& values) {
        if (values.size() < 2) return unreadable("a mock takes a content type and its data");
        const std::string type = TRY(text(*values[0]));
        std::string data = TRY(text(*values[1]));
        const std::string_view media_type = media_type_called(type);
        if (media_type.empty()) return unreadable("unknown content type " + quote(type));

        // check_phase has matched the name to the phase, so the phase alone tells an answer from a
        // replaced request body.
        const bool is_answer = phase_ == Phase::Response;
        // Index of the next optional argument. In a response, (type, data, 404, true) has the
        // status at 2 and the flag at 3; in a request the flag is at 2. A response cannot give the
        // flag without a status, since the third place must hold a number.
        size_t next = 2;
        uint16_t status = 200;
        if (is_answer && values.size() > next) {
            const auto* number = as<NumberText>(values, next++);
            if (!number) return wrong_arguments(name);
            const auto parsed = parse_mock_status(number->text);
            if (!parsed) return unreadable("invalid status " + number->text);
            status = *parsed;
        }
        bool is_base64 = false;
        if (values.size() > next) {
            if (values.size() > next + 1) return wrong_arguments(name);
            const auto* word = as<Word>(values, next);
            if (!word && !is_answer) return wrong_arguments(name);
            if (!word || !is_one_of(word->text, {"true", "false"}))
                return unreadable("the base64 flag is true or false");
            is_base64 = word->text == "true";
        }
        decltype(Mock::body) body = Mock::Text{data};
        // A file keeps the flag, as its content is not at hand here. Data in the statement itself
        // is decoded now, so that bad base64 refuses the statement.
        if (name.ends_with("_file"))
            body = Mock::File{std::move(data), is_base64};
        else if (is_base64)
            body = Mock::Bytes{TRY(checked(decode_base64(data)))};
        return add_mock(is_answer ? Mock::Use::Answer : Mock::Use::RequestBody, std::move(body),
                        status, media_type);
    }

    const Arguments& arguments_;
    const Condition& condition_;
    const Phase phase_;
    std::vector<Record>& records_;
    // Initialized from condition_, so it has to be declared after it.
    const RulePattern pattern_{condition_.url};
};

// One action as written, before its name is checked. The values point to tokens that it does not
// own. Both flags are set when arrays and plain values are mixed, which read_actions refuses.
struct Call {
    std::string name;
    std::vector<Values> values;  // of each argument; an array has several
    bool has_arrays = false;
    bool has_plain_values = false;
};

Taken<Call> read_call(Tokens& tokens) {
    const Word* name = tokens.take_as<Word>();
    if (!name) return unreadable("expected an action");
    Call call{.name = name->text};
    TRY(tokens.expect_symbol("("));
    if (tokens.take_symbol(")")) return call;
    do {
        Values& values = call.values.emplace_back();
        if (!tokens.take_symbol("[")) {
            values.push_back(tokens.take());
            if (!values[0]) return unreadable("expected an argument");
            call.has_plain_values = true;
            continue;
        }
        call.has_arrays = true;
        // Takes a value before it looks for a comma, so an array that is read has at least one.
        do {
            values.push_back(tokens.take());
            if (!values.back()) return unreadable("unclosed [");
        } while (tokens.take_symbol(","));
        TRY(tokens.expect_symbol("]"));
    } while (tokens.take_symbol(","));
    TRY(tokens.expect_symbol(")"));
    return call;
}

Taken<> check_phase(const std::string& name, const Condition& condition, Phase phase) {
    // The part before the first dot, or the whole name if there is none, which the size test below
    // tells apart. So response.header.del names a side, while url.replace and reject do not.
    const std::string_view side = std::string_view(name).substr(0, name.find('.'));
    if (is_one_of(side, {"request", "response"}) && name.size() > side.size()) {
        if ((side == "response") != (phase == Phase::Response))
            return unreadable(name + " does not run in this phase");
    } else if (condition.heads.response) {
        // Without a side the action works on the request, when no response head is known yet.
        return refuse(Reason::Condition, name + " runs before the response it tests");
    }
    return {};
}

}  // namespace

Taken<std::vector<Record>> read_actions(Tokens& tokens, const Arguments& arguments,
                                        const Condition& condition, Phase phase) {
    std::vector<Record> records;
    ActionReader reader(arguments, condition, phase, records);
    size_t mocks = 0;
    bool has_others = false;  // beside what changes the headers of a mocked answer
    do {
        const Call call = TRY(read_call(tokens));
        if (call.name.starts_with("response.body.mock"))
            ++mocks;
        else
            has_others |= !call.name.starts_with("response.header.");
        TRY(check_phase(call.name, condition, phase));

        if (!call.has_arrays) {
            Values values;
            for (const Values& one : call.values)
                values.push_back(one[0]);
            TRY(reader.read(call.name, values));
            continue;
        }
        const size_t length = call.values[0].size();
        const auto is_as_long = [&](const Values& values) { return values.size() == length; };
        if (call.has_plain_values || !std::ranges::all_of(call.values, is_as_long))
            return unreadable("a batch takes arrays of one length for every argument");
        // Turns arguments into calls: (["A", "B"], ["1", "2"]) becomes (A, 1) and (B, 2).
        std::vector<Values> lists(length);
        for (const Values& argument : call.values)
            for (size_t i = 0; i < length; ++i)
                lists[i].push_back(argument[i]);
        TRY(reader.read_all(call.name, lists));
    } while (tokens.take_symbol("|"));
    if (!tokens.is_at_end()) return unreadable("unexpected text after the actions");
    // Waits until all actions are read, because a mock's headers may be edited before or after it
    // in the statement.
    if (mocks > 1 || (mocks == 1 && has_others))
        return unreadable("a response mock goes alone or with response.header actions");
    // check_phase lets this pass, as the mock's name has a side that fits the phase.
    if (mocks == 1 && condition.heads.response)
        return unreadable("a response mock cannot test the response");
    return records;
}

}  // namespace torvale::mitm
