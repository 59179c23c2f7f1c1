#include "outbound/multiplexed.h"

#include <chrono>
#include <utility>

#include "base/big_endian.h"
#include "datagram/stream_datagrams.h"
#include "dial/session_pool.h"
#include "mux/padded_stream.h"
#include "mux/requests.h"
#include "mux/session.h"
#include "net/answered_stream.h"
#include "net/headed_stream.h"
#include "net/reserved_names.h"

namespace torvale {
namespace {

constexpr std::chrono::seconds kDialLimit{5};

Result<std::unique_ptr<Stream>> with_request(std::unique_ptr<Stream> stream,
                                             MuxStreamRequest request) {
    return std::make_unique<AnsweredStream>(
        read_mux_answer, std::make_unique<HeadedStream>(TRY(request.write()), std::move(stream)));
}

// Tells the server how fast it may send. It answers with its own rate, or why it doesn't.
Task<Result<>> exchange_rates(MuxSession* session, uint64_t down) {
    const auto stream = CO_TRY(with_request(
        CO_TRY(co_await session->open()),
        {.destination = DomainAddress{std::string(kRateExchange.host), kRateExchange.port}}));
    std::array<uint8_t, 8> rate;
    write_big_endian(down, rate);
    CO_TRY(co_await stream->write(rate));
    StreamReader reader(*stream);
    if (CO_TRY(co_await reader.need(1))[0] != 0) {
        CO_TRY(co_await reader.need(1 + rate.size()));
        co_return co_await stream->shutdown();
    }
    std::optional<SmallNumber> length;
    while (!(length = CO_TRY(SmallNumber::read(reader.buffered().subspan(1)))))
        CO_TRY(co_await reader.more());
    const size_t head = 1 + length->length, size = std::min<uint64_t>(length->value, 32 * 1024);
    const Bytes answer = CO_TRY(co_await reader.need(head + size));
    co_return fail(ErrorKind::Other,
                   "remote error: " + std::string(as_text(answer.subspan(head, size))));
}

class MultiplexedOutbound final : public Outbound {
  public:
    MultiplexedOutbound(std::shared_ptr<Outbound> node, const NodeMuxSettings& settings,
                        const TaskScope& scope)
        : node_(std::move(node)),
          info_(node_->node_info()),
          only_tcp_(settings.only_tcp),
          sessions_(scope, limits(settings), [node = node_, settings, scope](DialContext context) {
              return dial(node, settings, scope, std::move(context));
          }) {
        info_.udp = info_.udp || !only_tcp_;
    }

    const NodeInfo& node_info() const override { return info_; }

    Task<Result<std::unique_ptr<Stream>>> dial_tcp(DialContext context, Address to) override {
        return open(std::move(context), {.destination = std::move(to)});
    }

    Task<Result<std::unique_ptr<PacketSession>>> open_udp(DialContext context,
                                                          Address first) override {
        if (only_tcp_) co_return co_await node_->open_udp(std::move(context), std::move(first));
        auto stream = CO_TRY(co_await open(
            std::move(context), {.carries = MuxStreamRequest::Carries::AddressedDatagrams,
                                 .destination = std::move(first)}));
        co_return std::make_unique<StreamDatagrams>(
            std::move(stream), std::make_unique<AddressedFraming>(kSocksAddrCodec));
    }

    bool supports_udp(const Address& first) const override {
        return !only_tcp_ || node_->supports_udp(first);
    }
    bool is_direct(Network network) const override {
        return network == Network::Udp && only_tcp_ && node_->is_direct(network);
    }

    void on_network_changed() override {
        node_->on_network_changed();
        sessions_.reset();
    }
    void on_link_changed() override { node_->on_link_changed(); }

  private:
    static SessionPool<MuxSession>::Settings limits(const NodeMuxSettings& settings) {
        if (settings.brutal) return {.dial_limit = kDialLimit};  // one connection has the rate
        constexpr size_t kUsualStreams = 8;
        size_t max_streams = settings.max_streams;
        if (max_streams == 0 && settings.max_connections == 0)
            max_streams = settings.min_streams ? settings.min_streams : kUsualStreams;
        return {.max_connections = settings.max_connections,
                .min_streams = settings.min_streams,
                .max_streams = max_streams,
                .dial_limit = kDialLimit};
    }

    static Task<Result<std::shared_ptr<MuxSession>>> dial(std::shared_ptr<Outbound> node,
                                                          NodeMuxSettings settings, TaskScope scope,
                                                          DialContext context) {
        const Address marker = DomainAddress{std::string(kMultiplexing.host), kMultiplexing.port};
        auto stream = CO_TRY(co_await node->dial_tcp(std::move(context), marker));
        const MuxSessionRequest request{settings.protocol, settings.padding};
        stream = std::make_unique<HeadedStream>(request.write(), std::move(stream));
        if (settings.padding) stream = std::make_unique<PaddedStream>(std::move(stream));
        auto session = make_mux_session(settings.protocol, std::move(stream), scope);
        if (settings.brutal)
            if (auto done = co_await exchange_rates(session.get(), settings.brutal->down); !done)
                co_return fail(done.error().while_doing("brutal exchange"));
        co_return session;
    }

    Task<Result<std::unique_ptr<Stream>>> open(DialContext context, MuxStreamRequest request) {
        // Should the way lead through this node already, the connection that is being dialed would
        // wait for itself.
        CO_TRY(context.enter(info_.name));
        auto stream = CO_TRY(co_await sessions_.open(
            std::move(context),
            [](std::shared_ptr<MuxSession> session) { return session->open(); }));
        co_return with_request(std::move(stream), std::move(request));
    }

    const std::shared_ptr<Outbound> node_;
    NodeInfo info_;
    const bool only_tcp_;
    SessionPool<MuxSession> sessions_;
};

}  // namespace

std::shared_ptr<Outbound> multiplex(std::shared_ptr<Outbound> node, const NodeMuxSettings& settings,
                                    const NodeSupplies& supplies) {
    return std::make_shared<MultiplexedOutbound>(std::move(node), settings, supplies.scope);
}

}  // namespace torvale
