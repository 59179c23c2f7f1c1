#pragma once

#include "engine/engine_service.h"
#include "mesh/mesh.h"

namespace torvale {

// The core's own node in a tailnet, which runs while the engine does.
class MeshService final : public EngineService {
  public:
    explicit MeshService(mesh::Mesh& mesh) : mesh_(mesh) {}

    Task<> reconcile(AppliedProfile applied, HostSettings host) override;
    Task<> stop() override { return mesh_.stop(); }
    std::vector<ServiceFault> faults() const override;

  private:
    mesh::Mesh& mesh_;
};

}  // namespace torvale
