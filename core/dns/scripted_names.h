#pragma once

#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "async/sync.h"
#include "async/task.h"
#include "base/clock.h"
#include "dns/cache.h"
#include "dns/message.h"
#include "dns/script_hooks.h"
#include "dns/upstream_dialer.h"

namespace torvale::dns {

// Asks the user's scripts about names, each script once at a time about one name, and remembers for
// how long they say that an answer holds. New scripts begin with nothing remembered.
class ScriptedNames {
  public:
    ScriptedNames(std::shared_ptr<ScriptHooks> hooks, std::shared_ptr<UpstreamDialer> dialer)
        : hooks_(std::move(hooks)), dialer_(std::move(dialer)) {}

    Task<DnsScriptAnswer> ask(std::string script, std::string host);

    // The servers that the script named for this name, whose answers are remembered too.
    Task<Result<Message>> ask_named_servers(std::string script, std::vector<SocketAddress> servers,
                                            Message query, Asker asker);
    std::optional<Message> remembered(const std::string& script, const Message& query);

  private:
    template <class Value>
    struct Kept {
        Value value;
        Clock::time_point expires;
    };
    struct Call;
    using Calls = std::unordered_map<std::string, std::weak_ptr<Call>>;

    void forget_old_scripts();

    const std::shared_ptr<ScriptHooks> hooks_;
    const std::shared_ptr<UpstreamDialer> dialer_;
    uint64_t generation_ = 0;
    Cache<std::string, Kept<ScriptAddresses>> answers_{4096};
    Cache<std::string, Kept<Message>> responses_{4096};
    Calls calls_;
};

}  // namespace torvale::dns
