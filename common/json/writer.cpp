#include "json/writer.h"

#include <fmt/format.h>

#include <array>
#include <charconv>
#include <cmath>

#include "base/utf8.h"

namespace torvale::json {
namespace {

// How each byte stands in a string: 0 as it is, 'u' as a number, else behind a backslash.
constexpr std::array<char, 256> kEscapes = [] {
    std::array<char, 256> escapes{};
    for (int c = 0; c < 0x20; ++c)
        escapes[c] = 'u';
    escapes['"'] = '"';
    escapes['\\'] = '\\';
    escapes['\b'] = 'b';
    escapes['\f'] = 'f';
    escapes['\n'] = 'n';
    escapes['\r'] = 'r';
    escapes['\t'] = 't';
    return escapes;
}();

}  // namespace

void Writer::quoted(std::string_view text) {
    if (!is_utf8(text)) return quoted(repair_utf8(std::string(text)));
    add("\"");
    size_t done = 0;
    for (size_t at = 0; at < text.size(); ++at) {
        uint8_t byte = text[at];
        char escape = kEscapes[byte];
        if (!escape) continue;
        add(text.substr(done, at - done));
        done = at + 1;
        if (escape == 'u')
            add(fmt::format("\\u{:04x}", byte));
        else
            add(std::string{'\\', escape});
    }
    add(text.substr(done));
    add("\"");
}

void Writer::string(std::string_view text) {
    separate();
    quoted(text);
    comma_ = true;
}

void Writer::key(std::string_view name) {
    separate();
    quoted(name);
    add(":");
    comma_ = false;
}

void Writer::signed_integer(int64_t value) {
    token(fmt::format_int(value).c_str());
}

void Writer::unsigned_integer(uint64_t value) {
    fmt::format_int digits(value);
    token({digits.data(), digits.size()});
}

// The shortest digits that read back as the same number; whole ones keep a fraction, so that they
// read back as the same kind too.
void Writer::real(double value) {
    if (!std::isfinite(value)) return null();
    char text[32];
    char* end = std::to_chars(text, text + sizeof(text), value).ptr;
    if (std::string_view(text, end).find_first_of(".e") == std::string_view::npos) {
        *end++ = '.';
        *end++ = '0';
    }
    token({text, end});
}

}  // namespace torvale::json
