#pragma once

#include <cstdint>
#include <variant>

#include "options/camouflage_listener.h"
#include "options/listener_tls.h"
#include "options/reality_listener.h"

namespace torvale {

// What stands between a listener's clients and its protocol; the first: nothing.
using ListenerSecurity =
    std::variant<std::monostate, ListenerTls, RealityListener, ShadowTlsListener, JlsListener>;

// Which blocks a protocol knows. ShadowTLS and JLS are known to all.
enum class SecurityBlocks : uint8_t { All, AllButReality, Camouflage };

// At most one block may be in use.
ListenerSecurity read_listener_security(SectionReader& reader, SecurityBlocks blocks);

// Refuses a listener that has nothing between its clients and its protocol, unless its user says
// that it may.
void require_security(SectionReader& reader, const ListenerSecurity& security,
                      std::string_view refusal);

}  // namespace torvale
