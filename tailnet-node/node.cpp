#include "tailnet-node/node.h"

#include <fmt/format.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <algorithm>
#include <utility>

#include "async/race.h"
#include "async/runtime.h"
#include "base/big_endian.h"
#include "base/hex.h"
#include "base/text.h"
#include "http/head.h"
#include "net/stream_reader.h"
#include "net/udp_socket.h"
#include "platform/machine.h"
#include "tailnet-node/coordinator_client.h"
#include "tailnet-node/names.h"
#include "tailnet-node/segments.h"

namespace torvale::tailnet {
namespace {

using namespace std::chrono_literals;

constexpr IpAddress kLoopback{IpAddress::Family::V4, {127, 0, 0, 1}};

// What machines say to each other beside packets: one of these bytes, which no packet begins with,
// and a number. A greeting is a ping whose answer nobody waits for.
constexpr uint8_t kPing = 1;
constexpr uint8_t kPong = 2;
constexpr size_t kSayingSize = 1 + sizeof(uint64_t);
constexpr uint64_t kGreeting = 0;
constexpr auto kSilence = 20s;  // after which a proxy may forget whose packets it carries

struct Ends {
    IpAddress source;
    IpAddress destination;
};

std::optional<Ends> ends_of(Bytes packet) {
    const int version = packet.empty() ? 0 : packet[0] >> 4;
    const size_t size = version == 4 ? 4 : 16;
    const size_t at = version == 4 ? 12 : 8;
    if ((version != 4 && version != 6) || packet.size() < at + 2 * size) return {};
    return Ends{IpAddress::from_bytes(packet.subspan(at, size)),
                IpAddress::from_bytes(packet.subspan(at + size, size))};
}

struct Control {
    std::string op;
    std::string addr;
    std::string exit_node;
    uint64_t timeout_ms = 0;

    void describe(json::Record& record) {
        record("op", op);
        record.unless_empty("addr", addr);
        record.unless_empty("exit_node", exit_node);
        record.unless_empty("timeout_ms", timeout_ms);
    }
};

struct PingReply {
    double latency_ms = 0;
    std::string endpoint;

    void describe(json::Record& record) {
        record("latency_ms", latency_ms);
        record("endpoint", endpoint);
    }
};

struct Traffic {
    std::string id;
    uint64_t rx = 0;
    uint64_t tx = 0;

