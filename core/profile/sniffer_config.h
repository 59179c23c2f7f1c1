#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/address.h"
#include "base/number_ranges.h"

namespace torvale {

struct SniffProtocol {
    enum class Kind : uint8_t { Http, Tls, Quic };

    Kind kind = Kind::Http;
    std::vector<NumberRange> ports;  // empty: the protocol's own
    bool override_destination = false;
};

// Connections to or from here are left alone.
struct SniffExceptions {
    std::vector<IpNetwork> networks;
    std::vector<std::string> geoip;
    std::vector<std::string> rule_sets;
};

// The `sniffer` section of a profile: how names are learned from what clients send first.
struct SnifferConfig {
    bool enable = false;
    bool override_destination = false;
    bool force_dns_mapping = false;
    bool parse_pure_ip = false;
    std::vector<std::string> force_domains;
    std::vector<std::string> skip_domains;
    SniffExceptions skip_sources;
    SniffExceptions skip_destinations;
    std::vector<SniffProtocol> protocols;
};

}  // namespace torvale
