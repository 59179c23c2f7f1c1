#pragma once

#include <functional>
#include <memory>
#include <utility>

#include "async/sync.h"
#include "net/udp_socket.h"

namespace torvale {

// The UDP socket of an inbound, through which many flows are answered at the same time.
class DatagramSocket final : public PacketSession {
  public:
    explicit DatagramSocket(std::unique_ptr<UdpSocket> socket) : socket_(std::move(socket)) {}

    const UdpSocket& udp() const { return *socket_; }

    Task<Result<>> send(DatagramBatch batch) override;
    Task<Result<DatagramBatch>> receive() override { return socket_->receive(); }

    // Hands over whatever comes. Errors cost a pause; it never ends by itself.
    Task<> receive_all(std::function<void(DatagramBatch)> take);

    // Whoever still has the socket can send no more. Nobody may be receiving.
    Task<> close();

  private:
    std::unique_ptr<UdpSocket> socket_;
    Mutex sending_;
};

}  // namespace torvale
