#include "mesh/tailnet_view.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/domain_name.h"

namespace torvale::mesh {
namespace {

bool overlap(const IpNetwork& a, const IpNetwork& b) {
    const IpNetwork& wider = a.prefix_length < b.prefix_length ? a : b;
    return wider.contains((&wider == &a ? b : a).address);
}

// Not a default route, nor one of IPv6 that has all of IPv4 inside.
bool is_usable(const IpNetwork& network) {
    const IpAddress& ip = network.address;
    return network.prefix_length && IpAddress::from_bytes(ip.octets()).family == ip.family;
}

}  // namespace

TailnetTables::TailnetTables(const Digest& digest, std::span<const IpNetwork> own_networks) {
    if (!digest.is_ready()) return;
    suffixes_ = digest.dns.local;
    std::ranges::copy(digest.dns.forward, std::back_inserter(suffixes_));
    suffixes_ = normalize_suffixes(std::move(suffixes_));
    for (const std::string& domain : digest.dns.search)
        search_domains_.push_back(normalize_domain_name(domain));

    names_.insert(normalize_domain_name(digest.self->dns_name));
    for (const Peer& peer : digest.peers)
        names_.insert(normalize_domain_name(peer.dns_name));
    for (const Record& record : digest.dns.extra)
        names_.insert(normalize_domain_name(record.name));
    names_.erase("");

    own_addresses_ = digest.self->addrs;
    std::vector<IpNetwork> kept;
    std::ranges::copy_if(own_networks, std::back_inserter(kept), [&](const IpNetwork& network) {
        return is_usable(network) && !is_own(network.address);
    });
    for (const Peer& peer : digest.peers) {
        for (const IpAddress& ip : peer.addrs)
            peers_[ip] = peer.label();
        add_routes(peer, kept);
    }
}

void TailnetTables::add_routes(const Peer& peer, std::span<const IpNetwork> own_networks) {
    for (const std::string& text : peer.routes) {
        const auto network = IpNetwork::parse(text);
        if (!network || !is_usable(*network)) continue;
        const auto own = std::ranges::find_if(
            own_networks, [&](const IpNetwork& other) { return overlap(*network, other); });
        if (own != own_networks.end()) {
            overlaps_.push_back({text + " of " + peer.label(), own->text()});
            continue;
        }
        const auto length = [](const Route& route) { return route.network.prefix_length; };
        routes_.insert(
            std::ranges::upper_bound(routes_, network->prefix_length, std::greater(), length),
            {*network, peer.label()});
    }
}

bool TailnetTables::is_own(const IpAddress& ip) const {
    return std::ranges::find(own_addresses_, ip) != own_addresses_.end();
}

bool TailnetTables::has_name(std::string_view name) const {
    return names_.contains(std::string(name)) || is_under(name, suffixes_);
}

const std::string* TailnetTables::peer_of(const IpAddress& ip) const {
    if (is_own(ip)) return nullptr;
    const auto found = peers_.find(ip);
    return found == peers_.end() ? router_of(ip) : &found->second;
}

const std::string* TailnetTables::router_of(const IpAddress& ip) const {
    if (is_own(ip)) return nullptr;
    const auto found = std::ranges::find_if(
        routes_, [&](const Route& route) { return route.network.contains(ip); });
    return found == routes_.end() ? nullptr : &found->peer;
}

std::vector<std::string> TailnetTables::search_names(std::string_view name) const {
    std::vector<std::string> names;
    if (name.empty() || name.contains('.')) return names;
    for (const std::string& domain : search_domains_) {
        std::string candidate = normalize_domain_name(name) + "." + domain;
        if (has_name(candidate)) names.push_back(std::move(candidate));
    }
    return names;
}

bool TailnetClaims::has_name(std::string_view name) const {
    return is_under(name, suffixes) ||
           std::ranges::any_of(tables, [&](const auto& one) { return one->has_name(name); });
}

std::vector<std::string> normalize_suffixes(std::vector<std::string> suffixes) {
    for (std::string& suffix : suffixes)
        suffix = normalize_domain_name(suffix);
    std::ranges::sort(suffixes);
    const auto twice = std::ranges::unique(suffixes);
    suffixes.erase(twice.begin(), twice.end());
    std::erase(suffixes, "");
    return suffixes;
}

bool is_under(std::string_view name, std::span<const std::string> suffixes) {
    return std::ranges::any_of(
        suffixes, [&](const std::string& suffix) { return is_in_domain(name, suffix); });
}

}  // namespace torvale::mesh
