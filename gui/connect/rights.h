#pragma once

#include <functional>
#include <memory>
#include <string>

#include "async/task.h"
#include "base/error.h"
#include "helper/client.h"

namespace torvale {

// Why there are no rights for the network device.
struct NoRights : ErrorCause {
    enum class Reason : uint8_t {
        Refused,     // by the user, or he wasn't asked
        NobodyAsks,  // no pkexec, or nothing on the desktop that shows its question
        Other,       // that `details` tells the user
    };
    explicit NoRights(Reason r, std::string d = {}) : reason(r), details(std::move(d)) {}
    std::string text() const override;

    Reason reason;
    std::string details;
};

// Gives the next core the rights for the network device, by installing the helper service if need
// be. The system asks the user for that, if he `may_be_asked`. `tell` gets what he should know
// while he is asked, and nothing once that's over. For `Tunnel::Parts::ask_for_rights`.
std::function<Task<Result<>>(bool may_be_asked)> rights_by_helper(
    std::shared_ptr<HelperClient> helper, std::function<void(std::string)> tell);

}  // namespace torvale
