#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "base/address.h"
#include "base/error.h"
#include "net/buffer.h"
#include "net/stream.h"

namespace torvale::netstack {

class TcpConnection;

// Hears that a socket may be able to go on. It is called from inside the stack:
// take note of it, and use the socket later.
class TcpWatcher {
  public:
    virtual ~TcpWatcher() = default;
    virtual void can_read() = 0;
    virtual void can_write() = 0;  // also: has connected, or failed to
};

// The user's end of one TCP connection of a stack. All operations return at
// once; what they cause leaves with the stack's next `serve`. It may outlive
// the stack. Dropping it closes the connection: in order when everything was
// read, else with a reset.
class TcpSocket {
  public:
    explicit TcpSocket(std::shared_ptr<TcpConnection> connection);
    TcpSocket(TcpSocket&&) = default;
    ~TcpSocket();

    const SocketAddress& own_address() const;
    const SocketAddress& peer_address() const;
    uint8_t dscp() const;  // of the packet that opened the connection

    // Null ends it. The watcher must outlive the socket or this.
    void watch(TcpWatcher* watcher);

    // True once it is; false: still under way.
    Result<bool> is_connected() const;

    // Nothing: none is there yet. An empty buffer: the end.
    Result<std::optional<Buffer>> read();

    // How many bytes it took; 0: wait for room.
    Result<size_t> write(Bytes data);

    // Takes all or nothing, and keeps the buffer instead of a copy. 0: wait for room.
    Result<size_t> write(Buffer& data);

    // Room that buffers from `read` have around their bytes.
    void shape_reads(FrameHint room);

    // Nothing follows what was written.
    void shutdown();

    // Resets the connection; the peer meets a failure.
    void abort();

    // How much of what was written the peer has still to acknowledge.
    size_t undelivered() const;

  private:
    std::shared_ptr<TcpConnection> connection_;
};

}  // namespace torvale::netstack
