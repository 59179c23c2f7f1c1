#include "engine/mesh_service.h"

namespace torvale {

Task<> MeshService::reconcile(AppliedProfile applied, HostSettings) {
    mesh_.start(applied.settings->general);
    co_return;
}

std::vector<ServiceFault> MeshService::faults() const {
    const auto& slot = mesh_.slot();
    if (!slot || slot->failure().empty()) return {};
    return {{.service = ServiceFault::Service::Mesh,
             .reason = ServiceFault::Reason::Other,
             .message = slot->failure()}};
}

}  // namespace torvale
