#pragma once

#include <array>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/error.h"
#include "net/buffer.h"
#include "proxy/shadowsocks/aead_stream.h"
#include "proxy/snell/mode.h"

// What both ends of Snell say to each other, sealed in frames.
namespace torvale::snell {

struct Keys {
    std::string psk;
    uint8_t version;  // 1 to 6
    SnellMode mode = SnellMode::Default;
};

using Salt = std::array<uint8_t, 16>;

// Both directions of one connection.
class Framing {
  public:
    static constexpr size_t kLongestDatagram = 0x3fff;  // with its address

    struct Frame {
        size_t length;               // how many bytes it took
        std::optional<Buffer> data;  // absent: more of it follows; empty: the end mark
    };

    virtual ~Framing() = default;

    virtual void add(Bytes data, std::vector<uint8_t>& out) = 0;
    virtual void add_whole(Bytes datagram, std::vector<uint8_t>& out) = 0;  // in a single frame
    virtual void add_end(std::vector<uint8_t>& out) = 0;

    // What the bytes begin with; absent while that isn't whole. After an error the peer is lost.
    virtual Result<std::optional<Frame>> take(Bytes bytes) = 0;
    virtual bool is_within_frame() const = 0;
};

// `admits` may refuse a peer's salt, once that has proved itself.
std::unique_ptr<Framing> make_framing(const Keys& keys,
                                      std::function<bool(Bytes)> admits = nullptr);

}  // namespace torvale::snell
