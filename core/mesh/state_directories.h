#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "async/event.h"
#include "async/task.h"
#include "base/clock.h"

namespace torvale::mesh {

// Lets one node at a time use a folder, also beyond the moment when it was told to stop. Belongs to
// the main loop.
class StateDirectories {
  public:
    // Waits until the folder is free. Dropping the hold, on any thread, frees it. Null: whoever has
    // it doesn't stop in time.
    Task<std::shared_ptr<const void>> take(std::string directory);

    // Whoever has the folder has been told to stop.
    void expect_end(const std::string& directory);

    // Returns when all that were told to stop have done so, or have had their time.
    Task<> wait_for_ends();

  private:
    struct Use {
        std::string directory;
        std::optional<Clock::time_point> deadline;  // absent: it goes on
        Event over;
    };

    static Task<bool> has_ended(std::shared_ptr<Use> use);
    std::shared_ptr<Use> find(const std::string& directory);

    std::vector<std::shared_ptr<Use>> uses_;
};

}  // namespace torvale::mesh
