#pragma once

#include <memory>
#include <optional>
#include <utility>

#include "async/fd.h"
#include "net/stream.h"

namespace torvale {

// A connected TCP or Unix stream socket. The peer receives all that was written, also after this is
// gone and whatever it still says itself, unless the connection was broken off.
class TcpStream final : public Stream {
  public:
    explicit TcpStream(int descriptor);  // owns it

    // An accepted TCP connection, which has the options of its listener. What is not known of its
    // two ends is asked for when needed.
    TcpStream(int descriptor, std::optional<SocketAddress> peer,
              std::optional<SocketAddress> local);
    ~TcpStream() override;

    Task<Result<Buffer>> read() override;
    Task<Result<>> write(Bytes data) override;
    Task<Result<>> shutdown() override;
    Task<> break_off(Clock::duration patience) override;
    Task<bool> has_left() override;

    Fd* tcp_socket() override { return is_tcp_ ? &fd_ : nullptr; }
    std::optional<SocketAddress> peer_address() const override;
    std::optional<SocketAddress> local_address() const;

    bool leave_loop() override;
    void join_loop() override;

    // Waits until a write would be taken, at least in part.
    Task<> has_room();

    // Waits until a non-blocking connect has come to its end.
    Task<Result<>> connected();

    // Keeps the object until just before the socket closes.
    void keep(std::shared_ptr<void> companion) { companion_ = std::move(companion); }

  private:
    // Nothing when it would block.
    std::optional<Result<Buffer>> try_read();
    std::optional<Result<>> try_write(Bytes& data);
    Task<Result<Buffer>> read_when_ready();
    Task<Result<>> write_when_ready(Bytes data);

    Fd fd_;
    bool is_tcp_;
    mutable std::optional<SocketAddress> peer_;  // once somebody has asked
    mutable std::optional<SocketAddress> local_;
    bool has_said_end_ = false;
    bool has_heard_end_ = false;
    bool is_broken_off_ = false;
    std::shared_ptr<void> companion_;
};

}  // namespace torvale
