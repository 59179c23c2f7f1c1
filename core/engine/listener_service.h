#pragma once

#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "base/slot.h"
#include "engine/engine.h"
#include "inbound/listener_set.h"
#include "proxy/catalogue/read_listeners.h"
#include "server/access.h"

namespace torvale {

class TlsConnectors;

// The ports at which programs reach the tunnel.
class ListenerService {
  public:
    ListenerService(TaskScope scope, std::shared_ptr<InboundHandler> tunnel)
        : running_(std::move(scope), std::move(tunnel)) {}

    Task<> reconcile(const GeneralSettings* settings, const ProfileListeners* listeners,
                     std::optional<Credential> host_program, std::shared_ptr<TlsConnectors> tls);
    Task<> stop();
    const std::vector<ServiceFault>& faults() const { return faults_; }

  private:
    ListenerSet running_;
    const std::shared_ptr<Slot<AccessPolicy>> access_ = std::make_shared<Slot<AccessPolicy>>();
    std::vector<ServiceFault> faults_;
};

}  // namespace torvale
