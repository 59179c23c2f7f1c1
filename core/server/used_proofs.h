#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <map>

namespace torvale {

// What clients have proved themselves with lately, where a proof holds for some time: nobody can
// get in by saying it once more. All listeners share one, which outlives them. On the main loop.
class UsedProofs {
  public:
    using Proof = std::array<uint8_t, 16>;
    using Time = std::chrono::system_clock::time_point;

    // False: somebody has used it before. It is remembered for as long as it holds.
    bool add(const Proof& proof, Time holds_until, Time now);

  private:
    std::map<Proof, Time> used_;
    Time last_sweep_;
};

}  // namespace torvale
