#include "base/utf8.h"

#include <unicode/locid.h>
#include <unicode/unistr.h>
#include <unicode/utf8.h>

#include <cstdint>
#include <cstring>
#include <utility>

#include "base/text.h"

namespace torvale {
namespace {

struct Sequence {
    size_t length;  // at least 1
    bool valid;     // else `length` bytes form the beginning of a character, or no such beginning
};

// `bytes` isn't empty.
Sequence read_sequence(std::string_view bytes) {
    auto at = [&](size_t i) { return static_cast<uint8_t>(bytes[i]); };
    const uint8_t first = at(0);
    if (first < 0x80) return {1, true};
    if (first < 0xc2 || first > 0xf4) return {1, false};
    const size_t length = first < 0xe0 ? 2 : first < 0xf0 ? 3 : 4;

    // The second byte's range keeps out overlong forms, surrogates and all beyond U+10FFFF.
    const uint8_t low = first == 0xe0 ? 0xa0 : first == 0xf0 ? 0x90 : 0x80;
    const uint8_t high = first == 0xed ? 0x9f : first == 0xf4 ? 0x8f : 0xbf;
    if (bytes.size() < 2 || at(1) < low || at(1) > high) return {1, false};
    for (size_t i = 2; i < length; ++i)
        if (i == bytes.size() || (at(i) & 0xc0) != 0x80) return {i, false};
    return {length, true};
}

}  // namespace

size_t valid_utf8_length(std::string_view bytes) {
    size_t done = 0;
    while (done < bytes.size()) {
        uint64_t eight;
        if (bytes.size() - done >= sizeof eight) {
            std::memcpy(&eight, bytes.data() + done, sizeof eight);
            if ((eight & 0x8080808080808080) == 0) {
                done += sizeof eight;
                continue;
            }
        }
        const Sequence next = read_sequence(bytes.substr(done));
        if (!next.valid) break;
        done += next.length;
    }
    return done;
}

std::string repair_utf8(std::string bytes) {
    size_t valid = valid_utf8_length(bytes);
    if (valid == bytes.size()) return bytes;
    std::string repaired;
    std::string_view rest = bytes;
    while (true) {
        repaired += rest.substr(0, valid);
        rest.remove_prefix(valid);
        if (rest.empty()) return repaired;
        repaired += "\uFFFD";
        rest.remove_prefix(read_sequence(rest).length);
        valid = valid_utf8_length(rest);
    }
}

void append_utf8(std::string& text, char32_t character) {
    char bytes[U8_MAX_LENGTH];
    size_t length = 0;
    U8_APPEND_UNSAFE(bytes, length, character);
    text.append(bytes, length);
}

std::string to_lower_utf8(std::string_view text) {
    if (is_ascii(text)) return to_lower(text);
    icu::StringPiece bytes(text.data(), static_cast<int32_t>(text.size()));
    std::string lower;
    icu::UnicodeString::fromUTF8(bytes).toLower(icu::Locale::getRoot()).toUTF8String(lower);
    return lower;
}

}  // namespace torvale
