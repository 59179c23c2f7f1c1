#include "server/used_proofs.h"

namespace torvale {

bool UsedProofs::add(const Proof& proof, Time holds_until, Time now) {
    constexpr std::chrono::seconds kBetweenSweeps{120};
    // A clock that was set back must not keep them for ever.
    if (now < last_sweep_ || now - last_sweep_ >= kBetweenSweeps) {
        std::erase_if(used_, [now](const auto& proof) { return proof.second < now; });
        last_sweep_ = now;
    }
    return used_.emplace(proof, holds_until).second;
}

}  // namespace torvale
