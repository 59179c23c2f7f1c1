#pragma once

#include <memory>

#include "camouflage/disguise.h"

// Each kind of disguise, for `build_disguise` alone.
namespace torvale {

Result<std::shared_ptr<const Disguise>> make_reality(const RealityListener& options,
                                                     std::shared_ptr<ReplayFilter> memory);
Result<std::shared_ptr<const Disguise>> make_jls(const JlsListener& options,
                                                 std::shared_ptr<ReplayFilter> memory,
                                                 std::shared_ptr<KeyTrials> trials);
std::shared_ptr<const Disguise> make_shadow_tls(const ShadowTlsListener& options,
                                                std::shared_ptr<KeyTrials> trials);

}  // namespace torvale
