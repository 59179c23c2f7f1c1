#pragma once

#include <string_view>

namespace torvale {

struct HelloLayout;

// A browser whose hello the core imitates.
struct HelloProfile {
    std::string_view name;
    std::string_view approximation;  // how the hello that is sent differs; empty: it doesn't
    bool post_quantum = false;
    const HelloLayout* layout = nullptr;  // for our own hellos; null: it knows no TLS 1.3
};

// Null for the library's own hello: no name, "none", and names that nobody knows, with a word in
// the log. "random" is one browser for the whole life of the process.
const HelloProfile* find_hello(std::string_view name);

}  // namespace torvale
