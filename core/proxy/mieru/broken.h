#pragma once

#include <string>
#include <string_view>

#include "base/error.h"

namespace torvale::mieru {

// The peer doesn't keep to the protocol.
inline std::unexpected<Error> broken(std::string_view what) {
    return fail(ErrorKind::InvalidData, "mieru: " + std::string(what));
}

}  // namespace torvale::mieru
