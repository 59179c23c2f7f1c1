/*
 * Scans a JSON text in place, with at_ as the cursor that all methods share. Each value is
 * recognised by its first character, taken by the scanner for its kind and, where a number or an
 * escape calls for it, converted. Arrays and objects keep only a remaining depth and a flag for
 * the first element, so the caller must take each element between the calls that ask for the next.
 * The first failure stores its message and empties the text, after which every scanner finds the
 * end. Callers can thus go on unharmed until they ask for the error.
 */
#include "json/reader.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>

#include "base/character.h"
#include "base/utf8.h"

namespace torvale::json {
namespace {

std::string_view name_of(Kind kind) {
    switch (kind) {
        case Kind::None:
            return "nothing";
        case Kind::Null:
            return "null";
        case Kind::Boolean:
            return "a boolean";
        case Kind::Number:
            return "an integer";
        case Kind::String:
            return "a string";
        case Kind::Array:
            return "a sequence";
        case Kind::Object:
            return "a map";
    }
    return "";
}

bool is_plain(char c) {  // stands for itself in a string
    // The cast keeps bytes from 0x80 up, which are negative where char is signed, from counting as
    // control characters.
    return uint8_t(c) >= 0x20 && c != '"' && c != '\\';
}

}  // namespace

// Takes white space only, and judges by one character: "nul" is Null here and fails later in
// take_word().
Kind Reader::peek() {
    switch (next_char()) {
        case 'n':
            return Kind::Null;
        case 't':
        case 'f':
            return Kind::Boolean;
        case '"':
            return Kind::String;
        case '[':
            return Kind::Array;
        case '{':
            return Kind::Object;
        case '-':
        case '0' ... '9':
            return Kind::Number;
        default:
            return Kind::None;
    }
}

bool Reader::boolean() {
    if (peek() != Kind::Boolean) return refuse("a boolean"), false;
    bool value = text_[at_] == 't';
    take_word(value ? "true" : "false");
    return value;
}

// True means that a null was begun. A misspelt one also gives true, with the error kept in the
// reader.
bool Reader::take_null() {
    if (peek() != Kind::Null) return false;
    take_word("null");
    return true;
}

void Reader::take_word(std::string_view word) {
    // Only the beginning is compared. In "nullx" the x is left for whoever looks for a comma, a
    // bracket or the end.
    if (!text_.substr(at_).starts_with(word)) return fail_here("expected a value");
    at_ += word.size();
}

// Checks the grammar without converting, and expects the cursor on the first character. `whole`
// becomes false with a fraction or an exponent, so 1e2 is not whole.
std::string_view Reader::number_text(bool& whole) {
    size_t start = at_;
    auto digits = [&] {
        size_t before = at_;
        while (at_ < text_.size() && is_digit(text_[at_]))
            ++at_;
        return at_ - before;
    };
    auto take = [&](std::string_view any) {
        bool found = at_ < text_.size() && any.contains(text_[at_]);
        at_ += found;
        return found;
    };
    take("-");
    bool led_by_zero = at_ < text_.size() && text_[at_] == '0';
    size_t count = digits();
    // A leading zero must be the only digit: "01" counts two and is invalid, while "0.5" counts
    // one before the point.
    bool valid = led_by_zero ? count == 1 : count > 0;
    whole = true;
    if (valid && take(".")) valid = digits() > 0, whole = false;
    if (valid && take("eE")) take("+-"), valid = digits() > 0, whole = false;
    if (!valid) return fail_here("invalid number"), "";
    return text_.substr(start, at_ - start);
}

Number Reader::number() {
    if (peek() != Kind::Number) return refuse("a number"), 0;
    bool whole;
    std::string_view text = number_text(whole);
    auto reads = [&](auto& value) {
        return std::from_chars(text.begin(), text.end(), value).ec == std::errc{};
    };
    int64_t integer;
    uint64_t large;
    double real = 0;
    // "-0" goes to the double, as an integer would lose the sign. Whole numbers too large even for
    // uint64_t also end up there.
    if (whole && text != "-0") {
        if (reads(integer)) return integer;
        if (reads(large)) return large;
    }
    if (!reads(real)) fail("number out of range");
    return real;
}

double Reader::real() {
    return std::visit([](auto value) { return double(value); }, number());
}

// Reads the magnitude apart from the sign, so that one uint64_t serves all integer types.
// integer() casts the result back to its own type.
uint64_t Reader::integer_within(int64_t lowest, uint64_t highest) {
    auto expected = [&] {
        // Derives the name of the type from its limits: 65535 has 16 significant bits and gives
        // u16, while 127 has 7 and one more for the sign, giving i8.
        int bits = 64 - std::countl_zero(highest) + (lowest < 0);
        return fmt::format("{}{}", lowest < 0 ? 'i' : 'u', bits);
    };
    if (peek() != Kind::Number) return refuse(expected()), 0;
    bool whole;
    std::string_view text = number_text(whole);
    if (failed()) return 0;
    if (!whole) return fail("invalid type: a fraction, expected " + expected()), 0;

    bool negative = text.starts_with('-');
    uint64_t value = 0;
    auto error = std::from_chars(text.begin() + negative, text.end(), value).ec;
    // For int8_t the bound below zero is 128. For unsigned types it is 0, so -1 is refused but -0
    // is read as 0.
    uint64_t bound = negative ? -uint64_t(lowest) : highest;
    if (error != std::errc{} || value > bound)
        return fail(fmt::format("invalid value: integer {}, expected {}", text, expected())), 0;
    // The negation wraps around: -5 becomes 2^64 - 5, which the cast in integer() turns into -5
    // again.
    return negative ? -value : value;
}

// Without escapes the result is a view of the input itself. With them it is a view of scratch_,
// which the next string with escapes overwrites, even one that is merely skipped.
std::string_view Reader::string(std::string_view expected) {
    if (peek() != Kind::String) return refuse(expected), "";
    size_t start = ++at_, done = start;  // what lies before `done` is in scratch_
    while (true) {
        while (at_ < text_.size() && is_plain(text_[at_]))
            ++at_;
        if (at_ == text_.size()) return fail_here("unfinished string"), "";
        if (text_[at_] == '"') break;
        if (text_[at_] != '\\') return fail_here("control character in a string"), "";
        // Only at the first escape is `done` still at the start, so this drops the text of an
        // earlier string once.
        if (done == start) scratch_.clear();
        scratch_.append(text_, done, at_ - done);
        if (!take_escape()) return fail_here("invalid escape"), "";
        done = at_;
    }
    std::string_view written = text_.substr(start, at_ - start);
    if (done != start) scratch_.append(text_, done, at_ - done);
    ++at_;
    // Checking the text as written is enough, since take_escape() accepts surrogates only in
    // proper pairs.
    if (!is_utf8(written)) return fail("invalid UTF-8 in a string"), "";
    return done == start ? written : scratch_;
}

// Takes what begins with a backslash and adds its meaning to scratch_.
bool Reader::take_escape() {
    // The two strings match by position: 'n' and the newline are both at index 5.
    static constexpr std::string_view kLetters = "\"\\/bfnrt", kMeanings = "\"\\/\b\f\n\r\t";
    if (++at_ == text_.size()) return false;
    if (size_t letter = kLetters.find(text_[at_]); letter != kLetters.npos) {
        scratch_ += kMeanings[letter];
        ++at_;
        return true;
    }
    std::optional<uint32_t> unit = take_hex();
    if (!unit) return false;
    char32_t code = *unit;
    if (code >= 0xD800 && code < 0xE000) {  // half of a surrogate pair
        // The first half must lie below 0xDC00 and be followed directly by another escape.
        if (code >= 0xDC00 || at_ == text_.size() || text_[at_++] != '\\') return false;
        unit = take_hex();
        if (!unit || *unit < 0xDC00 || *unit >= 0xE000) return false;
        code = 0x10000 + ((code - 0xD800) << 10) + (*unit - 0xDC00);
    }
    append_utf8(scratch_, code);
    return true;
}

std::optional<uint32_t> Reader::take_hex() {
    std::string_view digits = text_.substr(at_).substr(0, 5);
    if (digits.size() < 5 || digits[0] != 'u') return {};
    uint32_t value = 0;
    // All four digits must be used up; at "u12" followed by other characters the conversion stops
    // early.
    if (std::from_chars(digits.begin() + 1, digits.end(), value, 16).ptr != digits.end()) return {};
    at_ += digits.size();
    return value;
}

void Reader::begin(char open, std::string_view expected) {
    if (next_char() != open) return refuse(expected);
    // depth_ is what remains of the allowance. next_element() gives one level back at the closing
    // bracket.
    if (depth_ == 0) return fail_here("nested too deep");
    --depth_;
    ++at_;
    first_ = true;
}

void Reader::begin_object(std::string_view expected) {
    begin('{', expected);
}

void Reader::begin_array(std::string_view expected) {
    begin('[', expected);
}

// Takes the comma before the next element or the bracket after the last.
bool Reader::next_element(char close, std::string_view missing) {
    char c = next_char();
    if (failed()) return false;
    if (c == close) {
        ++at_;
        ++depth_;
        // After an empty inner array the flag would still be set, and the outer one would accept
        // its next element without a comma, as in [[] 1].
        first_ = false;
        return false;
    }
    // In [,1] no comma is expected yet, so it stays and is refused as a value. In [1,] the comma
    // is taken and the bracket is refused instead.
    if (!std::exchange(first_, false)) {
        if (c != ',') return fail_here(missing), false;
        ++at_;
    }
    return true;
}

std::optional<std::string_view> Reader::next_key() {
    if (!next_element('}', "expected a comma or the end of the object")) return {};
    if (next_char() != '"') return fail_here("expected a key"), std::nullopt;
    // If the key is faulty, the text is already emptied, so the test for the colon fails and ends
    // the caller's loop.
    std::string_view key = string();
    if (next_char() != ':') return fail_here("expected a colon"), std::nullopt;
    ++at_;
    return key;
}

bool Reader::next_item() {
    return next_element(']', "expected a comma or the end of the array");
}

// Checks as strictly as reading does, except that numbers are not converted: 1e999 passes here but
// is out of range in number(). The recursion is bounded by depth_.
void Reader::skip() {
    switch (peek()) {
        case Kind::None:
            return fail_here("expected a value");
        case Kind::Null:
            return take_word("null");
        case Kind::Boolean:
            return void(boolean());
        case Kind::String:
            return void(string());
        case Kind::Number: {
            bool whole;
            return void(number_text(whole));
        }
        case Kind::Array:
            begin_array();
            while (next_item())
                skip();
            return;
        case Kind::Object:
            begin_object();
            while (next_key())
                skip();
    }
}

std::string_view Reader::raw() {
    next_char();
    size_t start = at_;
    skip();
    // After a failure the text is empty, and substr() would throw for a start beyond its end.
    return failed() ? "" : text_.substr(start, at_ - start);
}

void Reader::refuse(std::string_view expected) {
    Kind found = peek();
    if (found == Kind::None) return fail_here("expected a value");
    std::string_view name = name_of(found);
    if (found == Kind::Array || found == Kind::Object)
        ++at_;
    else if (raw().find_first_of(".eE") != std::string_view::npos && found == Kind::Number)
        name = "a fraction";
    fail(fmt::format("invalid type: {}, expected {}", name, expected));
}

// Stays on the character it returns. A zero byte in the text also gives 0, so finish() compares
// at_ with the length instead.
char Reader::next_char() {
    for (; at_ < text_.size(); ++at_)
        if (char c = text_[at_]; c != ' ' && c != '\n' && c != '\r' && c != '\t') return c;
    return 0;
}

// The character at hand is the fault, so it counts as read.
void Reader::fail_here(std::string_view message) {
    if (failed()) return;
    bool at_end = at_ >= text_.size();
    at_ += !at_end;
    fail(at_end ? "unexpected end" : message);
}

void Reader::fail(std::string_view message) {
    if (failed()) return;
    std::string_view read = text_.substr(0, at_);
    size_t line = 1 + std::count(read.begin(), read.end(), '\n');
    // Where there is no newline, rfind() gives npos and adding 1 wraps to 0, so the column counts
    // from the start of the text. It counts bytes, not characters.
    size_t column = read.size() - (read.rfind('\n') + 1);
    error_ = fmt::format("{} at line {} column {}", message, line, std::max<size_t>(column, 1));
    // This makes the failure final: next_char() now gives 0 and peek() None. Views handed out
    // earlier still point into the caller's text.
    text_ = {};
    at_ = 0;
}

Result<> Reader::finish() {
    next_char();
    if (at_ < text_.size()) fail_here("trailing characters");
    if (failed()) return torvale::fail(ErrorKind::InvalidData, error_);
    return {};
}

}  // namespace torvale::json
