#include "mitm/modules/arguments.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/character.h"
#include "base/text.h"
#include "base/unless_empty.h"
#include "mitm/modules/splitting.h"
#include "mitm/rules/line_fields.h"
#include "yaml/json.h"

namespace torvale::mitm {
namespace {

using Kind = ipc::MitmArgumentKind;

constexpr size_t kLongestReference = 256;  // with its braces

bool is_number(const YamlValue& value) {
    const auto& content = value.content();
    return std::holds_alternative<uint64_t>(content) || std::holds_alternative<int64_t>(content) ||
           std::holds_alternative<double>(content);
}

// As in JSON, but people write 08, too.
std::optional<YamlValue> parse_number_value(std::string_view text) {
    text = trim(text);
    std::string_view digits = text.substr(text.starts_with('-'));
    while (digits.size() > 1 && digits[0] == '0' && is_digit(digits[1]))
        digits.remove_prefix(1);
    auto value = from_json((text.starts_with('-') ? "-" : "") + std::string(digits));
    if (!value || !is_number(*value)) return {};
    return std::move(*value);
}

struct Declaration {
    std::string control;
    std::string type;
    std::vector<std::string> values;
    std::string label;
    std::string desc;
};

Declaration read_declaration(const std::vector<std::string_view>& pieces) {
    Declaration result{.control = to_lower(pieces[0])};
    std::string* continued = nullptr;  // a description may have commas
    for (size_t i = 1; i < pieces.size(); ++i) {
        const std::string_view piece = pieces[i];
        const auto option = split_once(piece, "=");
        const std::string key = option ? to_lower(trim(option->first)) : "";
        if (key == "type") {
            result.type = to_lower(strip_quotes(trim(option->second)));
        } else if (key == "tag" || key == "desc") {
            continued = key == "tag" ? &result.label : &result.desc;
            *continued = strip_quotes(trim(option->second));
        } else if (continued) {
            *continued += fmt::format(",{}", piece);
        } else if (!piece.empty()) {
            result.values.emplace_back(strip_quotes(piece));
        }
    }
    return result;
}

Taken<> check(const Declaration& made) {
    const auto& [control, type, values, label, desc] = made;
    if (!is_one_of(type, {"", "string", "number", "boolean"}))
        return unreadable("unknown type " + type);
    if (!is_one_of(control, {"input", "select", "switch"}))
        return unreadable("unknown control " + control);
    if (!type.empty() && (type == "boolean") != (control == "switch"))
        return unreadable(fmt::format("{} takes no {} values", control, type));
    const auto is_written_number = [](const std::string& value) {
        return parse_number_value(value).has_value();
    };
    if (type == "number" && !std::ranges::all_of(values, is_written_number))
        return unreadable("a number argument takes numbers");
    if (control == "select" && values.empty()) return unreadable("a select needs options");
    const auto is_flag = [](const std::string& value) {
        return is_one_of(value, {"true", "false"});
    };
    if (control == "switch" && !std::ranges::all_of(values, is_flag))
        return unreadable("a switch takes true or false");
    return {};
}

}  // namespace

Taken<> Arguments::declare(std::string_view line, uint32_t number) {
    const auto parts = split_once(line, "=");
    if (!parts) return unreadable("expected name = control,values");
    const std::vector<std::string_view> pieces = split_outside(parts->second, ',', Outside::Quotes);
    if (pieces.size() == 1 && pieces[0].empty()) return unreadable("expected a control");
    const std::string_view name = trim(parts->first);
    if (name.empty()) return unreadable("expected a name");
    Declaration made = read_declaration(pieces);
    TRY(check(made));

    Argument argument{.name = std::string(name),
                      .number = made.type == "number",
                      .default_value = made.values.empty() ? "" : made.values[0],
                      .label = unless_empty(std::move(made.label)),
                      .desc = unless_empty(std::move(made.desc)),
                      .line = number};
    if (made.control == "switch") {
        argument.kind = Kind::Switch();
        if (made.values.empty()) argument.default_value = "false";
    } else if (made.control == "select") {
        argument.kind = Kind::Select{std::move(made.values)};
    }
    declare(std::move(argument));
    return {};
}

void Arguments::declare_short(std::string_view list, uint32_t number) {
    for (const std::string_view piece : split_outside(list, ',', Outside::Quotes)) {
        const auto parts = split_once(piece, ":");
        const std::string_view name = parts ? trim(parts->first) : piece;
        if (name.empty()) continue;
        Argument argument{.name = std::string(name), .line = number};
        if (parts) argument.default_value = strip_quotes(trim(parts->second));
        if (is_one_of(argument.default_value, {"true", "false"})) argument.kind = Kind::Switch();
        declare(std::move(argument));
    }
}

void Arguments::declare(Argument argument) {
    first_.emplace(argument.name, declared_.size());
    declared_.push_back(std::move(argument));
}

const Argument* Arguments::find(std::string_view name) const {
    const auto found = first_.find(name);
    return found == first_.end() ? nullptr : &declared_[found->second];
}

const std::string& Arguments::text_of(const Argument& argument) const {
    const auto given = given_->find(argument.name);
    return given == given_->end() ? argument.default_value : given->second;
}

Taken<std::optional<YamlValue>> Arguments::value_of(const Argument& argument) const {
    const std::string& text = text_of(argument);
    TRY(allow_copy(text.size()));
    if (std::holds_alternative<Kind::Switch>(argument.kind)) {
        if (!is_one_of(text, {"true", "false"})) return std::nullopt;
        return YamlValue(text == "true");
    }
    if (argument.number) return parse_number_value(text);
    if (text.empty() && !given_->contains(argument.name)) return std::nullopt;
    return YamlValue(text);
}

Taken<YamlValue> Arguments::value_of(std::string_view name) const {
    const Argument* argument = find(name);
    if (!argument) return unreadable(fmt::format("${{{}}} is not declared", name));
    auto value = TRY(value_of(*argument));
    if (!value) return unreadable(fmt::format("${{{}}} has no value", name));
    return std::move(*value);
}

Taken<> Arguments::allow_copy(size_t size) const {
    if (!copies_.take(size)) return unreadable("the arguments make the module too long");
    return {};
}

Taken<> Arguments::put(std::string& text, std::string_view value) const {
    TRY(allow_copy(value.size()));
    text += value;
    return {};
}

Taken<std::string> Arguments::expand(std::string_view line, bool braces) const {
    std::string result;
    if (declared_.empty() || !line.contains('{')) return std::string(line);
    struct Form {
        std::string_view open;
        std::string_view close;
    };
    constexpr Form kForms[] = {{"{{{", "}}}"}, {"${", "}"}, {"{", "}"}};
    while (!line.empty()) {
        const size_t next = std::min(line.find_first_of("{$"), line.size());
        result += line.substr(0, next);
        line.remove_prefix(next);
        const Argument* found = nullptr;
        for (const auto& [open, close] : kForms) {
            if (!line.starts_with(open) || (!braces && open.size() < 3)) continue;
            const size_t end = line.substr(0, kLongestReference).find(close, open.size());
            if (end == line.npos) continue;
            found = find(line.substr(open.size(), end - open.size()));
            if (!found) continue;
            TRY(put(result, text_of(*found)));
            line.remove_prefix(end + close.size());
            break;
        }
        if (found || line.empty()) continue;
        result += line[0];
        line.remove_prefix(1);
    }
    return result;
}

Taken<YamlValue> Arguments::expand(const YamlValue& value) const {
    if (const std::string* text = value.text()) return expand_text(*text);
    if (const YamlSequence* items = value.sequence()) {
        YamlSequence result;
        for (const YamlValue& item : *items)
            result.push_back(TRY(expand(item)));
        return YamlValue(std::move(result));
    }
    if (const YamlMapping* entries = value.mapping()) {
        YamlMapping result;
        for (const auto& [key, item] : *entries)
            result.add(key, TRY(expand(item)));
        return YamlValue(std::move(result));
    }
    return value;
}

Taken<YamlValue> Arguments::expand_text(const std::string& text) const {
    constexpr std::string_view kOpen = "${args.", kJson = "|json";
    if (!text.contains(kOpen)) return YamlValue(text);
    const auto typed = [&](const Argument& argument) -> Taken<YamlValue> {
        return TRY(value_of(argument)).value_or(YamlValue(text_of(argument)));
    };
    std::string_view rest = text;
    if (rest.starts_with(kOpen) && rest.find('}') == rest.size() - 1)
        if (const Argument* whole = find(rest.substr(kOpen.size(), rest.size() - kOpen.size() - 1)))
            return typed(*whole);

    std::string result;
    while (true) {
        const size_t start = rest.find(kOpen), end = rest.find('}', std::min(start, rest.size()));
        if (end == rest.npos) break;
        const std::string_view before = rest.substr(0, start);
        const std::string_view reference = rest.substr(start, end + 1 - start);
        std::string_view name = rest.substr(start + kOpen.size(), end - start - kOpen.size());
        const bool as_json = name.ends_with(kJson);
        if (as_json) name.remove_suffix(kJson.size());
        rest.remove_prefix(end + 1);

        if (before.ends_with('$')) {  // "$${args.x}" stands for the reference itself
            result.append(before.substr(0, before.size() - 1)).append(reference);
            continue;
        }
        result += before;
        const Argument* argument = find(name);
        if (!argument) {
            result += reference;
        } else {
            TRY(put(result, as_json ? to_json(TRY(typed(*argument))) : text_of(*argument)));
        }
    }
    result += rest;
    return YamlValue(std::move(result));
}

std::string to_text(const YamlValue& value) {
    if (value.is_null()) return {};
    return value.text() ? *value.text() : to_json(value);
}

std::string text_at(const YamlMapping& mapping, std::string_view key) {
    const YamlValue* value = mapping.find(key);
    return value ? to_text(*value) : std::string();
}

}  // namespace torvale::mitm
