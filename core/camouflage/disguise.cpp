#include "camouflage/disguise.h"

#include <utility>
#include <variant>

#include "camouflage/disguises.h"

namespace torvale {

Result<std::shared_ptr<const Disguise>> build_disguise(const ListenerSecurity& options,
                                                       std::shared_ptr<ReplayFilter> memory,
                                                       std::shared_ptr<KeyTrials> trials) {
    if (const auto* reality = std::get_if<RealityListener>(&options))
        return make_reality(*reality, std::move(memory));
    if (const auto* jls = std::get_if<JlsListener>(&options))
        return make_jls(*jls, std::move(memory), std::move(trials));
    if (const auto* shadow_tls = std::get_if<ShadowTlsListener>(&options))
        return make_shadow_tls(*shadow_tls, std::move(trials));
    return nullptr;
}

}  // namespace torvale
