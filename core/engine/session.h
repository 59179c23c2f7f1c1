#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <utility>

#include "dns/local_servers.h"
#include "engine/engine.h"
#include "engine/selections.h"
#include "engine/service_list.h"
#include "platform/owned_fd.h"
#include "providers/provider.h"

namespace torvale {

class GeoDatabases;
class GeoUpdater;

// What lives from the engine's `init` to a shutdown.
struct Engine::Session {
    Session(std::pair<TaskScope, std::shared_ptr<TaskTracker>> level,
            const std::shared_ptr<RunningSnapshot>& running, const std::shared_ptr<Tunnel>& tunnel,
            const std::shared_ptr<RoutingMarks>& marks, mesh::Mesh& mesh,
            std::function<void()> fault_came)
        : scope(std::move(level.first)),
          tasks(std::move(level.second)),
          services(scope, running, tunnel, marks, mesh, std::move(fault_came)) {}

    const TaskScope scope;
    const std::shared_ptr<TaskTracker> tasks;
    ServiceList services;
    std::shared_ptr<Home> home;
    OwnedFd home_claim;                        // by which other cores notice this one
    std::shared_ptr<TlsConnectors> first_tls;  // for downloads before any profile is applied
    std::shared_ptr<GeoDatabases> geo;
    std::shared_ptr<GeoUpdater> geo_updater;
    UpkeepServices upkeep;
    std::shared_ptr<Selections> selections;
    const std::shared_ptr<dns::LocalServers> local_dns_servers =
        std::make_shared<dns::LocalServers>();
    std::optional<AppliedProfile> applied;
    std::shared_ptr<TaskTracker> fake_ip_saver;  // null before any profile with one
    bool is_running = false;                     // between `start` and `stop`
};

}  // namespace torvale
