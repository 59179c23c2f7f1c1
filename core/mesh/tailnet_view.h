#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "base/address.h"
#include "mesh/tailnet_records.h"

namespace torvale::mesh {

// What the tailnet has of names and addresses, in the form in which it's looked up.
class TailnetTables {
  public:
    TailnetTables() = default;  // of no tailnet

    // `own_networks` are those that this machine is in without the tailnet. They keep their
    // addresses, whichever peer announces them too.
    TailnetTables(const Digest& digest, std::span<const IpNetwork> own_networks);

    bool has_name(std::string_view name) const;  // in normal form
    const std::string* peer_of(const IpAddress& ip) const;
    const std::string* router_of(const IpAddress& ip) const;  // the peer before the address

    // The search domains' names for one without a domain, as far as the tailnet has them.
    std::vector<std::string> search_names(std::string_view name) const;

    const std::vector<std::string>& suffixes() const { return suffixes_; }

    struct Overlap {
        std::string route;  // "192.168.1.0/24 of nas"
        std::string own_network;
    };
    const std::vector<Overlap>& overlaps() const { return overlaps_; }  // routes that are left out

  private:
    struct Route {
        IpNetwork network;
        std::string peer;
    };

    void add_routes(const Peer& peer, std::span<const IpNetwork> own_networks);
    bool is_own(const IpAddress& ip) const;

    std::vector<std::string> suffixes_;
    std::vector<std::string> search_domains_;
    std::unordered_set<std::string> names_;
    std::vector<IpAddress> own_addresses_;
    std::unordered_map<IpAddress, std::string> peers_;
    std::vector<Route> routes_;  // the longest prefix first
    std::vector<Overlap> overlaps_;
};

// Names and addresses that were a tailnet's before a change of nodes. They stay out of others'
// hands until the next node is in.
struct TailnetClaims {
    std::vector<std::shared_ptr<const TailnetTables>> tables;  // the newest first
    std::vector<std::string> suffixes;

    bool has_name(std::string_view name) const;  // in normal form
};

// In normal form, sorted, each once.
std::vector<std::string> normalize_suffixes(std::vector<std::string> suffixes);

// Both in normal form.
bool is_under(std::string_view name, std::span<const std::string> suffixes);

}  // namespace torvale::mesh
