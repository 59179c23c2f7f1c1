#pragma once

#include <cstdint>
#include <vector>

#include "base/clock.h"
#include "netstack/ip.h"
#include "netstack/link.h"

namespace torvale::netstack {

// Puts packets together again that were cut on their way. It keeps a few at a
// time and forgets what isn't complete within 3 seconds, so nobody can fill the
// memory with pieces.
class Reassembler {
  public:
    // The whole packet once its last piece is there, valid until the next call;
    // else empty.
    Bytes add(const IpFragment& fragment, Clock::time_point now);

  private:
    struct Range {
        size_t begin;
        size_t end;
    };
    struct Entry {
        uint8_t protocol;
        IpAddress source;
        IpAddress destination;
        uint32_t id;
        Clock::time_point started;
        size_t total = 0;  // 0: the last piece is still missing
        std::vector<uint8_t> header;
        std::vector<uint8_t> data;
        std::vector<Range> ranges;  // that are there: in order, apart from each other
    };

    bool insert(Entry& entry,
                const IpFragment& fragment);  // false: it can't be one packet
    void build(const Entry& entry);

    std::vector<Entry> entries_;  // oldest first
    std::vector<uint8_t> whole_;
};

// Sends one IP packet in pieces that fit the MTU. False: the link had no room
// for all of them.
bool send_in_fragments(Bytes packet, size_t mtu, uint32_t id, Link& link);

}  // namespace torvale::netstack
