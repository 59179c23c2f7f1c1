#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <string_view>

#include "crypto/secret.h"

namespace torvale::mieru {

using Key = Secret<32>;
using Nonce = std::array<uint8_t, 24>;

// What a user's name and password come to. The key for the wire follows from it and the time, and
// is another one every two minutes.
class UserKey {
  public:
    UserKey(std::string_view name, std::string_view password);

    // Since 1970, the nearest one.
    using Window = std::chrono::duration<int64_t, std::ratio<120>>;
    static Window window_of(std::chrono::system_clock::time_point time);

    Key at(Window window) const;

  private:
    Key hash_;
};

// Gives the blocks that a connection's end seals, or opens, their nonces one after the other. Both
// blocks of a datagram have the same.
class NonceRun {
  public:
    enum class Blocks : uint8_t { OfStream, OfDatagram };

    NonceRun(const Nonce& first, Blocks blocks) : nonce_(first), blocks_(blocks) {}

    const Nonce& next();

  private:
    Nonce nonce_;
    const Blocks blocks_;
    bool is_used_ = false;
};

// A nonce says whose it is, to whoever knows the name, and so spares the server trying all users.
void add_hint(std::string_view user, Nonce& nonce);
bool has_hint(std::string_view user, const Nonce& nonce);

}  // namespace torvale::mieru
