#pragma once

#include <array>
#include <string_view>

#include "datagram/stream_datagrams.h"

// What both ends of Trojan have in common. A client says the key of its password, a line end, the
// command, the destination as SOCKS5 writes it, and another line end; the payload follows at once.
namespace torvale {

enum class TrojanCommand : uint8_t { Connect = 1, Associate = 3 };

inline constexpr std::string_view kTrojanLineEnd = "\r\n";

using TrojanKey = std::array<char, 56>;
TrojanKey trojan_key(std::string_view password);

// No peer takes longer datagrams, and nobody could put the pieces of one together.
class TrojanFraming final : public DatagramFraming {
  public:
    static constexpr size_t kLongest = 8192;

    Result<> add(const Datagram& datagram, std::vector<uint8_t>& frames) override;
    Result<std::optional<Frame>> take(Bytes bytes) override;
};

}  // namespace torvale
