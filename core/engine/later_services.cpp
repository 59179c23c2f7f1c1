#include "engine/later_services.h"

#include "engine/service_fault.h"

namespace torvale {

using Service = ServiceFault::Service;

static ServiceFault missing(Service service, std::string address, const char* what) {
    return log_service_fault(service, "", std::move(address), ErrorKind::Unsupported,
                             std::string(what) + " is not built into this core yet");
}

void TunService::reconcile(const TunState& wanted) {
    if (!wanted.enable) {
        fault_.reset();
    } else if (!fault_) {
        fault_ = missing(Service::Tun, wanted.device, "Start TUN listening error: the device");
    }
}

void MeshService::reconcile(const std::optional<MeshConfig>& wanted) {
    if (!wanted) {
        fault_.reset();
    } else if (!fault_) {
        fault_ = missing(Service::Mesh, "", "[Tailscale] the mesh node");
    }
}

MitmInput read_interception(const YamlMapping& mitm) {
    MitmInput input;
    const YamlValue* enable = mitm.find("enable");
    if (enable && *enable == YamlValue(true))
        input.warnings.push_back({ProfileWarning::Level::Warning, "not_applied", "mitm",
                                  "interception is not built into this core yet"});
    return input;
}

}  // namespace torvale
