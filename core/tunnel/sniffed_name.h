#pragma once

#include <cstddef>
#include <string>
#include <variant>

namespace torvale {

// What the first bytes of a connection say about the host that the client means: its name, nothing,
// or that it takes more bytes to tell.
struct NoName {};
struct NeedMore {
    size_t bytes;  // ask again with at least so many in all
};
using SniffedName = std::variant<std::string, NoName, NeedMore>;

}  // namespace torvale
