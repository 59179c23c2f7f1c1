#pragma once

#include "options/section_reader.h"

namespace torvale {

// For protocols that leave their encryption to whatever stands below them, which ShadowTLS only
// pretends to be.
inline void remark_on_shadow_tls(SectionReader& reader) {
    reader.remark(
        "shadow-tls doesn't encrypt, and this protocol doesn't either: everybody on the way can "
        "read the traffic and log in as its user");
}

}  // namespace torvale
