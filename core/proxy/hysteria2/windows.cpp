#include "proxy/hysteria2/windows.h"

#include <algorithm>

namespace torvale {
namespace {

uint64_t read_window(SectionReader& reader, std::string_view initial_key, std::string_view max_key,
                     uint64_t fallback) {
    const auto initial = reader.number<uint64_t>(initial_key, kReceiveWindow);
    const auto highest = reader.number<uint64_t>(max_key, kReceiveWindow);
    return std::max(initial == 0 ? fallback : initial, highest == 0 ? fallback : highest);
}

}  // namespace

HysteriaWindows read_hysteria_windows(SectionReader& reader) {
    return {.stream = read_window(reader, "initial-stream-receive-window",
                                  "max-stream-receive-window", 8 << 20),
            .connection = read_window(reader, "initial-connection-receive-window",
                                      "max-connection-receive-window", 20 << 20)};
}

}  // namespace torvale
