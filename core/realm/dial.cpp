#include "realm/dial.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <chrono>
#include <iterator>
#include <utility>

#include "async/race.h"
#include "async/task_set.h"
#include "log/log.h"
#include "realm/messages.h"
#include "realm/punch.h"
#include "realm/stun.h"

namespace torvale::realm {
namespace {

using Addresses = std::vector<SocketAddress>;

constexpr auto kStunLimit = std::chrono::seconds(7);
constexpr auto kHeadStart =
    std::chrono::milliseconds(500);                       // of the first family that has its answer
constexpr auto kControlLimit = std::chrono::seconds(15);  // the service waits 10 for the server

// One socket for each family of addresses. Whatever its NAT has learned holds for it alone.
struct Way {
    std::unique_ptr<PacketSession> session;
    Addresses stun_servers;
    Addresses own;  // as others see it

    bool is_v4() const { return stun_servers[0].ip.is_v4(); }
    std::string family() const { return is_v4() ? "v4" : "v6"; }
};

Error join(std::string_view what, const std::vector<std::string>& failures) {
    return {ErrorKind::Other, fmt::format("{}: {}", what, fmt::join(failures, "; "))};
}

Task<Result<>> probe(PacketSession* session, Addresses targets, PunchSecret secret) {
    for (;;) {
        CO_TRY(co_await session->send(make_probes(targets, secret)));
        co_await sleep(kProbeInterval);
    }
}

struct Arrival {
    Punch kind;
    SocketAddress from;
};

Task<Result<Arrival>> wait_for_punch(PacketSession* session, PunchSecret secret) {
    for (;;) {
        const DatagramBatch batch = CO_TRY(co_await session->receive());
        for (const Datagram& datagram : batch)
            if (const auto kind = read_punch(datagram.data.data(), secret))
                co_return Arrival{*kind, *datagram.peer.socket()};
    }
}

Task<Result<SocketAddress>> punch(Way* way, Addresses peer, PunchSecret secret) {
    std::erase_if(peer, [&](const SocketAddress& a) { return a.ip.is_v4() != way->is_v4(); });
    Addresses targets = punch_targets(peer);
    if (targets.empty()) co_return fail(ErrorKind::Other, "no compatible peer addresses");
    PacketSession* session = way->session.get();
    auto both = race(wait_for_punch(session, secret), probe(session, std::move(targets), secret));
    auto first = co_await race(std::move(both), sleep(kPunchLimit));
    if (first.index() == 1) co_return fail(ErrorKind::TimedOut, "punch timeout");
    auto ended = std::get<0>(std::move(first));
    if (ended.index() == 1) co_return fail(std::get<1>(ended).error());
    const Arrival arrival = CO_TRY(std::get<0>(std::move(ended)));
    if (arrival.kind == Punch::Probe) {
        DatagramBatch answer;
        answer.push_back({make_punch(Punch::Answer, secret), arrival.from});
        CO_TRY(co_await session->send(std::move(answer)));
    }
    co_return arrival.from;
}

class Dial {
  public:
    Dial(const HiddenServer* server, DialContext context)
        : server_(*server), context_(std::move(context)) {}

    Task<Result<OpenPath>> run() {
        CO_TRY(co_await find_ways());
        Addresses own;
        for (const Way& way : ways_)
            std::ranges::copy(way.own, std::back_inserter(own));
        keep_few(own);
        log_debug("realm {} local addresses [{}]", server_.realm, fmt::join(texts_of(own), ", "));
        const Peer peer = CO_TRY(co_await call(std::move(own)));
        log_debug("realm {} peer addresses [{}]", server_.realm,
                  fmt::join(texts_of(peer.addresses), ", "));
        OpenPath path = CO_TRY(co_await punch_all(std::move(peer)));
        log_debug("realm {} punched through to {}", server_.realm, path.peer.text());
        co_return path;
    }

