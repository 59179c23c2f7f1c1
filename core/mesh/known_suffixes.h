#pragma once

#include <memory>
#include <string>
#include <vector>

#include "async/task_scope.h"
#include "platform/home.h"

namespace torvale::mesh {

// The domains of the tailnet that this machine was in last. They are kept in a file, so that their
// names are the tailnet's own from the start, before the node has told anything. Belongs to the
// main loop.
class KnownSuffixes : public std::enable_shared_from_this<KnownSuffixes> {
  public:
    struct File {
        std::shared_ptr<const Home> home;
        HomePath path;
    };

    // In memory alone.
    KnownSuffixes() = default;

    // Blocks. What can't be read counts as nothing, and is replaced by the next list.
    static std::shared_ptr<KnownSuffixes> load(File file);

    const std::vector<std::string>& list() const { return list_; }

    // Saves the list too, in the background; of several the last one stays.
    void replace(std::vector<std::string> list, const TaskScope& scope);

  private:
    Task<> save();

    std::optional<File> file_;
    std::vector<std::string> list_;
    std::optional<std::vector<std::string>> saved_;  // absent: the file holds something else
    bool is_saving_ = false;
};

}  // namespace torvale::mesh
