#include "quic/controllers.h"

#include "quic/cubic.h"
#include "quic/reno.h"

namespace torvale::quic {

ControllerFactory make_bbr(std::string_view profile, uint64_t packets, Bbr::Idleness idleness) {
    constexpr uint64_t kPacket = 1280;
    const uint64_t window = (packets ? packets : 32) * kPacket;
    return [&profile = find_bbr_profile(profile), window, idleness](Clock::time_point,
                                                                    size_t datagram_size) {
        return std::make_unique<Bbr>(profile, window, datagram_size, idleness);
    };
}

ControllerFactory find_controller(std::string_view name, uint64_t packets,
                                  std::string_view bbr_profile) {
    if (name == "bbr" || name == "bbr_ostra_v1" || name == "bbr_ostra_v2")
        return make_bbr(bbr_profile, packets, Bbr::Idleness::FromFlight);
    if (name == "new_reno")
        return [](Clock::time_point, size_t size) { return std::make_unique<Reno>(size); };
    return [](Clock::time_point, size_t size) { return std::make_unique<Cubic>(size); };
}

}  // namespace torvale::quic
