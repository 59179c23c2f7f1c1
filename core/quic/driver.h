#pragma once

#include <ngtcp2/ngtcp2.h>

#include <deque>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "async/event.h"
#include "async/sync.h"
#include "async/task.h"
#include "base/sockaddr.h"
#include "quic/connection.h"
#include "quic/connection_table.h"
#include "quic/controller_slot.h"
#include "quic/datagrams.h"
#include "quic/options.h"
#include "quic/pacer.h"
#include "quic/packet_size.h"
#include "quic/port.h"
#include "quic/tls_session.h"

namespace torvale::quic {

// One stream, shared by the connection and whoever uses it.
struct StreamState {
    explicit StreamState(int64_t id) : id(id) {}

    const int64_t id;
    bool is_closed = false;     // in both directions, for the library
    bool is_waiting = false;    // in the queue of those that have something to send
    bool is_dropped = false;    // by its user
    bool is_left_open = false;  // whoever drops it doesn't end it

    std::deque<Buffer> received;
    bool has_ended = false;
    uint64_t unreported = 0;  // bytes read that the peer hasn't been told of
    std::optional<Error> read_failure;
    WaitList readable;

    std::deque<Buffer> written;  // from the first byte that isn't acknowledged
    uint64_t front = 0;          // offset of the first buffer in the stream
    size_t next = 0;             // the buffer to send from
    size_t next_skip = 0;
    uint64_t acked = 0;  // offsets too
    uint64_t sent = 0;
    uint64_t end = 0;
    bool is_finished = false;  // nothing comes after `end`
    bool has_sent_end = false;
    std::optional<Error> write_failure;
    WaitList writable;

    bool has_work() const {
        return !write_failure && (sent < end || (is_finished && !has_sent_end));
    }
    size_t unsent(std::span<ngtcp2_vec> parts, bool* is_last) const;
    void take_sent(uint64_t count);
    void take_acked(uint64_t up_to);
};

// Runs one connection: packets in, packets out, and the state of its streams in between. Its task
// keeps it, not those who use the connection, so that it ends when nobody does.
class Driver : public std::enable_shared_from_this<Driver> {
  public:
    static Result<std::shared_ptr<Driver>> to_server(std::shared_ptr<Port> port,
                                                     SocketAddress server,
                                                     std::unique_ptr<TlsSession> tls,
                                                     const TransportOptions& options);
    struct Hello {
        ngtcp2_pkt_hd head;
        SocketAddress local;
        SocketAddress peer;
        std::optional<ngtcp2_cid> asked_for = {};  // the first id, of one who had to come back
    };
    static Result<std::shared_ptr<Driver>> to_client(std::shared_ptr<ConnectionTable> table,
                                                     const Hello& hello,
                                                     std::unique_ptr<TlsSession> tls,
                                                     const TransportOptions& options,
                                                     Clock::duration handshake_limit);
    ~Driver();

    // Until the connection is over, by itself or by the token. A client reads its port too.
    static Task<> run(std::shared_ptr<Driver> self, Token token);

    void take_packet(const SocketAddress& local, const SocketAddress& peer, Bytes packet);
    void forget_ids();  // no packet finds it any more

    Task<Result<>> shake_hands();  // waits for it
    bool is_ready() const { return is_ready_; }
    const std::optional<Error>& failure() const { return failure_; }
    Task<Error> closed();
    void close(uint64_t code, std::string reason);
    void let_go();  // nobody uses it any more

    // For a client, which can find out whether its server still knows the connection.
    Task<bool> falls_silent();  // false: the connection is over
    Task<bool> is_answered();   // when it asks once more
    void give_up();             // the server has lost it

    // Streams.
    Task<Result<std::shared_ptr<StreamState>>> open(bool one_way);
    Task<Result<std::shared_ptr<StreamState>>> accept();
    Task<Result<Buffer>> read(std::shared_ptr<StreamState> stream);
    Task<Result<>> write(std::shared_ptr<StreamState> stream, Buffer data);
    Result<> finish(StreamState& stream);
    void drop(StreamState& stream);
    void reset(StreamState& stream, uint64_t code);
    void stop_reading(StreamState& stream, uint64_t code);
    Task<> wait_until_written(std::shared_ptr<StreamState> stream);

