#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "base/error.h"
#include "platform/home.h"

namespace torvale {

// Passwords in the preferences are stored sealed with a key that lies elsewhere: who copies the
// file, or is shown it, has none of them.
class SealingKey {
  public:
    // From a file of its own in the home, made at the first use. Blocks.
    static Result<SealingKey> load(const Home& home);

    static constexpr size_t kSize = 32;
    static SealingKey of(std::span<const uint8_t, kSize> key);

    std::string seal(std::string_view text) const;  // an empty text stays empty

    // Texts that were never sealed are returned as they are. One that another key has sealed is
    // lost, which is logged.
    std::string open(std::string_view text) const;

  private:
    std::array<uint8_t, kSize> key_;
};

}  // namespace torvale
