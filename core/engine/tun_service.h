#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "async/task_scope.h"
#include "engine/engine_service.h"
#include "tun/tun.h"

namespace torvale {

// The virtual network device, which catches the whole machine's traffic.
class TunService final : public EngineService {
  public:
    TunService(TaskScope scope, TunServices services)
        : scope_(std::move(scope)), services_(std::move(services)) {}

    Task<> reconcile(AppliedProfile applied, HostSettings host) override;
    Task<> stop() override;
    std::vector<ServiceFault> faults() const override { return faults_; }

  private:
    struct Running {
        TunOptions options;
        Token token;  // cancelled when it has ended by itself, too
        std::shared_ptr<TaskTracker> tasks;
    };

    const TaskScope scope_;
    const TunServices services_;
    std::optional<Running> running_;
    std::vector<ServiceFault> faults_;
};

}  // namespace torvale
