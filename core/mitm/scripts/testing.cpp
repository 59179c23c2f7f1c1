#include "mitm/scripts/testing.h"

#include <fmt/format.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <utility>

#include "async/loop.h"

namespace torvale::mitm::testing {

std::optional<std::string> FakeScriptHost::read(const std::string& key) {
    const auto found = store.find(key);
    if (found == store.end()) return {};
    return found->second;
}

bool FakeScriptHost::write(const std::string& key, std::optional<std::string> value) {
    if (value)
        store[key] = std::move(*value);
    else
        store.erase(key);
    return true;
}

void FakeScriptHost::notify(ipc::ScriptNotificationEvent notification) {
    notifications.push_back(std::move(notification));
}

Task<Result<ScriptAnswer>> FakeScriptHost::fetch(ScriptRequest request) {
    if (request.url.contains("//slow/")) co_await sleep(std::chrono::hours(1));
    if (request.url.contains("//bad/")) co_return fail(ErrorKind::NotFound, "no such host");
    ScriptAnswer answer{.status = 200, .body = request.method + " " + request.url};
    for (const auto [name, value] : request.headers)
        answer.body += fmt::format(" {}: {};", name, value);
    if (request.body) answer.body += " " + *request.body;
    if (request.timeout) answer.body += fmt::format(" {}", *request.timeout);
    answer.headers.add("x-how", "fast");
    co_return answer;
}

std::vector<pid_t> children() {
    std::vector<pid_t> found;
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task"))
        for (std::ifstream list(thread.path() / "children"); list;)
            if (pid_t pid; list >> pid) found.push_back(pid);
    return found;
}

}  // namespace torvale::mitm::testing
