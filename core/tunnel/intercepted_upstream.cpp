#include "tunnel/intercepted_upstream.h"

#include <utility>

#include "tunnel/dialer.h"
#include "tunnel/tracked.h"

namespace torvale {

void DeferredListing::publish(Outcome outcome) {
    const auto connections = std::exchange(connections_, nullptr);
    if (!connections) return;
    if (outcome == Outcome::Decrypted) entry_->metadata.trace->mark(ConnectionPhase::Decrypted);
    entry_->decrypted = outcome == Outcome::Decrypted;
    entry_->interception_refused = outcome == Outcome::Refused;
    connections->publish(entry_);
}

Task<Result<InterceptedUpstream>> InterceptedUpstream::route(ConnectionStart start,
                                                             InboundRequest request) {
    Metadata metadata(std::move(request));
    RouteDecision decision = CO_TRY(co_await torvale::route(&start, &metadata));
    co_return InterceptedUpstream(std::move(start), std::move(metadata), std::move(decision));
}

Task<Result<InterceptedUpstream::Dialed>> InterceptedUpstream::dial() {
    auto stream = CO_TRY(co_await torvale::dial(
        {start_.snapshot.get(), start_.connections.get(), &metadata_, &decision_, nullptr}));
    Upstream upstream = CO_TRY(enter(start_, std::move(metadata_), decision_, std::move(stream)));
    DeferredListing listing(start_.connections, upstream.guard.entry());
    co_return Dialed{track(std::move(upstream)), std::move(listing)};
}

}  // namespace torvale
