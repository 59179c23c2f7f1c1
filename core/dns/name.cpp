#include "dns/name.h"

#include <fmt/format.h>

#include <cstdint>

#include "base/ascii_domain.h"
#include "base/character.h"
#include "base/text.h"

namespace torvale::dns {
namespace {

constexpr size_t kLongestLabel = 63;

// The byte at the front of the text, without its escape.
std::optional<char> take_byte(std::string_view& text) {
    char byte = text[0];
    size_t size = 1;
    if (byte == '\\') {
        if (text.size() < 2) return {};
        byte = text[1];
        size = 2;
        if (is_digit(byte)) {
            if (text.size() < 4 || !is_digit(text[2]) || !is_digit(text[3])) return {};
            const int value = (text[1] - '0') * 100 + (text[2] - '0') * 10 + (text[3] - '0');
            if (value > 255) return {};
            byte = static_cast<char>(value);
            size = 4;
        }
    }
    text.remove_prefix(size);
    return byte;
}

}  // namespace

std::optional<Name> Name::parse(std::string_view text) {
    if (text.empty() || text == ".") return Name();
    const std::string known = to_ascii_labels(text);
    text = known;
    std::string wire;
    while (!text.empty()) {
        const size_t start = wire.size();
        wire.push_back(0);
        while (!text.empty() && text[0] != '.') {
            const auto byte = take_byte(text);
            if (!byte) return {};
            wire.push_back(*byte);
        }
        const size_t size = wire.size() - start - 1;
        if (size == 0 || size > kLongestLabel || wire.size() >= kLongest) return {};
        wire[start] = static_cast<char>(size);
        if (!text.empty()) text.remove_prefix(1);
    }
    wire.push_back(0);
    return Name(std::move(wire));
}

std::string Name::text() const {
    std::string text;
    for (size_t at = 0; wire_[at] != 0;) {
        const auto size = static_cast<uint8_t>(wire_[at]);
        if (at) text.push_back('.');
        append_escaped(text, std::string_view(wire_).substr(at + 1, size), " .\\");
        at += size_t{1} + size;
    }
    return text;
}

// Lengths of labels are no letters, so that both names can be compared whole.
bool Name::operator==(const Name& other) const {
    return equal_ignoring_case(wire_, other.wire_);
}

void append_escaped(std::string& text, std::string_view bytes, std::string_view special) {
    for (const char c : bytes) {
        if (c < ' ' || c > '~') {
            text += fmt::format("\\{:03}", static_cast<uint8_t>(c));
            continue;
        }
        if (special.find(c) != special.npos) text.push_back('\\');
        text.push_back(c);
    }
}

}  // namespace torvale::dns
