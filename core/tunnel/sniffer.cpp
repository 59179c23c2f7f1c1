#include "tunnel/sniffer.h"

#include <algorithm>
#include <span>

#include "async/race.h"
#include "base/domain_name.h"
#include "log/log.h"
#include "regex/shared_time.h"
#include "tunnel/http_sniff.h"
#include "tunnel/tls_sniff.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr auto kPatience = 1s;  // for the first byte, and again for all others
constexpr size_t kMostReadAhead = 64 * 1024;
constexpr auto kFailureLifetime = 10min;
constexpr int kHopeless = 6;
constexpr size_t kMostFailures = 128;

template <class Matchers, class Value>
bool matches_any(const Matchers& matchers, const Value& value) {
    const SharedTime time;
    return std::ranges::any_of(matchers, [&](const auto& one) { return one->matches(value); });
}

std::string key_text(const SniffFailures::Key& key) {
    if (key.first) return SocketAddress{*key.first, key.second}.text();
    return ":" + std::to_string(key.second);
}

struct Candidate {
    SniffedName (*sniff)(Bytes data);
    bool replaces;
    size_t needed = 1;
};

struct Found {
    std::string name;
    bool replaces;
};

Task<Result<Found>> read_name(StreamReader* client, std::vector<Candidate> candidates) {
    const auto give_up = [](const char* why) { return fail(ErrorKind::Other, why); };
    if (!co_await timeout(kPatience, client->need(1))) co_return give_up("reading ahead failed");
    const auto deadline = Clock::now() + kPatience;
    for (;;) {
        const Bytes data = client->buffered();
        std::vector<Candidate> left;
        for (Candidate& candidate : candidates) {
            if (candidate.needed <= data.size()) {
                SniffedName answer = candidate.sniff(data);
                if (auto* name = std::get_if<std::string>(&answer))
                    co_return Found{std::move(*name), candidate.replaces};
                const auto* more = std::get_if<NeedMore>(&answer);
                if (!more) continue;
                candidate.needed = more->bytes;
            }
            left.push_back(candidate);
        }
        if (left.empty()) co_return give_up("all sniffer failed");
        candidates = std::move(left);
        const size_t needed = std::ranges::min(candidates, {}, &Candidate::needed).needed;
        if (needed > kMostReadAhead) co_return give_up("sniffing buffer is full");
        if (!co_await timeout(deadline - Clock::now(), client->need(needed)))
            co_return give_up("reading ahead failed");
    }
}

}  // namespace

SniffFailures::Record* SniffFailures::find(const Key& key) {
    const auto found = std::ranges::find(records_, key, &Record::key);
    if (found == records_.end()) return nullptr;
    std::rotate(found, found + 1, records_.end());
    if (records_.back().expiry > Clock::now()) return &records_.back();
    records_.pop_back();
    return nullptr;
}

bool SniffFailures::is_hopeless(const Key& key) {
    const Record* record = find(key);
    return record && record->count >= kHopeless;
}

void SniffFailures::add(const Key& key) {
    if (!find(key)) records_.push_back({key, 0, {}});
    Record& record = records_.back();
    record.count++;
    record.expiry = Clock::now() + kFailureLifetime;
    if (records_.size() > kMostFailures) records_.erase(records_.begin());
}

void SniffFailures::forget(const Key& key) {
    if (find(key)) records_.pop_back();
}

Sniffer::Choice Sniffer::choose(const Metadata& metadata) const {
    if (metadata.is_inner()) return Choice::Skip;  // whatever a stranger writes into it
    if (metadata.destination_ip &&
        matches_any(settings_.skip_destination, *metadata.destination_ip))
        return Choice::Skip;
    if (matches_any(settings_.skip_source, metadata.request.source.ip)) return Choice::Skip;
    if (matches_any(settings_.force_domain, normalize_domain_name(metadata.host)))
        return Choice::Force;
    const bool is_wanted = (metadata.host.empty() && settings_.parse_pure_ip) ||
                           (metadata.dns_mode == DnsMode::RedirHost && settings_.force_dns_mapping);
    return is_wanted ? Choice::Sniff : Choice::Skip;
}

Task<bool> Sniffer::sniff_tcp(StreamReader* client, Metadata* metadata, bool must_replace) {
    std::vector<Candidate> candidates;
    const auto add = [&](const std::optional<SniffedProtocol>& protocol, auto sniff) {
        if (protocol && contains(protocol->ports, metadata->destination_port))
            candidates.push_back({sniff, protocol->override_destination || must_replace});
    };
    add(settings_.tls, sniff_tls);
    add(settings_.http, sniff_http);
    const Choice choice = candidates.empty() ? Choice::Skip : choose(*metadata);
    if (choice == Choice::Skip) co_return false;

    const SniffFailures::Key key{metadata->destination_ip, metadata->destination_port};
    if (choice == Choice::Sniff && failures_.is_hopeless(key)) {
        log_debug("[Sniffer] skip sniffing due to multiple failures dst={}", key_text(key));
        co_return false;
    }
    auto found = co_await read_name(client, std::move(candidates));
    if (!found) {
        if (choice == Choice::Sniff) failures_.add(key);
        log_debug("[Sniffer] all sniffing failed dst={} err={}", key_text(key),
                  found.error().text());
        co_return false;
    }
    if (!apply(std::move(found->name), found->replaces, *metadata)) co_return false;
    failures_.forget(key);
    co_return true;
}

bool Sniffer::wants_quic(const Metadata& metadata) const {
    return settings_.quic && contains(settings_.quic->ports, metadata.destination_port) &&
           choose(metadata) != Choice::Skip;
}

bool Sniffer::apply_quic(std::string name, Metadata& metadata) const {
    return apply(std::move(name), settings_.quic->override_destination, metadata);
}

bool Sniffer::apply(std::string name, bool replaces, Metadata& metadata) const {
    // Clients also send addresses, or nonsense, and names with hyphens where none belong.
    std::string without_hyphens = name;
    std::ranges::replace(without_hyphens, '-', '_');
    if (!is_host_name(without_hyphens)) return false;
    if (matches_any(settings_.skip_domain, normalize_domain_name(name))) {
        log_debug("[Sniffer] skip sni host={}", name);
        return false;
    }
    if (replaces) {
        log_debug("[Sniffer] sniff success, replace domain from={} to={}", metadata.host, name);
        metadata.host = name;
        metadata.destination_ip.reset();
    }
    metadata.sniff_host = std::move(name);
    metadata.dns_mode = DnsMode::Normal;
    return true;
}

}  // namespace torvale
