#pragma once

#include <cstdint>
#include <string>

namespace torvale {

// How people call a key, which is a USB HID usage with its page: 0x70004 is "A".
std::string key_name(uint32_t usage);

}  // namespace torvale
