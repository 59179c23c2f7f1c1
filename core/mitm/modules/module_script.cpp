#include "mitm/modules/module_script.h"

#include "base/text.h"
#include "mitm/modules/splitting.h"
#include "mitm/rules/lines.h"
#include "mitm/rules/script_line.h"

namespace torvale::mitm {
namespace {

std::optional<std::string_view> strip_braces(std::string_view text) {
    text = trim(text);
    if (text.size() < 2 || !text.starts_with('{') || !text.ends_with('}')) return {};
    return text.substr(1, text.size() - 2);
}

// The names in "[{a},{b}]" or "{a,b}"; empty for other texts.
std::vector<std::string_view> names_in(std::string_view text) {
    std::vector<std::string_view> names;
    text = trim(text);
    if (const auto list = strip_braces(text)) {
        for (const std::string_view name : Split(*list, ','))
            names.push_back(trim(name));
    } else if (text.size() > 1 && text.starts_with('[') && text.ends_with(']')) {
        for (const std::string_view item : Split(text.substr(1, text.size() - 2), ',')) {
            const auto name = strip_braces(item);
            if (!name) return {};
            names.push_back(*name);
        }
    }
    return names;
}

// An argument that names arguments of the module becomes an object of their values.
Taken<std::optional<YamlValue>> find_object(const Arguments& arguments, std::string_view written) {
    const auto line = split_script_line(written);
    const std::string* text = line ? line->find("argument") : nullptr;
    if (!text) return std::nullopt;
    YamlMapping object;
    for (const std::string_view name : names_in(*text)) {
        const Argument* argument = arguments.find(name);
        if (!argument) return std::nullopt;
        object.set(std::string(name), TRY(arguments.value_of(*argument)).value_or(YamlValue()));
    }
    if (object.empty()) return std::nullopt;
    return YamlValue(std::move(object));
}

}  // namespace

Taken<> read_script_line(ModuleBuilder& module, std::string_view line, std::string_view written,
                         uint32_t number) {
    const auto split = split_script_line(line);
    if (split) {
        const std::string* event = split->find("event-name");
        if (split->kind == "event" && (!event || !is_known_event(*event)))
            return refuse(Reason::Event);
        for (const std::string key : {"enable", "enabled"})
            if (const std::string* value = split->find(key))
                if (equal_ignoring_case(*value, "false")) return refuse(Reason::Disabled);
    }
    Parsed<Script> script = read_script(line);
    if (script && split && !split->has_type) {
        if (script->pattern) script->pattern = RulePattern("(?i)" + script->pattern->text());
        if (auto object = TRY(find_object(module.arguments, written)))
            script->argument = std::move(object);
    }
    module.add_parsed(module.module.section.script, std::move(script), number);
    return {};
}

// Also where the braces of an argument stand in the way of reading it.
bool declares_script(std::string_view line) {
    const auto split = split_script_line(line);
    return split ? is_script_kind(split->kind) || split->kind.contains('{') : line.contains('{');
}

}  // namespace torvale::mitm
