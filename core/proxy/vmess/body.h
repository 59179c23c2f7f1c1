#pragma once

#include <memory>
#include <optional>
#include <utility>

#include "datagram/stream_datagrams.h"
#include "net/stream.h"
#include "net/stream_reader.h"
#include "proxy/vmess/chunks.h"

namespace torvale::vmess {

// The payload of a connection in chunks. Both ends use the same one, each with its keys.
class ChunkStream final : public LayeredStream {
  public:
    ChunkStream(ChunkWriter writer, std::shared_ptr<ChunkReader> chunks,
                std::unique_ptr<Stream> stream)
        : LayeredStream(std::move(stream)),
          writer_(std::move(writer)),
          chunks_(std::move(chunks)),
          reader_(*below_) {}

    Task<Result<Buffer>> read() override;
    Task<Result<>> write(Bytes data) override;
    Task<Result<>> shutdown() override;

    // The last chunk says it, whatever is below.
    bool ends_both_ways() const override { return false; }

  private:
    ChunkWriter writer_;
    const std::shared_ptr<ChunkReader> chunks_;
    StreamReader reader_;
    bool has_ended_ = false;
};

// Datagrams, each in a chunk of its own.
class ChunkFraming final : public DatagramFraming {
  public:
    // Without a peer, each datagram begins with its IP address.
    ChunkFraming(ChunkWriter writer, std::shared_ptr<ChunkReader> chunks,
                 std::optional<Address> peer)
        : writer_(std::move(writer)), chunks_(std::move(chunks)), peer_(std::move(peer)) {}

    Result<> add(const Datagram& datagram, std::vector<uint8_t>& frames) override;
    Result<std::optional<Frame>> take(Bytes bytes) override;
    bool names_peers() const override { return !peer_; }

  private:
    ChunkWriter writer_;
    const std::shared_ptr<ChunkReader> chunks_;
    const std::optional<Address> peer_;
    bool has_ended_ = false;
};

}  // namespace torvale::vmess
