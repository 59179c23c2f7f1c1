#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "options/section_reader.h"

// What Shadowsocks and Snell put before their protocol: a little HTTP or TLS with a harmless host.
namespace torvale {

inline constexpr std::string_view kHarmlessHost = "bing.com";

// Of a node, as written.
struct SimpleObfs {
    std::string mode;
    std::string host;
};

inline SimpleObfs read_simple_obfs(SectionReader& reader) {
    return {reader.text("mode"), reader.optional_text("host").value_or(std::string(kHarmlessHost))};
}

enum class ObfsDisguise : uint8_t { None, Http, Tls };  // of a listener

}  // namespace torvale
