#include "tunnel/intercepted_upstream.h"

#include <utility>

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
                                                             Metadata metadata) {
    auto entry = std::make_shared<ConnectionEntry>(metadata.request);
    entry->metadata = std::move(metadata);
    CO_TRY(co_await find_route({&start, entry.get()}));
    co_return InterceptedUpstream(std::move(start), std::move(entry));
}

Task<Result<InterceptedUpstream::Dialed>> InterceptedUpstream::dial() {
    Upstream upstream = CO_TRY(co_await dial_upstream(&start_, entry_, nullptr));
    co_return Dialed{track(std::move(upstream)), DeferredListing(start_.connections, entry_)};
}

}  // namespace torvale
