#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "mitm/modules/builder.h"
#include "mitm/modules/rule_lines.h"

// Lines of the format whose sections are called rewrite_local, filter_local and task_local. They
// can stand outside any section, and are told apart by what they look like.
namespace torvale::mitm {

enum class LocalLine : uint8_t { Setting, Filter, Task, Rewrite };

std::optional<LocalLine> classify_local_line(std::string_view line);

Taken<> read_local_line(ModuleBuilder& module, RuleReader& rules, LocalLine kind,
                        std::string_view line, uint32_t number);

}  // namespace torvale::mitm
