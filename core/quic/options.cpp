#include "quic/options.h"

#include <algorithm>

namespace torvale::quic {

uint64_t scaled_send_window(uint64_t stream_window, uint64_t connection_window) {
    const uint64_t both = stream_window > UINT64_MAX / 2 ? UINT64_MAX : 2 * stream_window;
    return std::clamp<uint64_t>(std::min(connection_window, both), 10'000'000, 67'108'864);
}

}  // namespace torvale::quic
