/*
 * Starts the core as a child process with the address as its argument and the token as a line of
 * input, then hands it to watch_core.
 */
#include "link/direct_launcher.h"

#include <string_view>

#include "link/watched_core.h"
#include "log/log.h"
#include "platform/child_process.h"

namespace torvale {
namespace {

// What the child says is logged as it comes, and its last text that isn't blank joins the end:
// "exit code: 3" becomes "exit code: 3, after saying: no library".
Task<std::string> hear_out(std::shared_ptr<ChildProcess> core) {
    std::string last_words;
    std::string end = co_await core->heard_out([&last_words](std::string_view text) {
        while (text.ends_with('\n'))
            text.remove_suffix(1);
        if (text.empty()) return;
        log_warning("core: {}", text);
        last_words = text;
    });
    if (!last_words.empty()) end += ", after saying: " + last_words;
    co_return end;
}

}  // namespace

Task<Result<std::unique_ptr<CoreProcess>>> DirectLauncher::start(Request request) {
    auto child = ChildProcess::start(core_path_, {request.address}, request.token + "\n");
    if (!child) return fail(std::move(child).error());
    const std::shared_ptr<ChildProcess> core = *std::move(child);
    // The signal function and the listening task both hold the child, so it lives as long as
    // either of them.
    return watch_core(
        scope_, CoreOwner::Gui, core->pid(), [core](int signal) { core->signal(signal); },
        hear_out(core));
}

}  // namespace torvale
