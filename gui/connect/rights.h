#pragma once

#include <functional>
#include <memory>
#include <string>

#include "async/task.h"
#include "base/error.h"
#include "helper/client.h"

namespace torvale {

// There is no pkexec, or nothing on the desktop that shows its question, so the user never saw one.
struct NobodyAsks : ErrorCause {
    std::string text() const override { return "nothing here asks for an administrator's word"; }
};

// Gives the next core the rights for the network device, by installing the helper service if need
// be. The system asks the user for that; when he agrees and it fails all the same, `explain` is
// told what he can do. For `Tunnel::Parts::ask_for_rights`.
std::function<Task<Result<>>()> rights_by_helper(std::shared_ptr<HelperClient> helper,
                                                 std::function<void(std::string)> explain);

}  // namespace torvale
