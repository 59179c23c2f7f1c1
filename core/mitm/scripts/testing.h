#pragma once

#include <sys/types.h>

#include <map>
#include <string>
#include <vector>

#include "mitm/scripts/runner.h"

namespace torvale::mitm::testing {

// Keeps what scripts store and post. It answers requests with what it was asked: at once, never for
// the host "slow", and with an error for "bad".
struct FakeScriptHost final : ScriptHost {
    std::optional<std::string> read(const std::string& key) override;
    bool write(const std::string& key, std::optional<std::string> value) override;
    void notify(ipc::ScriptNotificationEvent notification) override;
    Task<Result<ScriptAnswer>> fetch(ScriptRequest request) override;

    std::map<std::string, std::string> store;
    std::vector<ipc::ScriptNotificationEvent> notifications;
};

std::vector<pid_t> children();  // of this process

}  // namespace torvale::mitm::testing
