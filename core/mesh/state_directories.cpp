#include "mesh/state_directories.h"

#include <algorithm>

#include "async/race.h"
#include "async/wait_for.h"
#include "log/log.h"

namespace torvale::mesh {
namespace {

constexpr std::chrono::seconds kStopLimit{10};

}  // namespace

Task<bool> StateDirectories::has_ended(std::shared_ptr<Use> use) {
    const auto deadline = use->deadline.value_or(Clock::now() + kStopLimit);
    co_return (co_await timeout(deadline - Clock::now(), wait_for(&use->over))).has_value();
}

std::shared_ptr<StateDirectories::Use> StateDirectories::find(const std::string& directory) {
    std::erase_if(uses_, [](const auto& use) { return use->over.is_set(); });
    const auto found =
        std::ranges::find(uses_, directory, [](const auto& use) { return use->directory; });
    return found == uses_.end() ? nullptr : *found;
}

Task<std::shared_ptr<const void>> StateDirectories::take(std::string directory) {
    while (const auto other = find(directory))
        if (!co_await has_ended(other)) co_return nullptr;
    const auto own = std::make_shared<Use>();
    own->directory = std::move(directory);
    uses_.push_back(own);
    co_return std::shared_ptr<const void>(own.get(), [own](const void*) { own->over.set(); });
}

void StateDirectories::expect_end(const std::string& directory) {
    if (const auto use = find(directory); use && !use->deadline)
        use->deadline = Clock::now() + kStopLimit;
}

Task<> StateDirectories::wait_for_ends() {
    const auto uses = uses_;
    for (const auto& use : uses)
        if (use->deadline && !co_await has_ended(use))
            log_error("[Tailscale] stop timed out after {}s for state dir {}", kStopLimit.count(),
                      use->directory);
}

}  // namespace torvale::mesh
