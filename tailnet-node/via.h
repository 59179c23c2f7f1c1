#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <string_view>
#include <unordered_map>

#include "async/sync.h"
#include "net/packet_session.h"
#include "net/stream.h"
#include "tailnet-node/host.h"

namespace torvale::tailnet {

class ViaConnection;

// Connections that the host carries for the node: through its proxy, or as one of the network's own
// machines.
class Via {
  public:
    explicit Via(const Host& host) : host_(host) {}

    enum class Way : uint32_t { Proxy = 0, Tailnet = kViaTailnet };

    Task<Result<std::unique_ptr<Stream>>> connect(Way way, SocketAddress to);
    Task<Result<std::unique_ptr<PacketSession>>> open_udp(Way way, SocketAddress toward);

    // One that the host has opened by itself.
    std::unique_ptr<Stream> accept(uint64_t connection);

    void is_ready(uint64_t connection);  // the host says so, and may be wrong

  private:
    friend class ViaConnection;

    Task<Result<std::unique_ptr<ViaConnection>>> dial(uint32_t flags, SocketAddress to);

    const Host& host_;
    std::unordered_map<uint64_t, ViaConnection*> connections_;
};

}  // namespace torvale::tailnet
