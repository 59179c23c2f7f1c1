#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "base/address.h"
#include "proxy/mieru/keys.h"
#include "proxy/mieru/node.h"
#include "proxy/mieru/pattern.h"

namespace torvale::mieru {

// A node's options once they make sense.
struct NodeSettings {
    static Result<NodeSettings> read(const MieruOptions& options);

    uint16_t first_port, last_port;
    Network transport;
    UserKey key;
    unsigned multiplexing;  // how readily sessions share a link: 0, not at all, to 3
    bool waits_for_answer;  // before the connection counts as made
    std::shared_ptr<const TrafficPattern> pattern;
};

}  // namespace torvale::mieru
