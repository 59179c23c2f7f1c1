#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "async/task.h"
#include "base/error.h"
#include "probe/web.h"

namespace torvale {

// Whether an address stands in the text that can be somebody's on the internet.
bool tells_public_address(std::string_view text);

struct AddressPage {
    std::string url;
    WebAnswer answer;
};

// Asks pages that tell their visitor's address, in their order, and gives the first that does. The
// next one is asked as soon as one has failed, or when none has answered for a while.
Task<Result<AddressPage>> find_outbound_address(std::vector<std::string> urls, AskWeb ask);

}  // namespace torvale
