#pragma once

#include <string>
#include <utility>

#include "async/runtime.h"
#include "json/json.h"

namespace torvale::json {

// Reads a text as JSON; a long one on another thread, for the loop not to stand still.
template <class T>
Task<Result<T>> read_aside(std::string text) {
    constexpr size_t kLong = 256 << 10;
    if (text.size() < kLong) co_return read<T>(text);
    co_return co_await run_blocking([text = std::move(text)] { return read<T>(text); });
}

}  // namespace torvale::json
