#pragma once

#include <string_view>

#include "platform/home.h"

namespace torvale {

// Puts what a file held beside it, once under a name of its own, before a new one takes its place:
// somebody may still get out of it what the program can't read. Logs where it lies. Blocks.
void keep_damaged(const Home& home, const char* file, std::string_view content);

}  // namespace torvale
