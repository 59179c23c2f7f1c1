#include <algorithm>
#include <utility>

#include "async/race.h"
#include "base/quic_number.h"
#include "base/quic_reader.h"
#include "http/http2_connection.h"
#include "http/status.h"
#include "net/stream_reader.h"
#include "proxy/masque/carriers.h"
#include "proxy/masque/forwarding.h"

namespace torvale::masque {
namespace {

constexpr uint8_t kPacket = 0;  // the capsule's type

class Http2Carrier final : public PacketCarrier {
  public:
    Http2Carrier(std::unique_ptr<http::Http2Stream> stream, size_t mtu)
        : stream_(std::move(stream)), reader_(*stream_), mtu_(mtu) {}

    Task<> carry(std::shared_ptr<VpnStack> stack) override {
        (void)co_await race(send(stack), receive(stack));
    }

  private:
    Task<Result<>> send(std::shared_ptr<VpnStack> stack) {
        for (;;) {
            std::vector<uint8_t> capsules;
            for (Buffer& packet : co_await stack->packets_to_send()) {
                if (!count_hop(packet.mutable_data())) continue;
                capsules.push_back(kPacket);
                add_quic_number(packet.size(), capsules);
                const Bytes bytes = packet.data();
                capsules.insert(capsules.end(), bytes.begin(), bytes.end());
            }
            if (!capsules.empty()) CO_TRY(co_await stream_->write(capsules));
        }
    }

    Task<Result<>> receive(std::shared_ptr<VpnStack> stack) {
        for (;;) {
            QuicReader head(reader_.buffered());
            const uint64_t type = head.number();
            const uint64_t size = head.number();
            if (head.has_failed()) {
                CO_TRY(co_await reader_.more());
                continue;
            }
            reader_.consume(reader_.buffered().size() - head.left().size());
            if (type == kPacket && size <= mtu_) {
                stack->receive(CO_TRY(co_await reader_.need(size)).first(size));
                reader_.consume(size);
            } else {
                CO_TRY(co_await skip(size));
            }
        }
    }

    Task<Result<>> skip(uint64_t size) {
        while (size > 0) {
            if (reader_.buffered().empty()) CO_TRY(co_await reader_.more());
            const size_t part = std::min<uint64_t>(size, reader_.buffered().size());
            reader_.consume(part);
            size -= part;
        }
        co_return Result<>{};
    }

    const std::unique_ptr<http::Http2Stream> stream_;
    StreamReader reader_;
    const size_t mtu_;
};

}  // namespace

Result<> check_answer(uint16_t status) {
    if (status == 200) return {};
    const std::string_view reason = http::reason_of(status);
    return fail(ErrorKind::Other,
                "MASQUE CONNECT rejected: " + std::to_string(status) + " " +
                    std::string(reason.empty() ? "<unknown status code>" : reason));
}

Task<Result<std::shared_ptr<PacketCarrier>>> open_over_http2(std::shared_ptr<const Node> node,
                                                             DialContext context) {
    const VpnSettings& settings = *node->settings;
    const auto connector = CO_TRY(node->tls->get(settings.tls));
    auto secured = CO_TRY(
        co_await open_tls([&] { return dial_node_server(node->dial, context, settings.server); },
                          connector, settings.server.host_text(), context));
    if (secured.alpn != "h2")
        co_return fail(ErrorKind::Other, "MASQUE server did not negotiate h2");
    // A way that has died in silence is noticed by this alone.
    const auto connection =
        http::Http2Connection::over(std::move(secured.stream), node->scope,
                                    http::Http2Connection::KeepAlive{std::chrono::seconds(30)});
    CO_TRY(co_await connection->ready());
    http::Http2Request request{.method = "CONNECT",
                               .authority = settings.endpoint.authority_with_port(),
                               .has_body = true};
    request.headers.add("cf-connect-proto", "cf-connect-ip");
    request.headers.add("pq-enabled", "false");
    request.headers.add("accept-encoding", "gzip");
    auto stream = CO_TRY(connection->ask(std::move(request)));
    CO_TRY(check_answer(CO_TRY(co_await stream->head()).status));
    co_return std::make_shared<Http2Carrier>(std::move(stream), settings.mtu);
}

}  // namespace torvale::masque
