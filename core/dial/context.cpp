#include "dial/context.h"

#include <fmt/format.h>

#include <utility>

#include "dial/mesh_route_view.h"
#include "dial/own_sockets.h"
#include "dial/refusal.h"

namespace torvale {
namespace {

constexpr size_t kLongestChain = 32;

size_t length_of(const DialChain& chain) {
    size_t length = 0;
    for (const DialStep* step = chain.get(); step; step = step->before.get())
        if (step->kind != DialStep::Kind::SharedDial) ++length;
    return length;
}

}  // namespace

Result<DialContext> DialContext::enter(NodeName node) const {
    TRY(refuse_barred(*node));
    if (has_step(chain, DialStep::Kind::Node, node))
        return fail(refuse_dial(DialRefusal::Reason::DialerLoop, *node));
    if (length_of(chain) >= kLongestChain)
        return fail(ErrorKind::Other,
                    fmt::format("more than {} proxies carry one another", kLongestChain));
    DialContext entered = *this;
    entered.chain = std::make_shared<DialStep>(DialStep::Kind::Node, std::move(node), chain);
    return entered;
}

DialChain DialContext::way_before() const {
    const OwnSockets* own_sockets = services->own_sockets.get();
    if (!own_sockets || !source) return nullptr;
    return comes_in_datagrams ? own_sockets->way_of_datagrams(*source, inbound_address)
                              : own_sockets->way_of(*source, inbound_address);
}

void DialContext::keep_out_of_mesh(std::shared_ptr<HostResolver> resolver) {
    barred_node = kMeshOutbound;
    DialServices own = *services;
    own.resolver = std::move(resolver);
    own.mesh = nullptr;
    services = std::make_shared<const DialServices>(std::move(own));
}

Result<> DialContext::refuse_own_services(const IpAddress& to) const {
    if (!for_stranger) return {};
    const IpAddress dialed = services->sockets->map_address({to, 0}).ip;
    if (!dialed.is_loopback() && !dialed.is_unspecified()) return {};
    return fail(refuse_dial(DialRefusal::Reason::Loopback, to.text()));
}

Result<> DialContext::refuse_barred(std::string_view node) const {
    if (barred_node != node) return {};
    return fail(refuse_dial(DialRefusal::Reason::BarredNode, std::string(node)));
}

}  // namespace torvale
