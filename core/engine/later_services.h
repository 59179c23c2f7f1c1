#pragma once

#include <memory>
#include <optional>

#include "dns/script_hooks.h"
#include "engine/engine.h"
#include "profile/mesh_config.h"
#include "profile/mitm_input.h"
#include "yaml/value.h"

// What isn't built yet. Each part keeps its place among the engine's services, and whoever asks for
// it is told.
namespace torvale {

// The virtual network device, which catches the whole machine's traffic.
class TunService {
  public:
    void reconcile(const TunState& wanted);
    void stop() { fault_.reset(); }
    const std::optional<ServiceFault>& fault() const { return fault_; }

  private:
    std::optional<ServiceFault> fault_;
};

// The core's own node in a tailnet.
class MeshService {
  public:
    void reconcile(const std::optional<MeshConfig>& wanted);
    void stop() { fault_.reset(); }
    const std::optional<ServiceFault>& fault() const { return fault_; }

  private:
    std::optional<ServiceFault> fault_;
};

// What a profile's `mitm` section adds to its other sections.
MitmInput read_interception(const YamlMapping& mitm);

std::shared_ptr<ScriptHooks> no_scripts();

}  // namespace torvale
