#include "rules/rule_set_payload.h"

#include <string>

#include "base/text.h"
#include "base/utf8.h"
#include "yaml/scalar.h"

namespace torvale {
namespace {

std::unexpected<Error> no_payload() {
    return fail(ErrorKind::NotFound, "file must have a `payload` field");
}

bool is_compact(std::string_view bytes) {
    return bytes.starts_with("\x28\xB5\x2F\xFD") ||
           (bytes.size() >= 4 && (bytes[0] & 0xF0) == 0x50 && bytes.substr(1, 3) == "\x2A\x4D\x18");
}

std::string_view clean(std::string_view line) {
    return trim(skip_byte_order_mark(line));
}

bool is_comment(std::string_view line) {
    return line.starts_with('#') || line.starts_with("//");
}

TextList read_text(std::string_view text, RuleSetFormat format) {
    TextList entries;
    for (std::string_view line : Split(text, '\n')) {
        line = clean(line);
        if (line.empty() || is_comment(line)) continue;
        if (format == RuleSetFormat::DomainSet && line.starts_with('.'))
            entries.add("+" + std::string(line));
        else
            entries.add(line);
    }
    return entries;
}

// Whether the line opens a list of entries that follows on lines of its own.
bool opens_list(std::string_view line) {
    auto parts = split_once(clean(line), ":");
    if (!parts) return false;
    std::string_view key = trim(trim(parts->first), "\"'");
    std::string_view rest = trim(parts->second);
    return (key == "payload" || key == "rules") && (rest.empty() || rest.starts_with('#'));
}

// What follows the line that opens the list.
std::optional<std::string_view> find_list(std::string_view text) {
    for (size_t end; (end = text.find('\n')) != text.npos; text.remove_prefix(end + 1))
        if (opens_list(text.substr(0, end))) return text.substr(end + 1);
    return {};
}

std::optional<std::string> read_quoted(std::string_view item) {
    std::string text;
    for (size_t i = 1; i < item.size(); i++) {
        if (item[i] == '\\' && item[0] == '"') {
            auto document = load_yaml("item: " + std::string(item), YamlUse::RuleSet);
            const YamlValue* value = document ? document->root.find("item") : nullptr;
            return value ? scalar_text(*value) : std::nullopt;
        }
        if (item[i] == item[0]) {
            bool is_doubled = item[0] == '\'' && item.substr(i + 1).starts_with('\'');
            if (!is_doubled) {
                std::string_view rest = trim(item.substr(i + 1));
                if (!rest.empty() && rest[0] != '#') return {};
                return text;
            }
            i++;
        }
        text += item[i];
    }
    return {};
}

// The text of a line such as "- 'a.b'  # comment"; absent when it is anything but one scalar.
std::optional<std::string> read_item(std::string_view line) {
    line = trim(line);
    if (!line.starts_with("- ") && !line.starts_with("-\t")) return {};
    std::string_view item = trim(line.substr(1));
    if (item.starts_with('"') || item.starts_with('\'')) return read_quoted(item);
    if (item.empty() || std::string_view("!#%&*>@[`{|").contains(item[0])) return {};
    for (size_t hash = item.find('#'); hash != item.npos; hash = item.find('#', hash + 1)) {
        if (item[hash - 1] != ' ' && item[hash - 1] != '\t') continue;
        item = trim(item.substr(0, hash));
        break;
    }
    bool is_mapping = item.contains(": ") || item.contains(":\t") || item.ends_with(':');
    if (is_mapping || is_null_scalar(item)) return {};
    return std::string(item);
}

// Understands every form of YAML, at a price: for what the quick way can't read.
Result<TextList> read_document(std::string_view text) {
    YamlDocument document = TRY(load_yaml(text, YamlUse::RuleSet));
    TextList entries;
    bool is_there = false;
    for (std::string_view key : {"payload", "rules"}) {
        const YamlValue* list = document.root.find(key);
        if (!list || list->is_null()) continue;
        if (!list->sequence()) return no_payload();
        is_there = true;
        for (const YamlValue& value : *list->sequence()) {
            auto item = scalar_text(value);
            if (!item) return no_payload();
            if (!trim(*item).empty()) entries.add(trim(*item));
        }
    }
    if (!is_there) return no_payload();
    return entries;
}

Result<TextList> read_yaml(std::string_view text) {
    auto list = find_list(text);
    if (!list) return read_document(text);
    TextList entries;
    for (std::string_view line : Split(*list, '\n'))
        if (auto item = read_item(line); item && !item->empty()) entries.add(*item);
    if (!entries.empty()) return entries;
    return read_document(text).value_or(TextList());
}

std::string_view first_significant_line(std::string_view text) {
    for (std::string_view line : Split(text, '\n')) {
        line = clean(line);
        if (!line.empty() && !is_comment(line) && !line.starts_with("---")) return line;
    }
    return {};
}

}  // namespace

Result<RuleSetPayload> read_rule_set_payload(std::string_view bytes,
                                             std::optional<RuleSetFormat> format) {
    if (format == RuleSetFormat::Ors || (!format && is_compact(bytes)))
        return RuleSetPayload{RuleSetFormat::Ors};
    const std::string text = repair_utf8(std::string(bytes));
    if (format == RuleSetFormat::Yaml) {
        auto entries = read_yaml(text);
        if (!entries) return no_payload();
        return RuleSetPayload{*format, std::move(*entries)};
    }
    // Networks that want a login first answer every request with a page of theirs.
    std::string_view first = first_significant_line(text);
    if (first.starts_with('<')) return fail(ErrorKind::InvalidData, "invalid format");
    if (format) return RuleSetPayload{*format, read_text(text, *format)};

    bool looks_like_yaml = first.starts_with('{') || first.contains(": ") ||
                           (first.ends_with(':') && !first.contains("::"));
    if (looks_like_yaml || find_list(text)) {
        auto entries = read_yaml(text);
        if (entries) return RuleSetPayload{RuleSetFormat::Yaml, std::move(*entries)};
        if (entries.error().kind == ErrorKind::NotFound) return fail(entries.error());
    }
    return RuleSetPayload{RuleSetFormat::Text, read_text(text, RuleSetFormat::Text)};
}

}  // namespace torvale
