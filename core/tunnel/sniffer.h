#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "async/task.h"
#include "base/address.h"
#include "base/clock.h"
#include "base/matchers.h"
#include "base/number_ranges.h"
#include "net/stream_reader.h"
#include "tunnel/metadata.h"

namespace torvale {

struct SniffedProtocol {
    std::vector<NumberRange> ports;  // never empty
    bool override_destination = false;
};

struct SniffSettings {
    std::optional<SniffedProtocol> tls;  // each absent: not sniffed
    std::optional<SniffedProtocol> http;
    std::optional<SniffedProtocol> quic;
    std::vector<std::shared_ptr<const DomainMatcher>> force_domain;
    std::vector<std::shared_ptr<const DomainMatcher>> skip_domain;
    std::vector<std::shared_ptr<const IpMatcher>> skip_source;
    std::vector<std::shared_ptr<const IpMatcher>> skip_destination;
    bool force_dns_mapping = false;  // also when the name came from an earlier DNS answer
    bool parse_pure_ip = false;      // when there is no name at all
};

// Destinations on which sniffing keeps failing: servers that speak first, say. Looking at them
// would only hold up their connections.
class SniffFailures {
  public:
    using Key = std::pair<std::optional<IpAddress>, uint16_t>;

    bool is_hopeless(const Key& key);
    void add(const Key& key);
    void forget(const Key& key);

  private:
    struct Record {
        Key key;
        int count;
        Clock::time_point expiry;
    };

    Record* find(const Key& key);

    std::vector<Record> records_;  // the one that was asked for last is at the end
};

// Learns the name of the host that a client means from what it sends first, and puts it into the
// metadata. One belongs to each applied profile; it remembers where that was in vain.
class Sniffer {
  public:
    explicit Sniffer(SniffSettings settings) : settings_(std::move(settings)) {}

    // Reads ahead where the settings want it, for two seconds at most; the bytes stay in `client`.
    // True when the metadata has a name now. With `must_replace`, the name takes the place of a
    // destination that is of no use.
    Task<bool> sniff_tcp(StreamReader* client, Metadata* metadata, bool must_replace);

    // For datagrams, whose sender reads them itself.
    bool wants_quic(const Metadata& metadata) const;
    bool apply_quic(std::string name, Metadata& metadata) const;

  private:
    enum class Choice : uint8_t { Skip, Sniff, Force };

    Choice choose(const Metadata& metadata) const;
    bool apply(std::string name, bool replaces, Metadata& metadata) const;

    SniffSettings settings_;
    SniffFailures failures_;
};

}  // namespace torvale
