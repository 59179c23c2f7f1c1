#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <string_view>

#include "async/event.h"
#include "dns/script_hooks.h"
#include "ipc/mitm.h"
#include "mitm/engine/running.h"
#include "mitm/scripts/runner.h"

namespace torvale::mitm {

// Runs the scripts that no exchange starts: at their times, at events, for rules and for names, or
// because somebody wants it now. Outlives the engines that the scripts belong to. Belongs to the
// main loop.
class UserScripts final : public ScriptHooks, public std::enable_shared_from_this<UserScripts> {
  public:
    // From now on these scripts count. Null: none, as interception is off. What already runs goes
    // on as long as its scope.
    void replace(std::shared_ptr<const Running> running);

    // Whether the core's engine runs, as it doesn't at first. Only then are there times and events,
    // the first of which is its start, or that there are scripts.
    void follow_engine(bool is_started);

    // Starts the scripts that wait for this event: "profile-reloaded" where the same ones go on, or
    // "network-changed".
    void fire(std::string_view event);

    // A cron, event or generic script. Fails when there isn't just one of this name; that the
    // script fails is a result.
    Task<Result<ipc::MitmScriptOutput>> run_now(std::string name);

    Task<DnsScriptAnswer> dns_script_answer(std::string script, std::string host) override;
    Task<bool> rule_script_matches(std::string script, RuleScriptQuery query) override;
    uint64_t generation() const override { return running_ ? generation_ : 0; }

  private:
    using RunningPtr = std::shared_ptr<const Running>;

    Task<Result<std::string>> run_once(RunningPtr running, const ActiveScript* script,
                                       ScriptCall call);
    Task<Result<std::string>> run_hook(Script::Kind kind, std::string name, ScriptCall call);
    void begin(std::string_view event);
    void start(const RunningPtr& running, const ActiveScript& script, std::string event = "");
    static Task<> keep_schedule(std::shared_ptr<UserScripts> self, RunningPtr running);

    RunningPtr running_;
    uint64_t generation_ = 0;  // of the last scripts that there were
    bool is_started_ = false;
    Token schedule_;
    std::set<const ActiveScript*> in_progress_;  // but for those of rules and names
};

}  // namespace torvale::mitm
