#pragma once

#include <sys/types.h>

#include <span>
#include <string>
#include <variant>

#include "base/error.h"

namespace torvale {

struct InstallCommand {
    pid_t owner_process;
};
struct UninstallCommand {};
struct ServeCommand {
    uid_t owner;
};
using Command = std::variant<InstallCommand, UninstallCommand, ServeCommand>;

Result<Command> read_command_line(std::span<const std::string> arguments);

// The failure with everything behind it, from the outermost step to the innermost cause.
std::string report(const Error& error);

}  // namespace torvale
