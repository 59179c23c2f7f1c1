#pragma once

#include <memory>
#include <utility>

#include "async/task_scope.h"
#include "dial/tunnel_dialer.h"
#include "engine/engine_service.h"

namespace torvale {

// Keeps the clock right while a profile wants that. Each profile asks anew.
class NtpService final : public EngineService {
  public:
    NtpService(TaskScope scope, std::weak_ptr<TunnelDialer> tunnel)
        : scope_(std::move(scope)), tunnel_(std::move(tunnel)) {}

    Task<> reconcile(AppliedProfile applied, HostSettings host) override;
    Task<> stop() override;
    bool waits_for_start() const override { return false; }

  private:
    const TaskScope scope_;
    const std::weak_ptr<TunnelDialer> tunnel_;
    std::shared_ptr<const Profile> profile_;  // by which it runs
    Token stopped_;
};

}  // namespace torvale
