#pragma once

#include <string_view>

#include "base/bytes.h"
#include "tunnel/sniffed_name.h"

namespace torvale {

// The host that an HTTP client asks for, from its first request: by the request line or the Host
// header in version 1, by :authority in version 2.
SniffedName sniff_http(Bytes data);

// The host of "host:port" in lower case. An address is no name.
SniffedName host_of_authority(std::string_view authority);

}  // namespace torvale
