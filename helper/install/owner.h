#pragma once

#include <sys/types.h>

#include <optional>
#include <string_view>

#include "base/error.h"

namespace torvale {

// The service works for people: neither for root nor for the accounts of programs.
bool is_person(uid_t user);
std::optional<uid_t> read_person(std::string_view digits);

Result<uid_t> user_of_process(pid_t process);

}  // namespace torvale
