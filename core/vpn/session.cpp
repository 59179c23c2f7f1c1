#include "vpn/session.h"

#include <utility>

#include "vpn/resolver.h"

namespace torvale {
namespace {

struct SessionEnd {
    std::shared_ptr<VpnStack> stack;
    Token over;

    ~SessionEnd() {
        over.cancel();
        stack->close();
    }
};

Task<> run(std::shared_ptr<PacketCarrier> carrier, std::shared_ptr<VpnStack> stack, Token over) {
    const SessionEnd end{stack, std::move(over)};
    co_await carrier->carry(std::move(stack));
}

}  // namespace

VpnSession::VpnSession(const Settings& settings, std::shared_ptr<PacketCarrier> carrier,
                       const TaskScope& scope)
    : stack_(std::make_shared<VpnStack>(settings.stack)),
      carrier_(carrier),
      congestion_(settings.congestion),
      has_detour_(settings.has_detour),
      over_(scope.token().child()) {
    const TaskScope own = scope.with_token(over_);
    if (!settings.dns_servers.empty())
        resolver_ = make_vpn_resolver(stack_, settings.dns_servers, own);
    own.start_until_cancelled(run(std::move(carrier), stack_, over_));
}

void VpnSession::close() {
    over_.cancel();
    stack_->close();
}

}  // namespace torvale
