#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "base/address.h"
#include "base/error.h"
#include "netstack/link.h"
#include "netstack/tcp_receiver.h"
#include "netstack/tcp_segment.h"
#include "netstack/tcp_sender.h"
#include "netstack/tcp_socket.h"
#include "netstack/time.h"

namespace torvale::netstack {

struct TcpEnds {
    SocketAddress own;
    SocketAddress peer;

    bool operator==(const TcpEnds&) const = default;
};

// What a connection asks of the stack that it belongs to.
class TcpStack {
  public:
    virtual void schedule(TcpConnection& connection) = 0;     // call its `serve` soon
    virtual void established(TcpConnection& connection) = 0;  // that the peer has opened

    // An answer to what may be anybody's segment is left out when there are too
    // many.
    virtual void send_reset(const TcpEnds& ends, uint32_t sequence,
                            std::optional<uint32_t> acknowledgement, bool is_answer) = 0;

    Link& link;
    const LinkAbilities abilities;
    size_t sent = 0;      // bytes of all connections, since the stack is served
    size_t turn_end = 0;  // by then, the next connection has its turn

  protected:
    TcpStack(Link& l, LinkAbilities a) : link(l), abilities(a) {}
    ~TcpStack() = default;
};

// One TCP connection: the states of its life, and what it sends when. Segments
// and the time come in through `receive` and `serve`. The stack holds it while
// it lives, its socket for as long as somebody may read.
class TcpConnection : public std::enable_shared_from_this<TcpConnection> {
  public:
    enum class State : uint8_t {
        SynSent,
        SynReceived,
        Established,
        FinWait1,   // our FIN is out
        FinWait2,   // and acknowledged
        CloseWait,  // the peer's has come
        Closing,    // both are out, ours not acknowledged
        LastAck,    // the peer's came first, ours is out
        TimeWait,
        Closed,
    };

    // `syn` is the segment that asks for the connection, or null for one that we
    // open.
    TcpConnection(TcpStack& stack, const TcpEnds& ends, size_t mtu, Congestion congestion,
                  uint32_t first, const TcpSegment* syn, uint8_t dscp, Time now);

    // From the stack.
    void receive(const TcpSegment& segment, Time now);
    void path_refuses(ErrorKind why, uint32_t sequence);
    void path_is_narrower(size_t mtu, uint32_t sequence);
    bool serve(Time now);  // false: the link is full or the turn over
    Time next_deadline() const;
    void reset(ErrorKind why);  // and tell the peer
    void end() { close({}); }
    void leave_stack();
    bool is_in_stack() const { return stack_ != nullptr; }

    const TcpEnds& ends() const { return ends_; }
    State state() const { return state_; }
    bool is_new_start(const TcpSegment& syn) const;  // of another connection with the same ends
    uint8_t dscp() const { return dscp_; }

    // From the user, see `TcpSocket`.
    void watch(TcpWatcher* watcher) { watcher_ = watcher; }
    void drop_user();
    Result<bool> is_connected() const;
    Result<std::optional<Buffer>> read();
    Result<size_t> write(Bytes data);
    Result<size_t> write(Buffer& data);
    void shutdown();
    void abort() {
        if (state_ != State::Closed) reset(ErrorKind::ConnectionReset);
    }
    size_t undelivered() const;
    void shape_reads(FrameHint room) { receiver_.shape(room); }

    // For the stack's own lists.
    bool is_scheduled = false;
    size_t place = 0;        // among the stack's connections
    size_t timer_place = 0;  // among those, by `timer`
    Time timer = kNever;

  private:
    static constexpr Time kLongestGoodbye = 60 * kSecond;
    static constexpr Time kLongestSilence = 7440 * kSecond;

    Result<size_t> room_to_write(size_t wanted);
    bool is_synchronized() const { return state_ > State::SynReceived && state_ < State::Closed; }
    bool is_open_to_data() const {
        return state_ == State::Established || state_ == State::FinWait1 ||
               state_ == State::FinWait2;
    }

    // tcp_input.cpp
    void negotiate(const TcpSegment& syn);
    void receive_answer(const TcpSegment& segment, Time now);  // to our SYN
    void establish(Time now);
    bool accept_handshake(const TcpSegment& segment, Time now);
    void acknowledge(const TcpSegment& segment, Time now);
    void receive_data(const TcpSegment& segment, Time now);
    void receive_end(Time now);
    void close(std::optional<ErrorKind> why);

    // tcp_output.cpp
    enum class Sent : uint8_t { Yes, Nothing, LinkIsFull };
    bool output(Time now);  // false: as above
    bool send_syn(Time now);
    bool send_lost(Time now);
    bool send_new(Time now);
    Sent resend(size_t place, bool as_probe, Time now);
    bool send(uint8_t flags, uint32_t sequence, size_t size, uint32_t piece, Time now);
    uint32_t most_payload() const;
    uint32_t most_in_one_packet(uint32_t size);
    bool is_fin_due() const;

    // tcp_timers.cpp
    void run_timers(Time now);
    void keep_alive(Time now);
    void probe_tail(Time now);
    void time_out(Time now);
    void arm_timers(Time now);
    void serve_user(Time now);

    TcpStack* stack_;
    const TcpEnds ends_;
    TcpWatcher* watcher_ = nullptr;
    State state_;
    const uint8_t dscp_;
    bool user_left_ = false;
    size_t may_ignore_ = 0;   // bytes that come after that, before the peer is told
    bool wants_end_ = false;  // the user has written all
    bool syn_due_ = true;
    bool ack_due_ = false;
    bool ack_due_soon_ = false;
    bool user_waits_ = false;  // for room to write
    std::optional<ErrorKind> failure_;
    std::optional<uint32_t> fin_at_;  // ours

    bool scales_ = false;
    bool sacks_ = false;
    bool stamps_ = false;
    uint8_t peer_shift_ = 0;
    uint8_t silent_probes_ = 0;
    uint16_t mtu_;
    uint32_t peer_stamp_ = 0;
    const uint32_t stamp_offset_;

    TcpReceiver receiver_;
    TcpSender sender_;

    Time heard_at_;
    Time sent_at_;
    Time ack_at_ = kNever;
    Time pause_ends_at_ = kNever;
    Time window_probe_at_ = kNever;
    Time close_at_ = kNever;
    Time keep_alive_at_ = kNever;
    Time tidy_at_ = kNever;
};

}  // namespace torvale::netstack
