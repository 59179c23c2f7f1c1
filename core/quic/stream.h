#pragma once

#include <memory>
#include <utility>

#include "net/stream.h"

namespace torvale::quic {

class Connection;
class Driver;
struct StreamState;

// One of a connection's streams. Dropping it ends it in order: what was written still arrives, and
// the peer is asked to say no more. It keeps the connection open.
class QuicStream final : public Stream {
  public:
    ~QuicStream() override;

    uint64_t id() const;
    bool is_one_way() const;  // only whoever opened it writes

    Task<Result<Buffer>> read() override;
    Task<Result<>> write(Bytes data) override;
    Task<Result<>> write_buffer(Buffer buffer) override;
    Task<Result<>> shutdown() override;
    Task<> break_off(Clock::duration patience) override;
    Task<bool> has_left() override;
    std::optional<SocketAddress> peer_address() const override;

    // Give one direction up at once, with an error code of the protocol above.
    void reset(uint64_t code);
    void stop_reading(uint64_t code);

    // From now on it lasts as long as the connection, also when it is dropped.
    void leave_open();

    // Keeps the object as long as the stream is in use.
    void hold(std::shared_ptr<const void> object) { held_ = std::move(object); }

    // Until the peer takes no more, or everything has arrived after `shutdown`.
    Task<> wait_until_written();

  private:
    friend class Connection;

    QuicStream(std::shared_ptr<Connection> connection, std::shared_ptr<StreamState> state)
        : connection_(std::move(connection)), state_(std::move(state)) {}

    const std::shared_ptr<Connection> connection_;
    const std::shared_ptr<StreamState> state_;
    std::shared_ptr<const void> held_;
};

}  // namespace torvale::quic
