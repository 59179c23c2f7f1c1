#include "yaml/emitter.h"

#include <fmt/format.h>
#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include "base/text.h"
#include "yaml/scalar.h"

namespace torvale {
namespace {

constexpr size_t kLongestPlainKey = 1023;  // parsers look no further for the colon

bool is_letter_or_digit(UChar32 c) {
    return u_isUAlphabetic(c) || (U_GET_GC_MASK(c) & U_GC_N_MASK) != 0;
}

bool is_line_break(UChar32 c) {
    return c == '\n' || c == '\r' || c == 0x85 || c == 0x2028 || c == 0x2029;
}

template <class Visit>
void for_each_character(std::string_view text, Visit&& visit) {
    const auto length = static_cast<int32_t>(text.size());
    for (int32_t at = 0; at < length;) {
        const int32_t begin = at;
        UChar32 c;
        U8_NEXT_OR_FFFD(text.data(), at, length, c);
        visit(c, text.substr(static_cast<size_t>(begin), static_cast<size_t>(at - begin)));
    }
}

// Other readers take these for flags or merge keys.
bool is_special_word(std::string_view text) {
    for (std::string_view word : {"y", "n", "yes", "no", "on", "off", "<<"})
        if (equal_ignoring_case(word, text)) return true;
    return false;
}

bool can_stand_plain(std::string_view text) {
    if (text.empty() || text.ends_with(' ') || text.ends_with(':') || text.contains(": ") ||
        text.contains(" #") || (text.starts_with('.') && text != ".") ||
        resolve_plain_scalar(text) || is_special_word(text))
        return false;
    bool is_plain = true;
    for_each_character(text, [&](UChar32 c, std::string_view bytes) {
        const bool is_first = bytes.data() == text.data();
        const std::string_view others = is_first ? "./_" : " ()*+,-./:=@_";
        if (!is_letter_or_digit(c) && (bytes.size() > 1 || !others.contains(bytes[0])))
            is_plain = false;
    });
    return is_plain;
}

std::string escape(UChar32 c) {
    constexpr std::pair<UChar32, std::string_view> kNamed[] = {
        {0, "\\0"},     {7, "\\a"},    {8, "\\b"},    {'\t', "\\t"},   {'\n', "\\n"},
        {11, "\\v"},    {12, "\\f"},   {'\r', "\\r"}, {27, "\\e"},     {'"', "\\\""},
        {'\\', "\\\\"}, {0x85, "\\N"}, {0xA0, "\\_"}, {0x2028, "\\L"}, {0x2029, "\\P"}};
    for (const auto& [character, name] : kNamed)
        if (character == c) return std::string(name);
    if (c < 0x20 || (c >= 0x7F && c < 0xA0)) return fmt::format("\\x{:02x}", c);
    if (c == 0xFFFE || c == 0xFFFF) return fmt::format("\\u{:04x}", c);
    return {};
}

std::string write_text(std::string_view text) {
    if (can_stand_plain(text)) return std::string(text);
    std::string quoted = "\"";
    for_each_character(text, [&](UChar32 c, std::string_view bytes) {
        const std::string escaped = escape(c);
        quoted += escaped.empty() ? bytes : escaped;
    });
    return quoted + "\"";
}

std::string write_scalar(const YamlValue& value) {
    if (value.is_null()) return "null";
    if (auto* text = value.text()) return write_text(*text);
    std::string written = *scalar_text(value);
    if (std::holds_alternative<double>(value.content()) && !written.contains('.')) written += ".0";
    return written;
}

class Emitter {
  public:
    // What stands before a value on its line decides where the value can begin.
    enum class After : uint8_t { Nothing, Key, Dash };

    void write_mapping(const YamlMapping& mapping, size_t depth, After after) {
        if (mapping.empty()) {
            if (after != After::Nothing) end_line(after, "{}");
            return;
        }
        if (after == After::Key) out_ += '\n';
        if (after != After::Nothing) ++depth;
        bool is_on_line = after == After::Dash;
        for (const auto& [key, value] : mapping) {
            if (!is_on_line) indent(depth);
            is_on_line = false;
            write_key(key, depth);
            write_value(value, depth, After::Key);
        }
    }

    std::string take() { return std::move(out_); }

  private:
    void indent(size_t depth) { out_.append(2 * depth, ' '); }

    void end_line(After after, std::string_view text) {
        if (after == After::Key) out_ += ' ';
        out_.append(text).push_back('\n');
    }

    void write_key(std::string_view key, size_t depth) {
        const std::string written = write_text(key);
        bool has_break = false;
        for_each_character(key,
                           [&](UChar32 c, std::string_view) { has_break |= is_line_break(c); });
        if (has_break || written.size() > kLongestPlainKey) {
            out_.append("? ").append(written).push_back('\n');
            indent(depth);
        } else {
            out_ += written;
        }
        out_ += ':';
    }

    void write_value(const YamlValue& value, size_t depth, After after) {
        if (auto* mapping = value.mapping()) return write_mapping(*mapping, depth, after);
        auto* items = value.sequence();
        if (!items) return end_line(after, write_scalar(value));
        if (items->empty()) return end_line(after, "[]");
        if (after == After::Key) out_ += '\n';
        bool is_on_line = after == After::Dash;
        for (const YamlValue& item : *items) {
            if (!is_on_line) indent(depth + 1);
            is_on_line = false;
            out_ += "- ";
            write_value(item, depth + 1, After::Dash);
        }
    }

    std::string out_;
};

}  // namespace

std::string write_yaml(const YamlMapping& root) {
    Emitter emitter;
    emitter.write_mapping(root, 0, Emitter::After::Nothing);
    return emitter.take();
}

}  // namespace torvale
