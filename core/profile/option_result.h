#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <type_traits>
#include <vector>

#include "base/error.h"
#include "options/section_reader.h"
#include "yaml/document.h"

namespace torvale {

// Runs code that reads a profile and throws what is wrong with it. The cause of the error is a
// `TextFault`.
template <class F>
Result<std::invoke_result_t<F>> catch_option_error(F&& read) {
    try {
        return read();
    } catch (const OptionError& error) {
        return fail(
            Error(ErrorKind::InvalidData, std::make_shared<TextFault>(error.message, error.line)));
    }
}

inline std::optional<uint32_t> line_at(const std::vector<uint32_t>& lines, size_t item) {
    if (item >= lines.size()) return {};
    return lines[item];
}

// Runs code about one item of a list, whose faults get the item's line.
template <class F>
std::invoke_result_t<F> at_line(const std::vector<uint32_t>& lines, size_t item, F&& read) {
    try {
        return read();
    } catch (OptionError& error) {
        if (!error.line) error.line = line_at(lines, item);
        throw;
    }
}

}  // namespace torvale