  private:
    // Those that have learned how they are seen from outside.
    Task<Result<>> find_ways() {
        std::vector<std::string> failures = CO_TRY(co_await open_ways());
        co_await ask_servers(&failures);
        std::erase_if(ways_, [](const Way& way) { return way.own.empty(); });
        if (failures.empty()) failures.push_back("no usable address family");
        if (ways_.empty()) co_return fail(join("realm STUN discovery", failures));
        co_return Result<>{};
    }

    // Gives why some could not be opened.
    Task<Result<std::vector<std::string>>> open_ways() {
        const Addresses servers = CO_TRY(co_await resolve_stun_servers(
            server_.stun_servers, context_.services->resolver,
            {ResolvePurpose::ProxyServer, context_.deadline, context_.chain, nullptr}));
        std::vector<std::string> failures;
        for (const bool is_v4 : {true, false}) {
            Way way;
            std::ranges::copy_if(servers, std::back_inserter(way.stun_servers),
                                 [&](const SocketAddress& s) { return s.ip.is_v4() == is_v4; });
            if (way.stun_servers.empty() || !(is_v4 || context_.services->ipv6)) continue;
            SocketOptions options = server_.dial.over(context_.services->socket_defaults);
            options.large_udp_buffers = options.whole_datagrams = true;
            auto session =
                context_.services->sockets->open_udp(way.stun_servers[0].ip, std::move(options));
            if (!session) {
                failures.push_back(way.family() + ": " + session.error().text());
                continue;
            }
            way.session = std::move(*session);
            ways_.push_back(std::move(way));
        }
        co_return failures;
    }

    Task<> ask_servers(std::vector<std::string>* failures) {
        TaskSet<Result<Addresses>> discoveries;
        for (const Way& way : ways_)
            discoveries.start(ask_stun_servers(way.session.get(), way.stun_servers));
        Clock::duration patience = kStunLimit;
        while (discoveries.is_owed()) {
            auto next = co_await race(discoveries.next(), sleep(patience));
            if (next.index() == 1) break;
            auto& [number, found] = std::get<0>(next);
            // Most names have IPv6 addresses too, and many machines no way there.
            if (found) patience = kHeadStart;
            if (found)
                ways_[number].own = std::move(*found);
            else
                failures->push_back(ways_[number].family() + ": " + found.error().text());
        }
    }

    Task<Result<Peer>> call(Addresses own) {
        const OpenStream open = [this] {
            return dial_node_server(server_.dial, context_, server_.service.url.address());
        };
        const ControlClient client(server_.service, open, context_);
        const auto answer = co_await timeout(
            kControlLimit, client.ask({.method = "POST",
                                       .path = "/v1/" + encode_segment(server_.realm) + "/connect",
                                       .bearer = server_.token,
                                       .body = json::write(meeting_of(own, PunchSecret::draw()))}));
        if (!answer) co_return fail(answer.error().while_doing("realm connect"));
        auto peer = read_peer(*answer, BadAddresses::Refuse);
        if (!peer) co_return fail(peer.error().while_doing("realm connect"));
        co_return peer;
    }

    // The first socket that is reached wins.
    Task<Result<OpenPath>> punch_all(Peer peer) {
        TaskSet<Result<SocketAddress>> punches;
        for (Way& way : ways_)
            punches.start(punch(&way, peer.addresses, peer.secret));
        std::vector<std::string> failures;
        while (punches.is_owed()) {
            auto [number, reached] = co_await punches.next();
            Way& way = ways_[number];
            if (reached) co_return OpenPath{std::move(way.session), *reached};
            failures.push_back(way.family() + ": " + reached.error().text());
        }
        co_return fail(join("realm punch", failures));
    }

    const HiddenServer& server_;
    const DialContext context_;
    std::vector<Way> ways_;
};

}  // namespace

Task<Result<OpenPath>> meet(std::shared_ptr<const HiddenServer> server, DialContext context) {
    Dial dial(server.get(), std::move(context));
    co_return co_await dial.run();
}

}  // namespace torvale::realm