    // Datagrams.
    Result<> send_datagrams(std::vector<Buffer> datagrams);
    size_t largest_datagram() const;
    Task<> datagram_room() { return outgoing_.room(); }
    Task<Result<std::vector<Buffer>>> receive_datagrams() { return incoming_.take_all(); }

    ControllerSlot& controller() { return slot_; }
    size_t datagram_size() const {
        return packet_size_.usable(ngtcp2_conn_get_path_max_tx_udp_payload_size(conn_));
    }
    const TlsSession& tls() const { return *tls_; }
    SocketAddress peer() const;
    SocketAddress local() const;

  private:
    struct Callbacks;

    Driver(std::unique_ptr<TlsSession> tls, const TransportOptions& options);
    static ngtcp2_settings settings(const TransportOptions& options);
    static ngtcp2_transport_params params(const TransportOptions& options);
    void start(const TransportOptions& options);
    void outlive_silence();

    Task<Result<>> read_packets();
    Task<Result<>> write_packets();
    Task<Result<>> send(SocketAddress source, DatagramBatch packets);
    DatagramBatch make_packets();
    ngtcp2_ssize write_packet(std::span<uint8_t> room);
    Buffer closing_packet();
    Task<> wait_for_work();
    bool is_silent(int answers) const;  // as long as so many answers take
    void follow_path(Clock::time_point now);
    void wake() {
        is_woken_ = true;
        to_write_.wake_all();
    }
    void fail_library(int code);
    void end(Error error);

    // Addresses in the library's form; those of the last packet that came are kept.
    ngtcp2_path path_to(const SocketAddress& local, const SocketAddress& peer);
    SocketAddress local_of_packet() const;
    Address peer_of_packet() const;

    Error error_of_streams() const;
    StreamState* add_stream(int64_t id);
    void stream_opened(int64_t id);
    void stream_closed(int64_t id, uint64_t code);
    void admit_another(int64_t id);  // from the peer, in place of this one
    static void fail_reading(StreamState& stream, uint64_t code);
    static void fail_writing(StreamState& stream, uint64_t code);
    bool can_read(int64_t id) const;
    bool can_write(int64_t id) const;
    void got_data(StreamState& stream, Bytes data, bool is_last);
    void credit(uint64_t count);  // to the peer, for all streams together
    void enqueue(StreamState& stream);
    void leave_queue(StreamState& stream);
    StreamState* next_stream();
    void data_sent(StreamState& stream, uint64_t count, bool is_last);
    void data_acked(StreamState& stream, uint64_t up_to);
    bool has_last_words() const;

    OutgoingDatagrams::Room room_for_datagram(Clock::time_point now) const;

    std::shared_ptr<Port> port_;              // of a client
    std::shared_ptr<ConnectionTable> table_;  // of a server
    const std::unique_ptr<TlsSession> tls_;
    ControllerSlot slot_;
    ngtcp2_conn* conn_ = nullptr;
    ngtcp2_cid first_id_{};  // that the client chose

    SocketAddress local_;
    SocketAddress peer_;
    sockaddr_storage local_raw_{};
    sockaddr_storage peer_raw_{};
    bool knows_path_ = false;
    ngtcp2_path_storage path_{};  // of the packet just written
    SocketAddress batch_source_;
    Buffer next_packet_;  // written too early: it leaves from another address

    bool is_ready_ = false;
    bool was_reset_ = false;  // by a peer that doesn't know the connection
    bool is_let_go_ = false;
    Clock::time_point let_go_until_{};
    std::optional<Error> failure_;
    ngtcp2_connection_close_error farewell_{};  // to the peer
    std::string farewell_reason_;
    bool says_farewell_ = false;
    WaitList changed_;  // handshake and end

    Pacer pacer_;
    bool is_paced_out_ = false;
    bool is_woken_ = false;
    WaitList to_write_;

    std::unordered_map<int64_t, std::shared_ptr<StreamState>> streams_;
    std::deque<std::shared_ptr<StreamState>> waiting_;  // to send
    std::deque<std::shared_ptr<StreamState>> opened_;   // by the peer
    WaitList acceptable_;
    WaitList room_;  // for more streams
    Clock::duration keep_alive_{};
    const uint64_t send_window_;
    const uint64_t report_after_;  // bytes read
    uint64_t unacked_ = 0;         // bytes sent
    uint64_t unreported_ = 0;

    PacketSize packet_size_;
    OutgoingDatagrams outgoing_;
    IncomingDatagrams incoming_;
};

}  // namespace torvale::quic
