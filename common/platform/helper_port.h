#pragma once

#include <cstdint>
#include <string>

#include "base/error.h"
#include "ipc/helper.h"

namespace torvale {

// Where the helper service listens on 127.0.0.1, as it has published it in its folder.
Result<uint16_t> read_helper_port(const std::string& folder = ipc::kHelperRuntimeFolder);

}  // namespace torvale
