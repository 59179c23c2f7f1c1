#pragma once

#include <memory>
#include <optional>
#include <string>

#include "async/shared_run.h"
#include "async/task.h"
#include "async/task_scope.h"
#include "base/clock.h"
#include "platform/home.h"
#include "platform/string_map.h"

namespace torvale::mitm {

// What scripts keep from run to run: one set of texts for all of them, in a file of the home.
// Changes are on disk a moment later. While that fails they stay in memory, and are tried again.
class ScriptStore : public std::enable_shared_from_this<ScriptStore> {
  public:
    // It saves in tasks of the scope; call `close` before that ends.
    ScriptStore(TaskScope scope, std::shared_ptr<const Home> home)
        : scope_(std::move(scope)), home_(std::move(home)) {}

    // Call it before scripts run. Until the file can be read there is nothing in the store, and
    // nothing goes in.
    Task<> open();

    std::optional<std::string> read(const std::string& key);
    bool write(const std::string& key, std::optional<std::string> value);  // false: no room

    Task<> close();  // saves what is left to save

  private:
    bool is_open();
    Task<bool> load();
    Task<bool> save();
    static Task<> keep_saved(std::shared_ptr<ScriptStore> self);

    const TaskScope scope_;
    const std::shared_ptr<const Home> home_;
    std::unique_ptr<StringMap> map_;  // null until the file was read
    SharedRun<bool> opening_;
    bool saves_ = false;
};

}  // namespace torvale::mitm
