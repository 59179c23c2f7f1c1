#include "realm/directory.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <utility>

#include "base/hex.h"
#include "base/random.h"
#include "crypto/secret.h"

namespace torvale::realm {
namespace {

constexpr size_t kMostEvents = 16;  // that a server hasn't heard yet
constexpr size_t kMostWaits = 16;   // for one server

}  // namespace

// Whoever hears or waits knows at once.
Directory::Entry::~Entry() {
    while (events->try_receive()) {
    }
    events->close();
    for (const auto& [nonce, waiting] : waits)
        if (const auto wait = waiting.lock()) {
            wait->is_over = true;
            wait->changed.wake_all();
        }
}

std::shared_ptr<Directory::Events> Directory::new_events() {
    return std::make_shared<Events>(kMostEvents);
}

Directory::Entry* Directory::find(const std::string& realm, std::string_view session) {
    const auto found = entries_.find(realm);
    const bool is_known = found != entries_.end() &&
                          is_equal_secret(as_bytes(found->second->session), as_bytes(session));
    return is_known ? found->second.get() : nullptr;
}

Result<Directory::Entry*> Directory::find_valid(const std::string& realm, std::string_view session,
                                                Time now) {
    Entry* entry = find(realm, session);
    if (!entry || entry->expires < now) return refuse(kInvalidSessionToken);
    return entry;
}

Result<std::string> Directory::enter(std::string realm, Texts addresses, std::string ip, Time now) {
    if (entries_.contains(realm)) return refuse(kRealmTaken);
    if (limits_.realms && entries_.size() >= limits_.realms) return refuse(kTooManyRealms);
    const auto is_of_ip = [&](const auto& entry) { return entry.second->ip == ip; };
    if (limits_.realms_of_ip &&
        size_t(std::ranges::count_if(entries_, is_of_ip)) >= limits_.realms_of_ip)
        return refuse(kTooManyOfIp);
    std::array<uint8_t, 16> session;
    fill_random(session);
    auto entry = std::make_unique<Entry>(to_hex(session), std::move(addresses), std::move(ip),
                                         now + std::chrono::seconds(kLifeOfRealm));
    return entries_.emplace(std::move(realm), std::move(entry)).first->second->session;
}

Result<> Directory::check(const std::string& realm, std::string_view session, Time now) {
    TRY(find_valid(realm, session, now));
    return {};
}

Result<> Directory::renew(const std::string& realm, std::string_view session,
                          std::optional<Texts> addresses, Time now) {
    Entry* entry = TRY(find_valid(realm, session, now));
    entry->expires = now + std::chrono::seconds(kLifeOfRealm);
    if (addresses) entry->addresses = std::move(*addresses);
    entry->events->try_send(
        {"heartbeat_ack", json::write(TimeToLive())});  // or it has enough to hear
    return {};
}

Result<> Directory::leave(const std::string& realm, std::string_view session, Time now) {
    TRY(find_valid(realm, session, now));
    entries_.erase(realm);
    return {};
}

void Directory::drop_expired(Time now) {
    std::erase_if(entries_, [&](const auto& entry) { return entry.second->expires < now; });
}

Result<std::shared_ptr<Directory::Events>> Directory::events(const std::string& realm,
                                                             std::string_view session, Time now) {
    Entry* entry = TRY(find_valid(realm, session, now));
    const bool has_listener = entry->events.use_count() > 1;
    if (has_listener) std::exchange(entry->events, new_events())->close();  // it hears the rest
    return entry->events;
}

Result<Directory::Attempt> Directory::call(const std::string& realm, Meeting client, Time now) {
    const auto found = entries_.find(realm);
    if (found == entries_.end() || found->second->expires < now) return refuse(kRealmNotFound);
    Entry& entry = *found->second;
    std::erase_if(entry.waits, [](const auto& wait) { return wait.second.expired(); });
    if (entry.waits.size() >= kMostWaits || entry.waits.contains(client.nonce))
        return refuse(kTooManyAttempts);
    if (!entry.events->try_send({"punch", json::write(client)})) return refuse(kTooManyEvents);
    const auto wait = std::make_shared<Wait>();
    entry.waits[client.nonce] = wait;
    return Attempt{entry.addresses, wait};
}

Result<> Directory::answer(const std::string& realm, std::string_view session,
                           const std::string& nonce, Texts addresses) {
    Entry* entry = find(realm, session);
    const auto waiting = entry ? entry->waits.extract(nonce) : decltype(entry->waits)::node_type();
    const auto wait = waiting ? waiting.mapped().lock() : nullptr;
    if (!wait) return refuse(kAttemptNotFound);
    wait->answer = std::move(addresses);
    wait->changed.wake_all();
    return {};
}

}  // namespace torvale::realm
