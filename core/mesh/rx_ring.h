#pragma once

#include <cstddef>
#include <functional>

#include "base/bytes.h"
#include "mesh/node_library.h"

namespace torvale::mesh {

// The core's end of the ring through which a node's packets come. Belongs to one thread.
class RxRingReader {
  public:
    static constexpr size_t kMostAtOnce = 1024;

    // Takes the ring over, which must not be null, and gives it back in the end.
    RxRingReader(const NodeLibrary& library, int64_t node, RxRing* ring)
        : library_(library), node_(node), ring_(*ring) {}
    RxRingReader(const RxRingReader&) = delete;
    ~RxRingReader();

    // Gives each packet that waits to `deliver`, where it lies in the ring, up to a bound. False:
    // none was there.
    bool drain(const std::function<void(Bytes)>& deliver);

    // Asks the library for a call when packets come. False: some have come already.
    bool park();
    void unpark() { ring_.core_parked = 0; }

    // Drops what waits and lets the library go on. The first to read has to do it, too.
    void reset();

  private:
    uint64_t close();
    void wake_library();
    Bytes packet_at(uint32_t position) const;

    const NodeLibrary& library_;
    const int64_t node_;
    RxRing& ring_;
};

}  // namespace torvale::mesh
