#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "base/clock.h"
#include "net/buffer.h"
#include "proxy/wireguard/message.h"
#include "proxy/wireguard/settings.h"

namespace torvale::wireguard {

// How messages look on the wire: as the protocol has them, or so that nobody recognises them. The
// marks of handshake messages cover the type that is really sent, so each message is laid out first
// and marked afterwards.
class Disguise {
  public:
    explicit Disguise(std::shared_ptr<const DisguiseSettings> settings);  // null: none

    // What goes ahead of the first message of a handshake, and how long it takes to prepare.
    std::chrono::milliseconds preparation(Clock::time_point now) const;
    std::vector<Buffer> packets_ahead(Clock::time_point now,
                                      std::chrono::system_clock::time_point wall);

    // A handshake message with its type, to be filled in, marked and closed.
    struct Layout {
        Buffer datagram;
        std::span<uint8_t> message;
    };
    Layout lay_out(MessageKind kind);
    void close(MessageKind kind, Buffer& datagram, const Reserved& reserved);

    // Makes a datagram of a data message, whose type is still to be written.
    void wrap_data(Buffer& message, const Reserved& reserved);

    // The message in a datagram, its type as it was sent. Absent: it is none.
    struct Found {
        MessageKind kind;
        std::span<uint8_t> message;
    };
    std::optional<Found> find(std::span<uint8_t> datagram) const;

  private:
    std::optional<MessageKind> recognise(Bytes datagram) const;
    std::optional<MessageKind> recognise_v3(Bytes datagram) const;
    bool has_header(MessageKind kind, Bytes datagram, uint32_t mask = 0) const;
    void write_type(MessageKind kind, std::span<uint8_t> message) const;
    void protect(MessageKind kind, std::span<uint8_t> datagram) const;
    bool sends_first_packets(Clock::time_point now) const;
    bool counts() const;

    const std::shared_ptr<const DisguiseSettings> settings_;
    const bool is_plain_;
    uint64_t sent_ = 0;                            // datagrams, as templates tell it
    std::optional<Clock::time_point> pause_ends_;  // of the first packets
};

}  // namespace torvale::wireguard
