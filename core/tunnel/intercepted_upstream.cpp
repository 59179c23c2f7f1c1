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
    InterceptedUpstream upstream(std::move(start), std::move(entry));
    const auto found = co_await find_route({&upstream.start_, upstream.entry_.get()});
    if (!found) co_return fail(upstream.give_up(found.error()));
    co_return upstream;
}

Task<Result<InterceptedUpstream::Dialed>> InterceptedUpstream::dial() {
    auto upstream = co_await dial_upstream(&start_, entry_, nullptr);
    if (!upstream) co_return fail(give_up(upstream.error()));
    co_return Dialed{track(std::move(*upstream)), DeferredListing(start_.connections, entry_)};
}

Error InterceptedUpstream::give_up(Error error) const {
    report_failure(start_, entry_, error);
    return error;
}

}  // namespace torvale