    void describe(json::Record& record) {
        record("id", id);
        record("rx", rx);
        record("tx", tx);
    }
};

using Words = std::map<std::string, std::string>;

Task<> wait(Gate* gate) {
    co_await *gate;
}

// Who asks hears which machine this is.
Task<> introduce(std::unique_ptr<Stream> neighbour, std::string text) {
    StreamReader reader(*neighbour);
    const auto request = co_await timeout(5s, http::read_request_head(&reader, 16 * 1024));
    if (!request) co_return;
    text = fmt::format(
        "HTTP/1.0 200 OK\r\nContent-Type: application/json\r\nContent-Length: {}\r\n\r\n{}",
        text.size(), text);
    (void)co_await timeout(5s, neighbour->write(as_bytes(text)));
}

}  // namespace

Node::Node(Parts& parts, TaskScope scope)
    : via(parts.host),
      parts_(parts),
      host_(parts.host),
      scope_(std::move(scope)),
      neighbours_(parts.identity) {}

Task<> Node::run() {
    host_.tell(NodeEvent::Info,
               "a small library for trials: it joins only networks of `tailnet-lab serve`, where "
               "anyone who can open the login link can approve a node");
    host_.tell(NodeEvent::State, "Starting");
    for (;;) {
        const auto ended = co_await carry_packets();
        host_.tell(NodeEvent::Warning, "packets can't be carried now: " + ended.error().text());
        co_await sleep(1s);
    }
}

Task<Result<>> Node::carry_packets() {
    const auto wire = CO_TRY(co_await open_wire(&endpoint_));
    membership_.start(stay_joined(endpoint_));
    auto ended = co_await race(receive_packets(wire.get()), send_packets(wire.get()));
    membership_.drop();
    co_return ended.index() == 0 ? std::get<0>(std::move(ended)) : std::get<1>(std::move(ended));
}

Task<Result<std::unique_ptr<PacketSession>>> Node::open_wire(std::string* endpoint) {
    // Through a proxy, nobody knows where packets will come from until they come.
    endpoint->clear();
    if (parts_.settings.via)
        co_return co_await via.open_udp(Via::Way::Proxy, {kLoopback, parts_.coordinator.port});

    const int fd = socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    if (fd < 0) co_return fail_errno(errno);
    auto wire = std::make_unique<UdpSocket>(fd);
    CO_TRY(host_.prepare_socket(fd, kLoopback));
    CO_TRY(wire->bind({kLoopback, 0}));
    *endpoint = wire->local_address().text();
    co_return wire;
}

Task<Result<>> Node::receive_packets(PacketSession* wire) {
    for (;;) {
        std::vector<Buffer> packets;
        for (Datagram& datagram : CO_TRY(co_await wire->receive()))
            take_in(std::move(datagram), packets);
        if (!packets.empty()) co_await parts_.ring.write(std::move(packets));
        co_await Yield{};
    }
}

void Node::take_in(Datagram datagram, std::vector<Buffer>& packets) {
    Buffer& packet = datagram.data;
    Neighbour* const from = neighbours_.sender_of(packet.data());
    const auto number = from ? from->seal.open(packet) : std::nullopt;
    if (!number) return;
    if (*number > from->newest && datagram.peer.socket()) {
        from->newest = *number;
        from->endpoint = *datagram.peer.socket();
    }
    const Bytes data = packet.data();
    if (data.size() == kSayingSize && (data[0] == kPing || data[0] == kPong)) {
        const auto about = big_endian<uint64_t>(data.subspan(1));
        if (data[0] == kPing) return say(*from, kPong, about);
        if (const auto ping = pings_.find(about); ping != pings_.end()) ping->second->open();
        return;
    }
    const auto ends = ends_of(data);
    if (!ends || neighbours_.toward(ends->source) != from ||
        !std::ranges::any_of(own_,
                             [&](const IpNetwork& own) { return own.contains(ends->destination); }))
        return;
    from->received += packet.size();
    packets.push_back(std::move(packet));
}

Task<Result<>> Node::send_packets(PacketSession* wire) {
    for (;;) {
        DatagramBatch batch = std::exchange(sayings_, {});
        Outbox::Taken taken = parts_.outbox.take();
        std::vector<Buffer> segments;
        for (Outbox::Packet& packet : taken.packets) {
            if (packet.segment_size == 0) {
                send_out(std::move(packet.data), batch);
                continue;
            }
            cut_segments(packet.data.data(), packet.segment_size, segments);
            for (Buffer& segment : segments)
                send_out(std::move(segment), batch);
            segments.clear();
        }
        const bool has_nothing = batch.empty() && taken.packets.empty();
        if (!batch.empty()) CO_TRY(co_await wire->send(std::move(batch)));
        if (taken.is_awaited) host_.wake_sender();
        if (!has_nothing)
            co_await Yield{};
        else if (!co_await timeout(kSilence, wait_for_work()))
            greet_all();
    }
}

Task<> Node::wait_for_work() {
    co_await work_.wait();
}

void Node::send_out(Buffer packet, DatagramBatch& batch) {
    const auto ends = ends_of(packet.data());
    Neighbour* const to = ends ? neighbours_.toward(ends->destination) : nullptr;
    if (!to || !to->endpoint) return;
    to->sent += packet.size();
    to->seal.close(packet);
    batch.push_back({std::move(packet), *to->endpoint});
}

void Node::say(Neighbour& to, uint8_t what, uint64_t number) {
    if (!to.endpoint) return;
    Buffer saying = Buffer::take(kSayingSize, Seal::kHeadSize, Seal::kTagSize);
    const auto bytes = saying.append(kSayingSize);
    bytes[0] = what;
    write_big_endian(number, bytes.subspan(1));
    to.seal.close(saying);
    sayings_.push_back({std::move(saying), *to.endpoint});
    work_.wake_all();
}

void Node::greet_all() {
    for (const auto& neighbour : neighbours_.all())
        say(*neighbour, kPing, kGreeting);
}

Task<> Node::stay_joined(std::string endpoint) {
    constexpr Clock::duration kShortest = 250ms, kLongest = 5s;
    std::string last_trouble;
    for (Clock::duration pause = kShortest;; pause = std::min(2 * pause, kLongest)) {
        const auto began = Clock::now();
        const std::string trouble = (co_await join(endpoint)).error().text();
        if (std::exchange(last_trouble, trouble) != trouble)
            host_.tell(NodeEvent::Warning, "the coordinator can't be reached: " + trouble);
        if (Clock::now() - began > 2 * kLongest) pause = kShortest;
        co_await sleep(pause);
    }
}

Task<Result<>> Node::join(std::string endpoint) {
    auto stream = CO_TRY(co_await timeout(5s, reach_coordinator()));
    co_return co_await follow_coordinator(std::move(stream), parts_.coordinator,
                                          join_request(endpoint),
                                          [this](Netmap netmap) { hear(std::move(netmap)); });
}

Task<Result<>> Node::leave() {
    auto stream = CO_TRY(co_await reach_coordinator());
    co_return co_await leave_network(std::move(stream), parts_.coordinator, join_request(""));
}

Task<Result<std::unique_ptr<Stream>>> Node::reach_coordinator() {
    const http::Url& url = parts_.coordinator;
    auto ip = IpAddress::parse(url.host);
    if (!ip) {
        const auto found =
            co_await run_blocking([host = &host_, name = url.host] { return host->resolve(name); });
        const auto own = std::ranges::find_if(found, &IpAddress::is_loopback);
        if (own == found.end())
            co_return fail(ErrorKind::NotFound, quote(url.host) + " is no name of this computer");
        ip = *own;
    }
    const SocketAddress to{*ip, url.port};
    if (parts_.settings.via) co_return co_await via.connect(Via::Way::Proxy, to);
    co_return co_await host_.connect(to);
}

JoinRequest Node::join_request(std::string endpoint) const {
    const Settings& settings = parts_.settings;
    return {.key = to_hex(parts_.identity.key()),
            .secret = parts_.identity.secret(),
            .auth_key = settings.auth_key,
            .name = settings.hostname.empty() ? computer_name() : settings.hostname,
            .endpoint = std::move(endpoint),
            .ephemeral = settings.ephemeral,
            .exit_option = settings.exit_option,
            .routes = settings.routes};
}

void Node::hear(Netmap netmap) {
    const Netmap before = std::exchange(netmap_, std::move(netmap));
    const Settings& settings = parts_.settings;
    neighbours_.update(netmap_, settings.accept_routes);
    if (!settings.accept_routes)
        for (Machine& peer : netmap_.peers)
            peer.routes.clear();

    own_.clear();
    std::vector<std::string> own = settings.routes;
    if (settings.exit_option) own.insert(own.end(), {"0.0.0.0/0", "::/0"});
    for (const std::string& text : own)
        if (const auto route = IpNetwork::parse(text)) own_.push_back(*route);
    Words addresses;
    if (netmap_.self)
        for (const std::string& text : netmap_.self->addresses)
            if (const auto address = IpAddress::parse(text)) {
                own_.push_back(IpNetwork::of_one(*address));
                addresses.emplace(address->is_v4() ? "ipv4" : "ipv6", text);
            }

    if (netmap_.state != before.state) host_.tell(NodeEvent::State, netmap_.state);
    if (!netmap_.login_url.empty())
        host_.tell(NodeEvent::Login,
                   json::write(Words{{"state", "ready"}, {"url", netmap_.login_url}}));
    use_exit_node();
    if (netmap_.state != Netmap::kRunning || !netmap_.self) return;
    if (!before.self || before.self->addresses != netmap_.self->addresses)
        host_.tell(NodeEvent::Addresses, json::write(addresses));
    greet_all();
}

void Node::use_exit_node() {
    const std::string& wanted = parts_.settings.exit_node;
    Neighbour* const exit = wanted.empty() ? nullptr : neighbours_.called(wanted);
    const bool is_usable = exit && exit->machine.exit_option;
    neighbours_.set_exit(is_usable ? exit : nullptr);
    netmap_.exit_node = is_usable ? exit->machine.name : "";
    host_.tell(NodeEvent::Netmap, json::write(netmap_));
}

void Node::answer_query(uint64_t request, Bytes query) {
    const auto message = dns::decode(query);
    if (!message) return host_.refuse_query(request, "this is no DNS query");
    const NameAnswer answer = answer_name(netmap_, *message);
    if (answer.ask)
        scope_.spawn_until_cancelled(
            ask_server(request, {query.begin(), query.end()}, *answer.ask));
    else
        host_.answer_query(request, dns::encode(answer.message));
}

Task<> Node::ask_server(uint64_t request, std::vector<uint8_t> query, SocketAddress server) {
    auto session = co_await timeout(2s, via.open_udp(Via::Way::Tailnet, server));
    for (int tries = 0; session && tries < 3; ++tries) {
        DatagramBatch question;
        question.push_back({Buffer::copy_of(query), server});
        if (!co_await (*session)->send(std::move(question))) break;
        const auto answers = co_await timeout(1500ms, (*session)->receive());
        if (!answers && answers.error().kind == ErrorKind::TimedOut) continue;
        if (!answers) break;
        for (const Datagram& answer : *answers) {
            const Bytes data = answer.data.data();
            if (answer.peer == Address(server) && data.size() >= dns::kHeaderSize &&
                std::ranges::equal(data.first(2), Bytes(query).first(2)))
                co_return host_.answer_query(request, data);
        }
    }
    host_.refuse_query(request, "the name server " + server.ip.text() + " doesn't answer");
}

void Node::answer_request(uint64_t request, std::string_view text) {
    const auto control = json::read<Control>(text);
    if (!control) return host_.finish_request(request, 1, control.error().text());
    if (control->op == "login") {
        if (netmap_.state != Netmap::kRunning) {
            host_.tell(NodeEvent::Login, json::write(Words{{"state", "fetching"}}));
            membership_.start(stay_joined(endpoint_));
        }
        host_.finish_request(request, kRequestDone, "");
    } else if (control->op == "logout") {
        scope_.spawn_until_cancelled(log_out(request));
    } else if (control->op == "set_exit_node") {
        set_exit_node(request, control->exit_node);
    } else if (control->op == "traffic") {
        tell_traffic(request);
    } else if (const auto address = IpAddress::parse(control->addr);
               control->op == "ping" && address) {
        const auto limit = std::min<uint64_t>(control->timeout_ms, 60'000);
        scope_.spawn_until_cancelled(ping(request, *address, std::chrono::milliseconds(limit)));
    } else {
        host_.finish_request(request, 1, "this request can't be understood");
    }
}

Task<> Node::log_out(uint64_t request) {
    membership_.drop();
    const auto left = co_await timeout(5s, leave());
    if (!left) {
        membership_.start(stay_joined(endpoint_));
        co_return host_.finish_request(request, 1, left.error().text());
    }
    hear({.state = Netmap::kNeedsLogin, .tailnet = netmap_.tailnet});
    host_.tell(NodeEvent::Login, json::write(Words{{"state", "idle"}}));
    host_.finish_request(request, kRequestDone, "");
}

void Node::set_exit_node(uint64_t request, const std::string& name) {
    const Neighbour* const exit = neighbours_.called(name);
    if (!name.empty() && (!exit || !exit->machine.exit_option))
        return host_.finish_request(request, 1, "there is no exit node " + quote(name));
    parts_.settings.exit_node = name;
    use_exit_node();
    host_.finish_request(request, kRequestDone, "");
}

void Node::tell_traffic(uint64_t request) {
    std::vector<Traffic> all;
    for (const auto& neighbour : neighbours_.all())
        all.push_back({neighbour->machine.id, neighbour->received, neighbour->sent});
    host_.finish_request(request, kRequestDone, json::write(all));
}

Task<> Node::ping(uint64_t request, IpAddress address, Clock::duration limit) {
    struct Waiting {
        std::map<uint64_t, Gate*>& pings;
        uint64_t number;
        Gate answered;
        ~Waiting() { pings.erase(number); }
    };
    Neighbour* const to = neighbours_.at(address);
    if (!to)
        co_return host_.finish_request(request, 1, "no machine has the address " + address.text());
    Waiting waiting{pings_, ++last_ping_};
    pings_[waiting.number] = &waiting.answered;
    const auto began = Clock::now();
    say(*to, kPing, waiting.number);
    if (!co_await timeout(limit, wait(&waiting.answered)))
        co_return host_.finish_request(request, kRequestTimedOut,
                                       address.text() + " doesn't answer");
    const std::chrono::duration<double, std::milli> latency = Clock::now() - began;
    const Neighbour* const from = neighbours_.at(address);
    host_.finish_request(
        request, kRequestDone,
        json::write(
            PingReply{latency.count(), from && from->endpoint ? from->endpoint->text() : ""}));
}

void Node::serve_neighbour(uint64_t connection) {
    const Words about{{"name", netmap_.self ? netmap_.self->name : ""},
                      {"tailnet", netmap_.tailnet}};
    scope_.spawn_until_cancelled(introduce(via.accept(connection), json::write(about)));
}

}  // namespace torvale::tailnet
