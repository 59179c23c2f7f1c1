#pragma once

#include <string_view>

#include "quic/bbr.h"
#include "quic/congestion.h"

namespace torvale::quic {

// The controllers that a profile can name: BBR, NewReno and, for every other name, Cubic. `packets`
// is BBR's first window, 0 for the usual one.
ControllerFactory find_controller(std::string_view name, uint64_t packets,
                                  std::string_view bbr_profile);

ControllerFactory make_bbr(std::string_view profile, uint64_t packets,
                           Bbr::Idleness idleness = Bbr::Idleness::FromNotice);

}  // namespace torvale::quic
