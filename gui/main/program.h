#pragma once

#include <memory>
#include <optional>
#include <string>

#include "async/event.h"
#include "async/task.h"
#include "async/task_scope.h"
#include "async/task_slot.h"
#include "cells/watch.h"
#include "desktop/appearance.h"
#include "desktop/instance.h"
#include "desktop/notification.h"
#include "desktop/tray.h"
#include "main/looks.h"
#include "main/mind.h"
#include "main/window_memory.h"
#include "toolkit/shell/window.h"
#include "toolkit/view/ui.h"

namespace torvale {

// The program from its first frame on: the window, its icon in the tray, and the core behind them.
class Program {
  public:
    struct Parts {
        std::unique_ptr<Instance> instance;
        std::shared_ptr<const Home> home;
        std::unique_ptr<PreferencesFile> preferences;
    };
    Program(TaskScope scope, Parts parts);

    // Until the user leaves, or the system ends the program. The core has ended then.
    Task<> run();

  private:
    View view();
    void show(const std::string& token = "") { window_.raise(token); }
    void close();
    void hide();

    Task<> hear_starts();
    Task<> hear_signals();
    Task<> stay_in_tray();
    TrayContent tray_content();
    void tell_failure(const std::string& reason);
    bool wants_dark() const;
    Looks wanted_looks() const;
    Task<> begin_in_tray();
    Task<> follow_autostart();

    const TaskScope scope_;
    const std::unique_ptr<Instance> instance_;
    const std::shared_ptr<Bus> bus_;  // null: the desktop has none
    Mind mind_;
    Cell<bool> is_dark_;  // its side of the colours
    Cell<Looks> looks_;
    Cell<bool> has_window_;  // for the views that show its state
    Ui ui_;
    Window window_;
    WindowMemory memory_;
    std::unique_ptr<Tray> tray_;                  // null: the desktop has none
    std::unique_ptr<Notification> notification_;  // null, too
    TaskSlot staying_in_tray_;
    Cell<Appearance> appearance_;  // that the desktop asks for
    Watch follows_language_, follows_shade_, follows_looks_, follows_blur_, follows_sight_,
        follows_focus_, follows_failure_;
    Event leaves_;
};

}  // namespace torvale
