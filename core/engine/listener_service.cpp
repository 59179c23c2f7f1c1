#include "engine/listener_service.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>

#include "async/runtime.h"
#include "engine/service_fault.h"
#include "inbound/listener_plan.h"
#include "tls/acceptor.h"
#include "tls/connector.h"

namespace torvale {
namespace {

ServiceFault::Service service_of(ListenerId::Origin origin) {
    switch (origin) {
        case ListenerId::Origin::Mixed:
            return ServiceFault::Service::Mixed;
        case ListenerId::Origin::Http:
            return ServiceFault::Service::Http;
        case ListenerId::Origin::Socks:
            return ServiceFault::Service::Socks;
        case ListenerId::Origin::Redir:
            return ServiceFault::Service::Redir;
        case ListenerId::Origin::TProxy:
            return ServiceFault::Service::TProxy;
        case ListenerId::Origin::Profile:
            return ServiceFault::Service::Listener;
    }
    std::unreachable();
}

}  // namespace

Task<> ListenerService::reconcile(AppliedProfile applied, HostSettings host) {
    const GeneralSettings& settings = applied.settings->general;
    access_->replace(std::make_shared<AccessPolicy>(settings, host.credential));
    if (home_ != applied.home) {
        home_ = applied.home;
        acceptors_ = std::make_shared<TlsAcceptors>(home_, scope_);
    }
    ServerSupplies supplies{.access = access_,
                            .tls = applied.tls->get({}).value(),  // fails for no plain options
                            .connectors = applied.tls,
                            .home = home_,
                            .resolver = resolver_,
                            .acceptors = acceptors_,
                            .used_proofs = used_proofs_,
                            .hellos = hellos_,
                            .trials = trials_,
                            .sessions = sessions_,
                            .kept = kept_,
                            .listener = {}};
    // Certificates take their time.
    ListenerPlan plan = co_await run_blocking([profile = applied.profile, chosen = applied.settings,
                                               supplies = std::move(supplies)]() mutable {
        return plan_listeners(chosen->general, profile->listeners, std::move(supplies));
    });
    const SocketOptions options{.keep_alive = settings.keep_alive,
                                .keep_alive_idle = settings.keep_alive_idle,
                                .keep_alive_interval = settings.keep_alive_interval};
    std::vector<ListenerFault> faults = std::move(plan.faults);
    std::ranges::move(co_await running_.apply(std::move(plan.listeners), options),
                      std::back_inserter(faults));
    faults_.clear();
    for (const auto& [id, text, address, error] : faults)
        faults_.push_back(log_service_fault(
            service_of(id.origin), id.name, address, error,
            fmt::format("Start {} server error: listen {}: {}", text, address, error.text())));
}

Task<> ListenerService::stop() {
    faults_.clear();
    (void)co_await running_.apply({}, {});
}

}  // namespace torvale
