/*
 * Hands out leases on carriers and decides when streams share one. acquire() sweeps out finished
 * entries, picks one with choose() or adds one with open(), and books the requests through
 * lease(). Dropping the lease undoes the booking, and the last one to go closes a spent carrier.
 * Without limits nothing is pooled.
 */
#include "transport/xhttp_pool.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "transport/xhttp_padding.h"

namespace torvale {
namespace {

Result<ValueRange> parse(std::string_view key, const std::string& text) {
    const auto range = parse_value_range(text, {});
    if (range) return *range;
    return fail(ErrorKind::InvalidData,
                "invalid " + std::string(key) + ": " + range.error().text());
}

}  // namespace

Result<XhttpPool> XhttpPool::make(XhttpCarrier::Server server,
                                  const std::optional<XhttpReuse>& reuse, TaskScope scope) {
    std::optional<Limits> limits;
    if (reuse) {
        server.keep_alive = std::chrono::seconds(reuse->keep_alive_period);
        // Concurrency and connections are drawn once for the whole pool. The other three stay
        // ranges, from which open() draws anew for each connection.
        limits = Limits{.concurrency = draw(TRY(parse("max-concurrency", reuse->max_concurrency))),
                        .connections = draw(TRY(parse("max-connections", reuse->max_connections))),
                        .uses = TRY(parse("c-max-reuse-times", reuse->max_uses)),
                        .requests = TRY(parse("h-max-request-times", reuse->max_requests)),
                        .seconds = TRY(parse("h-max-reusable-secs", reuse->max_seconds))};
    }
    return XhttpPool(std::move(server), limits, std::move(scope));
}

Task<Result<XhttpPool::Lease>> XhttpPool::acquire(size_t requests, DialContext context) {
    // Such a carrier never enters entries_, so no other stream gets it and reset() doesn't close
    // it.
    if (context.barred_node || !limits_) co_return XhttpCarrier::make(server_, scope_);
    for (;;) {
        // Spent entries that still have leases stay in the list and count as connections until the
        // last lease retires them.
        std::erase_if(entries_, [](const auto& entry) {
            if (!entry->is_retired && entry->in_use == 0 && entry->is_spent()) entry->retire();
            return entry->is_retired;
        });
        auto entry = choose(requests);
        const bool is_first = !entry;
        if (entry)
            ++entry->uses;
        else
            entry = open();
        Lease made = lease(entry, requests);
        // Whoever opened the connection goes ahead at once. Later ones wait until the server's
        // limit is known, with their booking already made, so that others see it meanwhile.
        if (is_first || entry->carrier->most_requests()) co_return made;
        // The server may admit fewer than most do. Then whoever is too many goes elsewhere.
        CO_TRY(co_await entry->carrier->settled(context));
        // Asks for 0 more because this lease is already in the count. If it doesn't fit, leaving
        // the loop body drops the lease and the search starts over.
        if (entry->has_room(0)) co_return made;
    }
}

// The deleter holds the entry, so the carrier lives as long as the lease, even after the pool has
// dropped it. requests_left falls by one for each lease, however many requests that books.
XhttpPool::Lease XhttpPool::lease(std::shared_ptr<Entry> entry, size_t requests) {
    ++entry->in_use;
    entry->reserved += requests;
    --entry->requests_left;
    const auto give_back = [entry, requests](XhttpCarrier*) {
        entry->reserved -= requests;
        if (--entry->in_use == 0 && !entry->is_retired && entry->is_spent()) entry->retire();
    };
    return Lease(entry->carrier.get(), give_back);
}

// The least used one that takes them; null: there has to be another.
std::shared_ptr<XhttpPool::Entry> XhttpPool::choose(size_t requests) {
    std::shared_ptr<Entry> best;
    // Until the wanted number of connections is open, each call leads to a new one. With 0 the
    // existing ones are tried first.
    if (entries_.size() < limits_->connections) return best;
    for (const auto& entry : entries_) {
        // As uses leaves out the first stream, a most_uses of 3 lets four streams in.
        const bool takes_more = entry->requests_left > 0 &&
                                (entry->most_uses == 0 || entry->uses < entry->most_uses) &&
                                (limits_->concurrency == 0 || entry->in_use < limits_->concurrency);
        if (takes_more && entry->has_room(requests) && (!best || entry->in_use < best->in_use))
            best = entry;
    }
    return best;
}

std::shared_ptr<XhttpPool::Entry> XhttpPool::open() {
    const auto entry = entries_.emplace_back(std::make_shared<Entry>());
    entry->carrier = XhttpCarrier::make(server_, scope_);
    // At least 1, since lease() takes one off right away and 0 would wrap around to no limit at
    // all.
    if (limits_->requests.high > 0)
        entry->requests_left = std::max<uint64_t>(draw(limits_->requests), 1);
    entry->most_uses = draw(limits_->uses);
    // Ten years; a larger draw could overflow the clock's time point.
    constexpr uint64_t kLongest = 10 * 365 * 24 * 3600;
    if (limits_->seconds.high > 0)
        entry->expires =
            Clock::now() + std::chrono::seconds(std::min(draw(limits_->seconds), kLongest));
    return entry;
}

// Closes carriers even under running leases. The list is emptied first, so the next acquire()
// connects anew, and is_retired keeps the leases from closing a second time.
void XhttpPool::reset() {
    for (const auto& entry : std::exchange(entries_, {}))
        entry->retire();
}

}  // namespace torvale
