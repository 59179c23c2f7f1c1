#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <variant>

#include "crypto/aead.h"
#include "crypto/aes.h"
#include "crypto/hash.h"
#include "crypto/replay_window.h"
#include "net/buffer.h"
#include "proxy/openvpn/key_exchange.h"
#include "proxy/openvpn/push_reply.h"

namespace torvale::openvpn {

// Seals and opens data packets under the keys of one exchange.
class DataKey {
  public:
    // What it puts around a packet, at most.
    static constexpr size_t kHeadRoom = 4 + 64 + 16 + 4 + 1;
    static constexpr size_t kTailRoom = 16;

    // Without a peer id, packets go out in the older form.
    DataKey(const KeyBlock& keys, const DataCipher& cipher, Hash hash,
            std::optional<uint32_t> peer_id, uint8_t key_id);

    uint8_t id() const { return id_; }

    // How much longer a packet of this size gets.
    size_t overhead() const;

    // In place. Fails when its numbers are used up.
    Result<> seal(Buffer& packet);

    // In place too. Absent for what isn't the peer's, or has come before.
    std::optional<std::span<uint8_t>> open(std::span<uint8_t> packet);

  private:
    struct Combined {
        Aead outgoing;
        Aead incoming;
        Secret<8> outgoing_nonce;  // what follows the packet's number in it
        Secret<8> incoming_nonce;
    };
    struct Chained {
        AesChainCipher outgoing;
        AesChainCipher incoming;
        Hmac outgoing_mark;
        Hmac incoming_mark;
        size_t mark_size;
    };

    void seal(const Combined& keys, uint32_t number, Buffer& packet) const;
    void seal(const Chained& keys, uint32_t number, Buffer& packet) const;
    std::optional<std::span<uint8_t>> open(const Combined& keys, size_t header,
                                           std::span<uint8_t> packet);
    std::optional<std::span<uint8_t>> open(const Chained& keys, std::span<uint8_t> packet);
    Bytes header() const { return Bytes(header_).first(header_size_); }

    const uint8_t id_;
    const size_t header_size_;
    const std::array<uint8_t, 4> header_;
    const std::variant<Combined, Chained> keys_;
    uint32_t sent_ = 0;
    ReplayWindow<64> received_;
};

}  // namespace torvale::openvpn
