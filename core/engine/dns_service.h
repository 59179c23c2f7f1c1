#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "async/task_scope.h"
#include "base/slot.h"
#include "dial/host_resolver.h"
#include "engine/engine_service.h"
#include "server/access.h"

namespace torvale {

// The address at which the core answers DNS queries of the whole machine.
class DnsService final : public EngineService {
  public:
    DnsService(TaskScope scope, std::shared_ptr<DnsWireHandler> answers)
        : scope_(std::move(scope)), answers_(std::move(answers)) {}

    Task<> reconcile(AppliedProfile applied, HostSettings host) override;
    Task<> stop() override;
    std::vector<ServiceFault> faults() const override { return faults_; }
    bool waits_for_start() const override { return false; }

    // Where it listens now, for those who mustn't ask it themselves.
    std::shared_ptr<const std::optional<SocketAddress>> address() const { return address_; }

  private:
    struct Running {
        std::string listen;
        Token token;
        std::shared_ptr<TaskTracker> tasks;
    };

    const TaskScope scope_;
    const std::shared_ptr<DnsWireHandler> answers_;
    const std::shared_ptr<Slot<AccessPolicy>> access_ = std::make_shared<Slot<AccessPolicy>>();
    std::optional<Running> running_;
    const std::shared_ptr<std::optional<SocketAddress>> address_ =
        std::make_shared<std::optional<SocketAddress>>();
    std::vector<ServiceFault> faults_;
};

}  // namespace torvale
