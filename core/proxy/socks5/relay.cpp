#include "proxy/socks5/relay.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "async/race.h"
#include "base/addr_codec.h"
#include "log/log.h"
#include "server/proxy_client.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr auto kLongestSilence = 300s;

bool is_for_many(const IpAddress& ip) {
    if (!ip.is_v4()) return ip.bytes[0] == 0xff;
    return ip.bytes[0] >> 4 == 14 || std::ranges::count(ip.octets(), 0xff) == 4;
}

// Takes the header off and gives the destination that it names.
Result<Address> take_header(Buffer& datagram) {
    const Bytes data = datagram.data();
    if (data.size() <= kSocksPrefix ||
        std::ranges::count(data.first(kSocksPrefix), 0) != kSocksPrefix)
        return fail(ErrorKind::InvalidData);
    const Bytes rest = data.subspan(kSocksPrefix);
    const size_t length = TRY(kSocksAddrCodec.peek_length(rest));
    if (rest.size() < length) return fail(ErrorKind::InvalidData);
    Address destination = TRY(parse_socks_destination(rest.first(length)));
    datagram.consume(kSocksPrefix + length);
    return destination;
}

}  // namespace

std::expected<DatagramSource, SocksReply> admit_datagrams(const AssociationRequest& request,
                                                          const AccessPolicy* access) {
    const auto refuse = [](SocksReply reply) { return std::unexpected(reply); };
    const SocketAddress* declared = request.declared.socket();
    if (!declared) return refuse(SocksReply::AddressNotSupported);
    const IpAddress& peer = request.control.remote.ip;
    const IpAddress::Family family = request.control.local.ip.family;
    const bool is_loopback_of_other_family = declared->ip.is_loopback() && declared->port == 0 &&
                                             declared->ip.family != family && peer.is_loopback();

    DatagramSource source{declared->ip, declared->port};
    if (declared->ip.is_unspecified() || is_loopback_of_other_family)
        source.ip = peer;
    else if (declared->ip.family != family)
        return refuse(SocksReply::AddressNotSupported);
    else if (is_for_many(declared->ip))
        return refuse(SocksReply::NotAllowed);

    if (access && !access->admits(source.ip)) return refuse(SocksReply::NotAllowed);
    if (source.ip == peer) return source;
    // Datagrams of another machine: the client must be allowed to speak for it.
    const bool may_speak = request.identity.is_host_program
                               ? source.ip.is_loopback()
                               : request.has_logged_in || !access || access->users.empty() ||
                                     access->skip_login.matches(source.ip);
    if (!may_speak) return refuse(SocksReply::NotAllowed);
    return source;
}

std::expected<std::shared_ptr<SocksRelay>, SocksReply> SocksRelay::open(
    const AssociationRequest& request, std::shared_ptr<const Slot<AccessPolicy>> access,
    const ServerContext& context) {
    const auto source = admit_datagrams(request, access ? access->get() : nullptr);
    if (!source) return std::unexpected(source.error());
    if (relays_ >= kMostRelays) return std::unexpected(SocksReply::Failed);
    auto socket = UdpSocket::open({request.control.local.ip, 0, request.control.local.scope_id});
    if (!socket) {
        log_debug("SOCKS5 UDP relay bind failed: {}", socket.error().text());
        return std::unexpected(SocksReply::Failed);
    }
    InboundInfo inbound = context.inbound;
    inbound.kind = InboundKind::Socks5;
    inbound.name = context.datagram_name;
    inbound.user = request.identity.user;
    inbound.has_logged_in = request.identity.has_logged_in;
    return std::make_shared<SocksRelay>(
        std::move(*socket), *source,
        UdpClient{.inbound = std::make_shared<const InboundInfo>(std::move(inbound)),
                  .inbound_address = request.control.local,
                  .association = UdpAssociation::start(),
                  .intercept_exempt = request.identity.is_host_program},
        std::move(access));
}

SocksRelay::SocksRelay(std::unique_ptr<UdpSocket> socket, DatagramSource expected, UdpClient client,
                       std::shared_ptr<const Slot<AccessPolicy>> access)
    : socket_(std::move(socket)),
      expected_(expected),
      access_(std::move(access)),
      client_(std::move(client)) {
    ++relays_;
}

SocksRelay::~SocksRelay() {
    --relays_;
}

Task<> SocksRelay::run(std::unique_ptr<Stream> control, std::shared_ptr<InboundHandler> tunnel) {
    struct End {
        SocksRelay& relay;

        ~End() {
            relay.has_ended_ = true;
            relay.client_.association->closed.cancel();
        }
    } end{*this};
    (void)co_await race(race(until_closed(control.get()), until_silent()),
                        receive(std::move(tunnel)));
}

Task<> SocksRelay::until_silent() {
    for (;;) {
        const auto left = last_moved_ + kLongestSilence - Clock::now();
        if (left <= Clock::duration::zero()) co_return;
        co_await sleep(left);
    }
}

Task<> SocksRelay::receive(std::shared_ptr<InboundHandler> tunnel) {
    UdpClient client = client_;
    client.replies = shared_from_this();
    co_await socket_.receive_all([&](DatagramBatch batch) {
        std::erase_if(batch, [&](Datagram& datagram) { return !accept(datagram); });
        if (batch.empty()) return;
        last_moved_ = Clock::now();
        client.source = client_.source;
        tunnel->handle_udp(client, std::move(batch));
    });
}

// Leaves the payload, and the destination as the peer. False: it is to be dropped.
bool SocksRelay::accept(Datagram& datagram) {
    const SocketAddress& from = *datagram.peer.socket();
    const bool is_client =
        is_client_known_
            ? from == client_.source
            : from.ip == expected_.ip && (expected_.port == 0 || from.port == expected_.port);
    if (!is_client || (access_ && !access_->get()->admits(from.ip))) return false;
    auto destination = take_header(datagram.data);
    if (!destination) return false;
    client_.source = from;
    is_client_known_ = true;
    datagram.peer = std::move(*destination);
    return true;
}

Task<Result<>> SocksRelay::send(DatagramBatch replies) {
    std::erase_if(replies, [&](Datagram& reply) {
        const auto done = add_socks_header(reply.data, reply.peer);
        reply.peer = client_.source;
        return !done;
    });
    if (has_ended_) co_return fail(ErrorKind::BrokenPipe);
    const auto sent = co_await socket_.send(std::move(replies));
    if (sent) last_moved_ = Clock::now();
    co_return sent;
}

}  // namespace torvale
