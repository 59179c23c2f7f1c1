#pragma once

#include <span>
#include <string_view>

#include "base/error.h"
#include "base/utf8.h"
#include "regex/pattern.h"

namespace torvale {

// A text to search, and what is found out about it only once, however often it is searched.
struct Subject {
    Subject(std::string_view subject) : text(subject), is_utf8(torvale::is_utf8(subject)) {}

    std::string_view text;
    bool is_utf8;
};

// One of the libraries that search for a compiled pattern.
class RegexEngine {
  public:
    virtual ~RegexEngine() = default;

    // Looks for the first match from `start` on. `groups` then has the whole match and as many
    // groups as it has room for; one that took no part has no data.
    virtual Result<bool> search(const Subject& subject, size_t start,
                                std::span<std::string_view> groups) const = 0;

    virtual size_t group_count() const = 0;
    virtual int find_group(const std::string& name) const = 0;  // 0 when there is none
};

// Takes time in proportion to the text, but lacks look-around and back references, and knows \w and
// its like only for ASCII.
Result<std::shared_ptr<const RegexEngine>> compile_linear(std::string_view pattern,
                                                          Letters letters);

// Whether repetitions make so much of the pattern that it isn't for that library, which would take
// seconds and megabytes for a line of text.
bool grows_large(std::string_view pattern);

// Knows everything, tries everything, and is stopped when that takes too long.
Result<std::shared_ptr<const RegexEngine>> compile_backtracking(std::string_view pattern,
                                                                Letters letters);

}  // namespace torvale
