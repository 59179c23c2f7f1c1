#pragma once

#include <functional>
#include <memory>
#include <string>

#include "async/task.h"
#include "base/error.h"
#include "helper/client.h"

namespace torvale {

// Gives the next core the rights for the network device, by installing the helper service if need
// be. The system asks the user for that; when he agrees and it fails all the same, `explain` is
// told what he can do. For `Tunnel::Parts::ask_for_rights`.
std::function<Task<Result<>>()> rights_by_helper(std::shared_ptr<HelperClient> helper,
                                                 std::function<void(std::string)> explain);

}  // namespace torvale
