#pragma once

#include <array>
#include <functional>
#include <memory>
#include <vector>

#include "engine/dns_service.h"
#include "engine/engine_service.h"
#include "engine/listener_service.h"
#include "engine/memory_watchdog.h"
#include "engine/mesh_service.h"
#include "engine/ntp_service.h"
#include "engine/tun_service.h"

namespace torvale {

// All services of the engine. A new one gets a member here and its place in both orders.
class ServiceList {
  public:
    ServiceList(const TaskScope& scope, const std::shared_ptr<RunningSnapshot>& running,
                const std::shared_ptr<Tunnel>& tunnel, const std::shared_ptr<RoutingMarks>& marks,
                mesh::Mesh& mesh, std::function<void()> fault_came);

    // As `EngineService` has it, one after the other.
    Task<> reconcile(AppliedProfile applied, HostSettings host, bool is_started);
    Task<> stop();  // those that wait for the engine's start
    Task<> stop_all();
    std::vector<ServiceFault> faults() const;

    DnsService dns;
    const std::shared_ptr<MemoryWatchdog> watchdog;
    TunService tun;

  private:
    MeshService mesh_;
    ListenerService listeners_;
    NtpService ntp_;

    const std::array<EngineService*, 6> as_they_start_{&dns, &mesh_,         &listeners_,
                                                       &tun, watchdog.get(), &ntp_};
    const std::array<EngineService*, 6> as_they_stop_{watchdog.get(), &listeners_, &tun,
                                                      &mesh_,         &dns,        &ntp_};
};

}  // namespace torvale
