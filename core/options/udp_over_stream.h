#pragma once

#include <cstdint>
#include <string>

#include "options/section_reader.h"

namespace torvale {

// Whether datagrams go through a stream of their own, and in which form.
struct UdpOverStream {
    bool enabled = false;
    uint8_t version = 0;  // 0: the default
};

// Reads `key` and the key of the same name with "-version".
inline UdpOverStream read_udp_over_stream(SectionReader& reader, std::string key) {
    const bool enabled = reader.flag(key);
    const auto version = reader.number<uint32_t>(key + "-version");
    return {enabled, version < 256 ? static_cast<uint8_t>(version) : uint8_t{0}};
}

}  // namespace torvale
