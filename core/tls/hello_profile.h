#pragma once

#include <string_view>

namespace torvale {

// A browser whose hello the core imitates.
struct HelloProfile {
    std::string_view name;
    std::string_view approximation;  // how the hello that is sent differs; empty: it doesn't
    bool post_quantum = false;
};

// Null for the library's own hello: no name, "none", and names that nobody knows, with a word in
// the log. "random" is one browser for the whole life of the process.
const HelloProfile* find_hello(std::string_view name);

}  // namespace torvale
