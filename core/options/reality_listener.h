#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/address.h"
#include "options/section_reader.h"

namespace torvale {

// How fast an impostor may speak with the other site, in bytes.
struct FallbackLimit {
    uint64_t after = 0;
    uint64_t per_second = 0;  // 0: as he likes
    uint64_t burst_per_second = 0;
};

// A listener that looks like another site's TLS server to everybody who lacks its key.
struct RealityListener {
    Address cover = DomainAddress();  // the other site
    std::string cover_proxy;          // the outbound that leads there; empty: route
    std::array<uint8_t, 32> private_key{};
    std::vector<std::array<uint8_t, 8>> short_ids;  // filled up with zeros
    std::vector<std::string> server_names;
    std::chrono::microseconds max_time_difference{0};  // 0: clocks don't matter
    FallbackLimit upload;
    FallbackLimit download;
};

// Reads the block `reality-config`. Absent: there is none, or none with a key.
std::optional<RealityListener> read_reality_listener(SectionReader& reader);

// "host:port" of a site to hide behind; absent for any other text.
std::optional<Address> parse_cover_site(std::string_view text);

}  // namespace torvale
