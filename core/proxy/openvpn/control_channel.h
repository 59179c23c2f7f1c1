#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include "base/clock.h"
#include "net/buffer.h"
#include "proxy/openvpn/control_packet.h"
#include "proxy/openvpn/control_wrap.h"

namespace torvale::openvpn {

// Carries a stream of TLS records over packets that may get lost, as nothing but bytes and time: it
// numbers what it sends and repeats it until the server has it, and puts what comes in order.
class ControlChannel {
  public:
    // `repeats`: packets may get lost. The keys must outlive it.
    ControlChannel(const WrapKeys& keys, bool repeats);

    void open(Clock::time_point now);
    void send(Bytes records, Clock::time_point now);
    void receive(Bytes packet, Clock::time_point now);

    bool is_open() const { return server_.has_value(); }  // the server has answered
    std::vector<uint8_t> take_records() { return std::exchange(records_, {}); }

    // What has to go to the server now. An error ends the session.
    Result<std::vector<Buffer>> take_packets();

    // Repeats what the server doesn't have yet. To be called at `next_deadline`.
    void serve(Clock::time_point now);
    std::optional<Clock::time_point> next_deadline() const { return repeat_at_; }

    // The server wants to agree on the next key, with a TLS session of its own.
    struct Renewal {
        uint8_t key_id;
        Clock::time_point asked;
    };
    const std::optional<Renewal>& renewal() const { return renewal_; }
    void begin_renewal(Clock::time_point now);

    uint8_t key_id() const { return key_id_; }
    const SessionId& own_session() const { return own_; }
    SessionId server_session() const { return server_.value_or(SessionId()); }

  private:
    bool accepts(const ControlPacket& packet, Clock::time_point now);
    void deliver(const ControlPacket& packet);
    void add_ack(uint32_t number);
    std::vector<uint32_t> take_acks(size_t most);
    ControlPacket make(Opcode opcode, std::vector<uint32_t> acks) const;
    void send_reliably(Opcode opcode, Bytes payload, Clock::time_point now);
    void put_out(const ControlPacket& packet);

    ControlWrap wrap_;
    const bool repeats_;
    const bool has_own_key_;  // which the server gave to this client alone
    const SessionId own_;
    std::optional<SessionId> server_;
    uint8_t key_id_ = 0;

    uint32_t next_to_send_ = 0;
    std::map<uint32_t, ControlPacket> unacknowledged_;
    std::optional<Clock::time_point> repeat_at_;

    uint32_t next_to_come_ = 0;
    std::map<uint32_t, ControlPacket> early_;
    std::vector<uint32_t> acks_;         // to be sent
    std::vector<uint32_t> recent_acks_;  // sent, which may have got lost: the newest first

    std::vector<uint8_t> records_;
    std::optional<Renewal> renewal_;
    std::vector<Buffer> packets_;
    std::optional<Error> failure_;
};

}  // namespace torvale::openvpn
