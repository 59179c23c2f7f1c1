#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/address.h"
#include "crypto/uuid.h"
#include "datagram/stream_datagrams.h"
#include "net/stream_reader.h"

// What both ends of VLESS have in common. A client says who it is and where it wants to go, and the
// payload follows at once. The server's answer is two bytes in front of its own first payload.
namespace torvale {

enum class VlessCommand : uint8_t { Connect = 1, Datagrams = 2, Frames = 3 };

struct VlessRequest {
    Uuid user;
    std::string flow;  // empty: the payload travels as it is
    VlessCommand command = VlessCommand::Connect;
    std::optional<Address> destination;  // mux frames have their own

    Result<> append_to(std::vector<uint8_t>& bytes) const;

    // Takes nothing of what follows. Whoever breaks the form gets an error.
    static Task<Result<VlessRequest>> read(StreamReader* reader);
};

inline constexpr std::string_view kVisionFlow = "xtls-rprx-vision";

// Version 0, and no additions.
inline constexpr uint8_t kVlessAnswer[] = {0, 0};

// Its length, with additions if there are any; absent while it is incomplete.
Result<std::optional<size_t>> read_vless_answer(Bytes bytes);

// Datagrams with their IP addresses. Names have no form here.
class VlessPacketFraming final : public DatagramFraming {
  public:
    Result<> add(const Datagram& datagram, std::vector<uint8_t>& frames) override;
    Result<std::optional<Frame>> take(Bytes bytes) override;
};

}  // namespace torvale
