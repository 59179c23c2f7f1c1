#pragma once

#include <memory>
#include <vector>

#include "dns/script_hooks.h"
#include "engine/engine_service.h"

// What isn't built yet. Each part keeps its place among the engine's services, and whoever asks for
// it is told.
namespace torvale {

// The core's own node in a tailnet.
class MeshService final : public EngineService {
  public:
    Task<> reconcile(AppliedProfile applied, HostSettings host) override;
    Task<> stop() override;
    std::vector<ServiceFault> faults() const override { return faults_; }

  private:
    std::vector<ServiceFault> faults_;
};

std::shared_ptr<ScriptHooks> no_scripts();

}  // namespace torvale
