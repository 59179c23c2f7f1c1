#include "desktop/browser.h"

#include <unistd.h>

#include <memory>
#include <utility>

#include "log/log.h"
#include "platform/child_process.h"
#include "web/local_pages.h"

namespace torvale {
namespace {

constexpr const char* kOpen = "/usr/bin/xdg-open";

Task<> see_off(std::unique_ptr<ChildProcess> child) {
    const std::string end = co_await child->ended();
    if (child->exit_code() != 0) log_warning("can't open the browser: {}", end);
}

}  // namespace

bool open_in_browser(const TaskScope& scope, const std::string& url) {
    if (access(kOpen, X_OK) != 0) return false;
    const auto way = lead_once(scope, url);
    if (!way) return false;
    auto child = ChildProcess::start("/usr/bin/setsid", {"--fork", kOpen, *way}, "");
    return child && scope.spawn(see_off(*std::move(child)));
}

}  // namespace torvale
