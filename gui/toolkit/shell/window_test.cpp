#include "toolkit/shell/window.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>

#include "async/loop.h"
#include "async/runtime.h"
#include "toolkit/boxes/text.h"

namespace torvale {
namespace {

Task<std::thread::id> wait_for_all_kinds_of_events() {
    Gate shown, called;
    Ui ui(Text{"Hello"});
    Window window(ui, "Test", {200, 100});
    window.on_first_frame = [&] { shown.open(); };
    co_await shown;
    ui.after(0.01, [&] { called.open(); });  // wakes the task from the window's own code
    co_await called;
    for (int i = 0; i < 10; ++i)
        co_await sleep(std::chrono::milliseconds(1));
    co_return co_await run_blocking([] { return std::this_thread::get_id(); });
}

TEST(Window, SharesItsThreadWithTheLoop) {
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
    int count = 1;
    char name[] = "test", *arguments[] = {name, nullptr};
    start_windows(count, arguments);
    Runtime runtime;
    EXPECT_NE(runtime.run(wait_for_all_kinds_of_events(), host_windows),
              std::this_thread::get_id());
}

}  // namespace
}  // namespace torvale
