#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

#include "async/sync.h"
#include "async/task_scope.h"
#include "engine/engine_service.h"
#include "engine/memory_judge.h"

namespace torvale {

class RunningSnapshot;
class Tunnel;

// Tells all pools how short memory is, by its own samples and by what the host program says. Closes
// all connections before the process would run out of it, unless it shall only report. Its tasks
// end with the scope.
class MemoryWatchdog final : public EngineService,
                             public std::enable_shared_from_this<MemoryWatchdog> {
  public:
    MemoryWatchdog(TaskScope scope, std::shared_ptr<const RunningSnapshot> running,
                   std::shared_ptr<Tunnel> tunnel)
        : scope_(std::move(scope)), running_(std::move(running)), tunnel_(std::move(tunnel)) {}

    Task<> reconcile(AppliedProfile applied, HostSettings host) override;
    Task<> stop() override;

    // `listener` hears now, and whenever it may have changed, how short memory is: from 0 to 3.
    void tell(std::function<void(uint8_t level)> listener);

    // From 1 to 3, as the host program sees it. Holds for a minute; a lower one changes nothing.
    void request(int32_t level);

  private:
    struct Request {
        uint8_t level;
        Token ended;
    };

    // Absent: takes no samples. One that runs by the same settings goes on.
    void run_by(std::optional<WatchdogSettings> settings);

    static Task<> watch(std::shared_ptr<MemoryWatchdog> self, WatchdogSettings settings);
    static Task<> end_request(std::shared_ptr<MemoryWatchdog> self);
    void act(const MemoryJudge::Verdict& verdict, const MemorySample& sample,
             const WatchdogSettings& settings);
    void publish() const;

    const TaskScope scope_;
    const std::shared_ptr<const RunningSnapshot> running_;
    const std::shared_ptr<Tunnel> tunnel_;
    std::optional<WatchdogSettings> settings_;
    Token stopped_;
    WaitList requested_;
    PressureLevel observed_ = PressureLevel::Normal;
    std::optional<Request> request_;
    std::function<void(uint8_t level)> listener_;  // may be empty
};

}  // namespace torvale
