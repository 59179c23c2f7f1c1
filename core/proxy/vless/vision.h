#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "base/bytes.h"
#include "base/error.h"
#include "crypto/uuid.h"

// Vision: most of what people send through a node is sealed by TLS already. It pads the handshake
// inside, whose lengths would show, and once that has come to its sealed data, the node seals them
// no second time.
namespace torvale {

// What becomes of the stream behind a block.
enum class VisionCommand : uint8_t {
    Continue,  // another block follows
    End,       // the payload goes on as it is
    Direct     // so it does, and no longer through what seals the way to the server
};

// Learns from the first buffers of both directions what the connection inside is.
class VisionFilter {
  public:
    void observe(Bytes data);

    bool is_tls() const { return is_tls_; }

    // For the block that carries this.
    VisionCommand command_for(Bytes content) const;

  private:
    void observe_server_hello(Bytes data);

    int buffers_left_ = 8;
    bool is_tls_ = false;
    bool has_server_hello_ = false;
    size_t hello_left_ = 0;  // of the ServerHello's record, which may come in pieces
    uint16_t suite_ = 0;
    bool may_go_direct_ = false;
};

// Puts one direction's payload into blocks.
class VisionBlocks {
  public:
    explicit VisionBlocks(const Uuid& user) : user_(user) {}

    // Adds the blocks of this payload, and says how the stream goes on behind them. What then needs
    // none any more is left in `payload`.
    VisionCommand add(Bytes& payload, VisionFilter& filter, std::vector<uint8_t>& wire);

  private:
    void add_block(VisionCommand command, Bytes content, bool is_long, std::vector<uint8_t>& wire);

    std::optional<Uuid> user_;  // the first block begins with it
};

// The head of a block that the other side has written.
struct VisionHead {
    size_t length = 0;
    VisionCommand command = VisionCommand::Continue;
    size_t content = 0;
    size_t padding = 0;

    // Absent while the bytes end before it does. The first one begins with the user.
    static Result<std::optional<VisionHead>> read(Bytes bytes, const Uuid* user);
};

}  // namespace torvale
