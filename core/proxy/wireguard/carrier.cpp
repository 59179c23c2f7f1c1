#include "proxy/wireguard/carrier.h"

#include <algorithm>
#include <utility>

#include "async/race.h"
#include "async/task_set.h"
#include "async/wait_for.h"
#include "dial/mesh_route_view.h"
#include "log/log.h"

namespace torvale::wireguard {
namespace {

using namespace std::chrono_literals;

constexpr auto kResolveLimit = 5s;
constexpr auto kShortestPause = 1s;
constexpr auto kLongestPause = 8s;
constexpr auto kLookAtUse = 90s;
constexpr auto kSilenceOfWay = 3s;

size_t place_of(const SocketAddress& address) {
    return size_t(address.ip.family);
}

}  // namespace

std::chrono::system_clock::time_point growing_wall_time() {
    static std::chrono::system_clock::time_point last;
    static Clock::time_point drawn;
    const auto now = Clock::now();
    last = std::max(last + (now - drawn) + 1ms, Clock::wall());
    drawn = now;
    return last;
}

Carrier::Carrier(std::shared_ptr<const VpnSettings> settings, NodeDialSettings dial,
                 DialContext context)
    : settings_(std::move(settings)),
      dial_(std::move(dial)),
      context_(std::move(context)),
      engine_({settings_->key, settings_->peers, settings_->keepalive, settings_->mtu,
               settings_->disguise},
              Clock::now(), growing_wall_time()) {}

Task<Result<std::shared_ptr<Carrier>>> Carrier::open(std::shared_ptr<const VpnSettings> settings,
                                                     NodeDialSettings dial, DialContext context) {
    std::shared_ptr<Carrier> carrier(
        new Carrier(std::move(settings), std::move(dial), std::move(context)));
    auto peers = CO_TRY(co_await carrier->find_peers());
    carrier->ports_ = CO_TRY(co_await carrier->open_ports(peers));
    for (size_t i = 0; i < peers.size(); ++i)
        carrier->engine_.set_endpoint(i, peers[i]);
    carrier->peers_ = std::move(peers);
    co_return carrier;
}

Task<Result<std::vector<SocketAddress>>> Carrier::find_peers() const {
    std::vector<SocketAddress> found;
    for (const PeerSettings& peer : settings_->peers)
        found.push_back(CO_TRY(
            co_await timeout(kResolveLimit, resolve_node_server(dial_, context_, peer.server))));
    co_return found;
}

Task<Result<Carrier::Ports>> Carrier::open_ports(std::vector<SocketAddress> peers) {
    const auto& services = *context_.services;
    if (dial_.dialer_proxy.empty() && services.mesh) {
        const auto is_inside = [&](const SocketAddress& peer) {
            return services.mesh->peer_for_address(peer.ip).has_value();
        };
        const auto inside = std::ranges::count_if(peers, is_inside);
        if (inside && size_t(inside) != peers.size())
            co_return fail(ErrorKind::Other,
                           "wireguard peers inside and outside the joined network cannot share a "
                           "tunnel");
    }
    Ports ports;
    if (auto detour = CO_TRY(co_await open_node_detour(dial_, context_, peers[0]))) {
        has_detour_ = true;
        ports[0] = ports[1] = std::make_shared<Port>(std::move(detour));
        co_return ports;
    }
    SocketOptions options = dial_.over(services.socket_defaults);
    options.large_udp_buffers = options.short_queue = options.cut_datagrams = true;
    for (const SocketAddress& peer : peers)
        if (auto& port = ports[place_of(peer)]; !port)
            port = std::make_shared<Port>(CO_TRY(services.sockets->open_udp(peer.ip, options)));
    co_return ports;
}

// Names that can't be looked up now keep their addresses.
Task<Result<>> Carrier::move() {
    auto peers = co_await find_peers();
    if (!peers) peers = peers_;
    ports_ = CO_TRY(co_await open_ports(*peers));
    for (size_t i = 0; i < peers->size(); ++i)
        engine_.set_endpoint(i, (*peers)[i]);
    peers_ = std::move(*peers);
    engine_.greet(Clock::now());
    co_await flush();
    co_return Result<>{};
}

bool Carrier::follow_network() {
    must_move_ = true;
    network_changed_.wake_all();
    return true;
}

void Carrier::serve(DialContext context) {
    context_ = std::move(context);
    if (has_detour_) follow_network();  // the node that carries the tunnel may be another one now
}

void Carrier::doubt() {
    engine_.doubt(Clock::now());
    deadline_changed_.wake_all();  // which sends what that has made
}

Task<> Carrier::carry(std::shared_ptr<VpnStack> stack) {
    TaskSet<std::monostate> parts;
    const auto start = [&parts](Task<> part) {
        parts.start([](Task<> task) -> Task<std::monostate> {
            co_await std::move(task);
            co_return std::monostate();
        }(std::move(part)));
    };
    start(receive(stack));
    start(send_packets(stack));
    start(keep_time());
    start(watch_use(stack));
    if (settings_->refresh_interval > 0s) start(refresh_peers(stack));
    (void)co_await parts.next();
}

Task<> Carrier::receive(std::shared_ptr<VpnStack> stack) {
    for (;;) {
        const auto start = Clock::now();
        (void)co_await race(receive_from_all(ports_, stack.get()), network_changed());
        // A way that fails at once would fail again.
        if (Clock::now() - start < kShortestPause) co_await sleep(kShortestPause);
        for (auto pause = kShortestPause;; pause = std::min(2 * pause, kLongestPause)) {
            must_move_ = false;
            const auto moved = co_await move();
            if (moved) break;
            log_debug("[WireGuard] {}: no way to the peers: {}", *dial_.name, moved.error().text());
            co_await sleep(
                kShortestPause);  // packets that still take the old way ask for a new one
            (void)co_await race(sleep(pause - kShortestPause), network_changed());
        }
    }
}

Task<> Carrier::network_changed() {
    while (!must_move_)
        co_await network_changed_.wait();
}

Task<> Carrier::receive_from_all(Ports ports, VpnStack* stack) {
    if (!ports[0] || !ports[1] || ports[0] == ports[1])
        co_return co_await receive_from(ports[0] ? ports[0] : ports[1], stack);
    (void)co_await race(receive_from(ports[0], stack), receive_from(ports[1], stack));
}

Task<> Carrier::receive_from(std::shared_ptr<Port> port, VpnStack* stack) {
    for (size_t turn = 1;; ++turn) {
        auto batch = co_await port->socket->receive();
        if (!batch) {
            log_debug("[WireGuard] {}: {}", *dial_.name, batch.error().text());
            co_return;
        }
        const auto now = Clock::now();
        for (Datagram& datagram : *batch) {
            const SocketAddress* from = datagram.peer.socket();
            if (!from) continue;
            const Bytes packet = engine_.receive(datagram.data.mutable_data(), *from, now);
            if (!packet.empty()) stack->receive(packet);
        }
        co_await flush();
        if (turn % 32 == 0) co_await Yield{};
    }
}

Task<> Carrier::send_packets(std::shared_ptr<VpnStack> stack) {
    for (;;) {
        auto packets = co_await stack->packets_to_send();
        const auto now = Clock::now();
        for (Buffer& packet : packets)
            engine_.send(std::move(packet), now);
        packets_sent_.wake_all();
        co_await flush();
    }
}

Task<> Carrier::keep_time() {
    for (;;) {
        co_await flush();
        const auto next = engine_.next_deadline();
        sleeps_until_ = next.value_or(Clock::time_point::max());
        if (next)
            (void)co_await race(wait_for(&deadline_changed_), sleep(*next - Clock::now()));
        else
            co_await deadline_changed_.wait();
        const auto now = Clock::now();
        engine_.serve(now);
        // The node that carries the tunnel may have died, and a group have chosen another one.
        if (has_detour_ && engine_.asks_in_vain() && now - way_asked_ >= kSilenceOfWay) {
            way_asked_ = now;
            follow_network();
        }
    }
}

// Who hasn't used the tunnel for a while shouldn't keep it up.
Task<> Carrier::watch_use(std::shared_ptr<VpnStack> stack) {
    uint64_t opened = 0;
    for (bool was_idle = false;;) {
        co_await sleep(kLookAtUse);
        const auto usage = stack->usage();
        const bool is_idle = usage.open == 0 && usage.opened == opened;
        if (is_idle && was_idle) co_return;
        was_idle = is_idle;
        opened = usage.opened;
    }
}

Task<> Carrier::refresh_peers(std::shared_ptr<VpnStack> stack) {
    for (;;) {
        co_await sleep(settings_->refresh_interval);
        const uint64_t opened = stack->usage().opened;
        while (stack->usage().opened == opened)
            co_await packets_sent_.wait();
        for (size_t i = 0; i < peers_.size(); ++i) {
            const PeerSettings& peer = settings_->peers[i];
            const auto found =
                co_await timeout(kResolveLimit, resolve_node_server(dial_, context_, peer.server));
            if (!found) {
                log_warning("wireguard could not refresh the address of {}",
                            peer.server.host_text());
            } else if (!ports_[place_of(*found)]) {
                log_warning(
                    "wireguard keeps the address of {}: the tunnel was not built on what reaches "
                    "{}",
                    peer.server.host_text(), found->text());
            } else if (*found != std::exchange(peers_[i], *found)) {
                engine_.set_endpoint(i, *found);
            }
        }
    }
}

Task<> Carrier::flush() {
    DatagramBatch datagrams = engine_.take_datagrams();
    if (!datagrams.empty()) {
        const Ports ports = ports_;
        if (ports[0] && ports[1] && ports[0] != ports[1]) {
            std::array<DatagramBatch, 2> sorted;
            for (Datagram& datagram : datagrams)
                sorted[place_of(*datagram.peer.socket())].push_back(std::move(datagram));
            for (size_t i = 0; i < ports.size(); ++i)
                if (!sorted[i].empty()) co_await send_through(ports[i], std::move(sorted[i]));
        } else {
            co_await send_through(ports[0] ? ports[0] : ports[1], std::move(datagrams));
        }
    }
    const auto next = engine_.next_deadline();
    if (next && *next < sleeps_until_) deadline_changed_.wake_all();
}

Task<> Carrier::send_through(std::shared_ptr<Port> port, DatagramBatch datagrams) {
    const auto lock = co_await port->sending.lock();
    if (!co_await port->socket->send(std::move(datagrams))) follow_network();
}

}  // namespace torvale::wireguard
