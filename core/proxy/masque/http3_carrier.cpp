#include <algorithm>
#include <array>
#include <utility>

#include "async/race.h"
#include "async/task_set.h"
#include "base/number.h"
#include "proxy/masque/carriers.h"
#include "proxy/masque/forwarding.h"
#include "quic/client.h"

namespace torvale::masque {
namespace {

using namespace std::chrono_literals;

// We take everything that the server sends: the types of addresses and their ends.
constexpr std::array<uint8_t, 46> kRoutes = [] {
    std::array<uint8_t, 46> capsule{3, 44, 4};
    std::fill_n(capsule.begin() + 7, 4, uint8_t{255});
    capsule[12] = 6;
    std::fill_n(capsule.begin() + 29, 16, uint8_t{255});
    return capsule;
}();

class Http3Carrier final : public PacketCarrier {
  public:
    Http3Carrier(std::shared_ptr<http::Http3Client> client, http::Http3Client::Request request)
        : client_(std::move(client)), request_(std::move(request)) {}

    Task<> carry(std::shared_ptr<VpnStack> stack) override {
        TaskSet<Result<>> parts;
        parts.start(send(stack));
        parts.start(receive(stack));
        parts.start(hear_server());
        (void)co_await parts.next();
    }

    // Behind the request that it belongs to, and a byte that says what it is.
    size_t longest_packet() const {
        return packet_within(client_->connection().largest_datagram());
    }
    size_t longest_packet_ever() const {
        return packet_within(client_->connection().largest_datagram_ever());
    }

  private:
    size_t packet_within(size_t datagram) const {
        Buffer head = Buffer::take(0, Buffer::kDatagramHeadRoom);
        http::add_request(request_.id, head);
        return datagram - std::min(datagram, head.size() + 1);
    }

    Task<Result<>> send(std::shared_ptr<VpnStack> stack) {
        for (;;) {
            auto packets = co_await stack->packets_to_send();
            const size_t longest = longest_packet();
            if (longest == 0)
                co_return fail(ErrorKind::Other, "MASQUE peer disabled QUIC datagrams");
            std::erase_if(packets, [&](Buffer& packet) {
                if (!count_hop(packet.mutable_data())) return true;
                if (packet.size() <= longest) return false;
                stack->receive(too_long(packet.data(), longest));
                return true;
            });
            for (Buffer& packet : packets) {
                packet.prepend(1)[0] = 0;
                http::add_request(request_.id, packet);
            }
            CO_TRY(client_->connection().send_datagrams(std::move(packets)));
            co_await client_->connection().datagram_room();
        }
    }

    Task<Result<>> receive(std::shared_ptr<VpnStack> stack) {
        for (size_t turn = 1;; ++turn) {
            for (Buffer& datagram : CO_TRY(co_await client_->connection().receive_datagrams()))
                if (http::take_request(datagram) == request_.id && !datagram.empty() &&
                    datagram.data()[0] == 0)
                    stack->receive(datagram.data().subspan(1));
            if (turn % 32 == 0) co_await Yield{};
        }
    }

    // What it says there changes nothing for us; its end does.
    Task<Result<>> hear_server() {
        while (!CO_TRY(co_await request_.stream->read()).empty()) {
        }
        co_return Result<>{};
    }

    const std::shared_ptr<http::Http3Client> client_;
    const http::Http3Client::Request request_;
};

// A new connection begins with short datagrams and looks for the longest that pass.
Task<> wait_for_room(const Http3Carrier* carrier, size_t wanted) {
    constexpr auto kPatience = 1s;
    wanted = std::min(wanted, carrier->longest_packet_ever());
    const auto until = Clock::now() + kPatience;
    while (carrier->longest_packet() < wanted && Clock::now() < until)
        co_await sleep(10ms);
}

}  // namespace

Task<Result<std::shared_ptr<http::Http3Client>>> connect_http3(std::shared_ptr<const Node> node,
                                                               DialContext context,
                                                               bool has_datagrams) {
    constexpr uint64_t kLongestHead = 10 * 1024 * 1024;
    const VpnSettings& settings = *node->settings;
    const quic::NodeOptions options{.dial = node->dial,
                                    .server = settings.server,
                                    .tls = CO_TRY(node->tls->get(settings.tls)),
                                    .transport = settings.transport};
    auto connection = CO_TRY(co_await quic::dial_node(options, std::move(context), node->scope));
    co_return co_await http::Http3Client::start(std::move(connection),
                                                {.longest_head = kLongestHead,
                                                 .datagrams = has_datagrams,
                                                 .extended_connect = has_datagrams},
                                                node->scope);
}

Task<Result<DatagramTunnel>> open_over_http3(std::shared_ptr<const Node> node,
                                             DialContext context) {
    auto client = CO_TRY(co_await connect_http3(node, std::move(context), true));
    if (!CO_TRY(co_await client->server_settings()).datagrams)
        co_return fail(ErrorKind::Other, "MASQUE server did not enable HTTP datagrams");
    if (client->connection().largest_datagram() == 0)
        co_return fail(ErrorKind::Other, "MASQUE server did not enable QUIC datagrams");
    const Endpoint& endpoint = node->settings->endpoint;
    http::Headers head;
    head.add(":method", "CONNECT");
    head.add(":protocol", "cf-connect-ip");
    head.add(":scheme", endpoint.scheme);
    head.add(":authority", endpoint.authority);
    head.add(":path", endpoint.path);
    head.add("capsule-protocol", "?1");
    auto request = CO_TRY(co_await client->request(std::move(head)));
    const http::Headers answer = CO_TRY(co_await request.stream->receive_fields());
    CO_TRY(check_answer(parse_number<uint16_t>(answer.find(":status").value_or("")).value_or(0)));
    CO_TRY(co_await request.stream->write(kRoutes));
    const auto carrier = std::make_shared<Http3Carrier>(std::move(client), std::move(request));
    co_await wait_for_room(carrier.get(), node->settings->mtu);
    co_return DatagramTunnel{carrier, carrier->longest_packet()};
}

}  // namespace torvale::masque
