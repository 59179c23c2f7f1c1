#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "base/slot.h"
#include "crypto/key_trials.h"
#include "crypto/replay_filter.h"
#include "engine/engine_service.h"
#include "inbound/listener_set.h"
#include "server/access.h"
#include "server/kept_states.h"
#include "server/used_proofs.h"
#include "transport/xhttp_sessions.h"

namespace torvale {

class Home;
class HostResolver;
class TlsAcceptors;

// The ports at which programs reach the tunnel.
class ListenerService final : public EngineService {
  public:
    ListenerService(TaskScope scope, std::shared_ptr<InboundHandler> tunnel,
                    std::shared_ptr<HostResolver> resolver)
        : scope_(scope),
          running_(std::move(scope), std::move(tunnel)),
          resolver_(std::move(resolver)) {}

    Task<> reconcile(AppliedProfile applied, HostSettings host) override;
    Task<> stop() override;
    std::vector<ServiceFault> faults() const override { return faults_; }

  private:
    const TaskScope scope_;
    ListenerSet running_;
    const std::shared_ptr<HostResolver> resolver_;
    std::shared_ptr<const Home> home_;         // of the acceptors
    std::shared_ptr<TlsAcceptors> acceptors_;  // null before any profile
    const std::shared_ptr<ReplayFilter> hellos_ = std::make_shared<ReplayFilter>();
    const std::shared_ptr<KeyTrials> trials_ = std::make_shared<KeyTrials>();
    const std::shared_ptr<Slot<AccessPolicy>> access_ = std::make_shared<Slot<AccessPolicy>>();
    const std::shared_ptr<UsedProofs> used_proofs_ = std::make_shared<UsedProofs>();
    const std::shared_ptr<XhttpSessionBook> sessions_ = std::make_shared<XhttpSessionBook>();
    const std::shared_ptr<KeptStates> kept_ = std::make_shared<KeptStates>();
    std::vector<ServiceFault> faults_;
};

}  // namespace torvale
