#pragma once

#include <optional>
#include <string>

#include "account/account.h"
#include "async/task.h"
#include "kit/layers/floats.h"

namespace torvale {

// Lets the user solve a puzzle in a dialog, by pointer or keys, and gives the ticket that the
// service has for it. Nothing: he has closed it.
Task<std::optional<std::string>> check_person(Floats* floats, Account* account,
                                              CheckPurpose purpose);

}  // namespace torvale
