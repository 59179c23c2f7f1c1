#pragma once

#include <span>

#include "proxy/snell/framing.h"
#include "proxy/snell/profile.h"

namespace torvale::snell {

// Bytes that look like something that a server might say, for the record with this number.
void fill(const Profile& profile, uint32_t record, std::span<uint8_t> out);

inline constexpr uint32_t kPrefix = UINT32_MAX;  // in place of a record

// The prefix has been filled before.
void hide_salt(const Profile& profile, const Salt& salt, std::span<uint8_t> prefix);
Salt find_salt(const Profile& profile, Bytes prefix);

// Between the padding of a record and what is sealed. Undoes itself.
void exchange(const Profile& profile, uint32_t record, std::span<uint8_t> padding,
              std::span<uint8_t> sealed);

}  // namespace torvale::snell
