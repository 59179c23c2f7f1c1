#pragma once

#include <string>

#include "base/error.h"

namespace torvale {

// Gives systemd a command, and returns when it has been carried out. The error says what systemd
// had against it. Not for texts of strangers: a shell reads the command.
Result<> systemctl(const std::string& command);

}  // namespace torvale
