#pragma once

#include <memory>
#include <optional>
#include <string>

#include "async/task_scope.h"
#include "dial/host_resolver.h"
#include "engine/engine.h"

namespace torvale {

// The address at which the core answers DNS queries of the whole machine.
class DnsService {
  public:
    DnsService(TaskScope scope, std::shared_ptr<DnsWireHandler> answers)
        : scope_(std::move(scope)), answers_(std::move(answers)) {}

    Task<> reconcile(std::string listen);  // empty: nowhere
    Task<> stop();
    const std::optional<ServiceFault>& fault() const { return fault_; }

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
    std::optional<Running> running_;
    const std::shared_ptr<std::optional<SocketAddress>> address_ =
        std::make_shared<std::optional<SocketAddress>>();
    std::optional<ServiceFault> fault_;
};

}  // namespace torvale
