#pragma once

#include <concepts>
#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "base/error.h"

namespace torvale::json {

enum class Kind : uint8_t { None, Null, Boolean, Number, String, Array, Object };

using Number = std::variant<int64_t, uint64_t, double>;  // uint64_t only where int64_t ends

// Reads one JSON text from front to back, value by value, without building a tree. The first error
// is kept with its line and column, and ends everything: from then on no call finds anything, so
// that a caller need only ask finish() or failed() at the end.
class Reader {
  public:
    static constexpr int kDepth = 127;  // the nesting of arrays and objects that is still read

    explicit Reader(std::string_view text, int depth = kDepth) : text_(text), depth_(depth) {}

    Kind peek();  // what comes next; None when it is no value

    // Each takes the next value, which must be of its kind. A returned text lives until the next
    // call.
    bool boolean();
    Number number();
    double real();
    std::string_view string(std::string_view expected = "a string");
    template <std::integral T>
    T integer() {
        using Limits = std::numeric_limits<T>;
        return T(integer_within(int64_t(Limits::min()), uint64_t(Limits::max())));
    }

    // `reader.begin_object(); while (auto key = reader.next_key()) ...` with one value taken for
    // each key; arrays likewise. `expected` says in an error what the value should have been.
    void begin_object(std::string_view expected = "a map");
    std::optional<std::string_view> next_key();
    void begin_array(std::string_view expected = "a sequence");
    bool next_item();

    bool take_null();        // whether the next value is null, which is then taken
    std::string_view raw();  // takes any value; its text as written
    void skip();

    // Reports the next value, of whatever kind, as one that can't stand here.
    void refuse(std::string_view expected);
    void fail(std::string_view message);
    bool failed() const { return !error_.empty(); }
    Result<> finish();  // nothing but white space may follow

  private:
    char next_char();  // beyond white space; 0 at the end
    void fail_here(std::string_view message);
    bool next_element(char close, std::string_view missing);
    void begin(char open, std::string_view expected);
    void take_word(std::string_view word);
    std::string_view number_text(bool& whole);
    uint64_t integer_within(int64_t lowest, uint64_t highest);
    bool take_escape();
    std::optional<uint32_t> take_hex();

    std::string_view text_;
    size_t at_ = 0;
    int depth_;
    bool first_ = false;   // an array or object has just been opened
    std::string scratch_;  // the last text that had escapes
    std::string error_;
};

}  // namespace torvale::json
