#pragma once

#include <map>
#include <optional>
#include <string>

#include "mitm/modules/arguments.h"
#include "mitm/modules/tokens.h"
#include "mitm/rules/records.h"

namespace torvale::mitm {

// What a statement tests before it does anything, as patterns for the URL and the heads.
struct Condition {
    struct Capture {
        bool is_of_url = false;  // and the URL's pattern is nothing but this test
        size_t group_count = 0;
    };

    std::string url = "^";
    HeadPatterns heads;
    bool tests_url = false;
    bool has_single_url_test = false;
    std::map<std::string, Capture, std::less<>> captures;  // by the names given with `as`
};

// Tests of arguments are decided at once. Absent: the condition never holds.
Taken<std::optional<Condition>> read_condition(Tokens& tokens, const Arguments& arguments,
                                               Phase phase);

}  // namespace torvale::mitm
