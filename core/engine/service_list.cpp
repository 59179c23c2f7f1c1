#include "engine/service_list.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "tunnel/tunnel.h"

namespace torvale {

ServiceList::ServiceList(const TaskScope& scope, const std::shared_ptr<RunningSnapshot>& running,
                         const std::shared_ptr<Tunnel>& tunnel,
                         const std::shared_ptr<RoutingMarks>& marks, mesh::Mesh& mesh,
                         std::function<void()> fault_came)
    : dns(scope, running->dns_messages()),
      watchdog(std::make_shared<MemoryWatchdog>(scope, running, tunnel)),
      tun(scope, {tunnel, running->dns_messages(), marks}, std::move(fault_came)),
      mesh_(mesh),
      listeners_(scope, tunnel, running->resolver()),
      ntp_(scope, tunnel) {}

Task<> ServiceList::reconcile(AppliedProfile applied, HostSettings host, bool is_started) {
    for (EngineService* service : as_they_start_)
        if (is_started || !service->waits_for_start()) co_await service->reconcile(applied, host);
}

Task<> ServiceList::stop() {
    for (EngineService* service : as_they_stop_)
        if (service->waits_for_start()) co_await service->stop();
}

Task<> ServiceList::stop_all() {
    for (EngineService* service : as_they_stop_)
        co_await service->stop();
}

std::vector<ServiceFault> ServiceList::faults() const {
    std::vector<ServiceFault> all;
    for (const EngineService* service : as_they_stop_)
        std::ranges::move(service->faults(), std::back_inserter(all));
    return all;
}

}  // namespace torvale
