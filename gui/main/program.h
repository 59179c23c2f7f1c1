#pragma once

#include <memory>
#include <optional>
#include <string>

#include "async/event.h"
#include "async/task.h"
#include "async/task_scope.h"
#include "desktop/instance.h"
#include "desktop/tray.h"
#include "link/core.h"
#include "toolkit/shell/window.h"
#include "toolkit/view/ui.h"

namespace torvale {

// The program from its first frame on: the window, its icon in the tray, and the core behind them.
class Program {
  public:
    Program(TaskScope scope, std::unique_ptr<Instance> instance);

    // Until the user leaves, or the system ends the program. The core has ended then.
    Task<> run();

  private:
    // What the user is told of the core.
    struct CoreState {
        enum { Starting, Running, Failed } phase = Starting;
        std::string reason = {};

        bool operator==(const CoreState&) const = default;
    };

    View view();
    void show(std::string activation_token = "");
    void close();

    Task<> start_core();
    Task<> watch_core();
    Task<> hear_starts();
    Task<> hear_signals();
    Task<> stay_in_tray();

    const TaskScope scope_;
    const std::unique_ptr<Instance> instance_;
    const std::shared_ptr<Core> core_;
    Cell<CoreState> state_;
    Cell<bool> has_window_;  // for the views that show its state
    Ui ui_;
    Window window_;
    std::unique_ptr<Tray> tray_;  // null: the desktop has none
    Event leaves_;
};

}  // namespace torvale
