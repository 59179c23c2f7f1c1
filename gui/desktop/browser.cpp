/*
 * Opens a page through xdg-open and watches how that ends, so that a failure is reported whether
 * it shows at once or later.
 */
#include "desktop/browser.h"

#include <unistd.h>

#include <chrono>
#include <memory>
#include <utility>

#include "base/clock.h"
#include "log/log.h"
#include "platform/child_process.h"
#include "web/local_pages.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr const char* kOpen = "/usr/bin/xdg-open";
constexpr auto kOpensWithin = 20s;  // what ends later was a browser

Task<> see_off(std::unique_ptr<ChildProcess> child, std::function<void()> on_failure) {
    const auto start = Clock::now();
    const std::string end = co_await child->ended();
    // An error code after a long run says nothing about the opening, so only an early one counts.
    if (child->exit_code() == 0 || Clock::now() - start > kOpensWithin) co_return;
    log_warning("can't open the browser: {}", end);
    on_failure();
}

bool open(const TaskScope& scope, const std::string& url, const std::function<void()>& on_failure) {
    if (access(kOpen, X_OK) != 0) return false;
    // Command lines are visible to other users, so the program is given this address in place of
    // the page's own.
    const auto way = lead_once(scope, url);
    if (!way) return false;
    // With --wait, setsid passes on the exit code of xdg-open, which see_off() judges by.
    auto child = ChildProcess::start_unheard("/usr/bin/setsid", {"--fork", "--wait", kOpen, *way});
    return child && scope.spawn_until_cancelled(see_off(*std::move(child), on_failure));
}

}  // namespace

bool open_in_browser(const TaskScope& scope, const std::string& url,
                     std::function<void()> on_failure) {
    const bool opens = open(scope, url, on_failure);
    if (!opens) on_failure();
    return opens;
}

}  // namespace torvale
