#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

#include "mitm/rules/records.h"

namespace torvale::mitm {

// Whether a list of hosts has a host and port. The earliest entry that fits both decides. Asked for
// every connection, so it answers in a few steps, however long the list is, and takes no memory.
// Copies share what they know.
class HostMatcher {
  public:
    enum class Verdict : uint8_t { None, Included, Excluded };

    // Without a port of its own, an entry includes its hosts on 80 and 443 alone, or on every port
    // where it doesn't matter to the caller. It excludes them on every port.
    enum class Ports : uint8_t { Usual, Any };

    HostMatcher();  // no entries
    explicit HostMatcher(std::span<const HostPattern> patterns);

    // `host` is a name or an address, in any letter case.
    Verdict judge(std::string_view host, uint16_t port, Ports ports = Ports::Usual) const;

    bool includes(std::string_view host, uint16_t port, Ports ports = Ports::Usual) const {
        return may_include(port, ports) && judge(host, port, ports) == Verdict::Included;
    }

    // False: no host is included on this port. Takes next to no time.
    bool may_include(uint16_t port, Ports ports = Ports::Usual) const;
    bool has_inclusions() const;

  private:
    struct Tables;
    std::shared_ptr<const Tables> tables_;
};

}  // namespace torvale::mitm
