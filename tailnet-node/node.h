#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "async/sync.h"
#include "async/task_scope.h"
#include "async/task_slot.h"
#include "http/url.h"
#include "net/packet_session.h"
#include "tailnet-node/host.h"
#include "tailnet-node/neighbours.h"
#include "tailnet-node/outbox.h"
#include "tailnet-node/rx_ring.h"
#include "tailnet-node/settings.h"
#include "tailnet-node/via.h"

namespace torvale::tailnet {

// One machine of a network: it follows the coordinator and carries packets between its host and the
// other machines, which it speaks to directly. All of it happens on one loop.
class Node {
  public:
    struct Parts {
        Settings settings;
        http::Url coordinator;
        Identity identity;
        const Host& host;
        Outbox& outbox;
        RingWriter& ring;
    };
    Node(Parts& parts, TaskScope scope);

    Task<> run();  // never ends by itself

    // What the host asks. Answers come through the host.
    void has_packets() { work_.wake_all(); }  // in the outbox
    void answer_query(uint64_t request, Bytes query);
    void answer_request(uint64_t request, std::string_view text);
    void serve_neighbour(uint64_t connection);
    void greet_all();

    Via via;

  private:
    Task<Result<>> carry_packets();
    Task<Result<std::unique_ptr<PacketSession>>> open_wire(std::string* endpoint);
    Task<Result<>> receive_packets(PacketSession* wire);
    Task<Result<>> send_packets(PacketSession* wire);
    Task<> wait_for_work();
    void take_in(Datagram datagram, std::vector<Buffer>& packets);
    void send_out(Buffer packet, DatagramBatch& batch);
    void say(Neighbour& to, uint8_t what, uint64_t number);

    Task<> stay_joined(std::string endpoint);
    Task<Result<>> join(std::string endpoint);  // until the connection ends
    Task<Result<>> leave();
    Task<Result<std::unique_ptr<Stream>>> reach_coordinator();
    JoinRequest join_request(std::string endpoint) const;
    void hear(Netmap netmap);
    void use_exit_node();

    Task<> ask_server(uint64_t request, std::vector<uint8_t> query, SocketAddress server);
    Task<> ping(uint64_t request, IpAddress address, Clock::duration limit);
    Task<> log_out(uint64_t request);
    void set_exit_node(uint64_t request, const std::string& name);
    void tell_traffic(uint64_t request);

    Parts& parts_;
    const Host& host_;
    const TaskScope scope_;

    Netmap netmap_;
    Neighbours neighbours_;
    std::vector<IpNetwork> own_;  // what packets may come in for

    WaitList work_;
    DatagramBatch sayings_;  // that wait to leave
    std::map<uint64_t, Gate*> pings_;
    uint64_t last_ping_ = 0;

    std::string endpoint_;
    TaskSlot membership_;
};

}  // namespace torvale::tailnet
