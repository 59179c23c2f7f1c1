#include "netstack/congestion.h"

namespace torvale::netstack {

// Not written yet: nothing asks for it.
std::unique_ptr<CongestionControl> make_bbr(uint32_t segment_size, uint32_t seed, Time now) {
    return CongestionControl::make(Congestion::Cubic, segment_size, seed, now);
}

}  // namespace torvale::netstack
