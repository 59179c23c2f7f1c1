#include "proxy/mieru/client.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "async/race.h"
#include "base/clock_offset.h"
#include "datagram/relay.h"
#include "datagram/stream_datagrams.h"
#include "net/answered_stream.h"
#include "net/headed_stream.h"
#include "outbound/node_stack.h"
#include "proxy/mieru/datagrams.h"
#include "proxy/mieru/packet_link.h"
#include "proxy/mieru/protocol.h"
#include "proxy/mieru/settings.h"
#include "proxy/mieru/stream_link.h"

namespace torvale {
namespace {

using namespace mieru;

Result<std::optional<size_t>> read_answer(Bytes answer) {
    constexpr size_t kShortest = 4;
    if (!answer.empty() && answer[0] != kVersion)
        return fail(ErrorKind::Other, "invalid socks5 version in the reply");
    if (answer.size() < kShortest) return std::nullopt;
    const size_t length = 3 + kSocksAddrCodec.peek_length(answer.subspan(3)).value_or(1);
    if (answer.size() < length) return std::nullopt;
    if (answer[1] != 0)
        return fail(ErrorKind::Other,
                    fmt::format("server returned socks5 error code {}", answer[1]));
    return length;
}

// Datagrams to and from the server, which are sealed elsewhere.
class AsTheyAre final : public DatagramCodec {
  public:
    explicit AsTheyAre(SocketAddress server) : server_(server) {}

    Result<> pack(Buffer&, const Address&) override { return {}; }
    Result<Address> unpack(Buffer&) override { return server_; }

  private:
    const SocketAddress server_;
};

// The links that a node's sessions share. They live by themselves, and nothing is left of one that
// has ended.
class Links {
  public:
    explicit Links(unsigned multiplexing) : multiplexing_(multiplexing) {}
    ~Links() { close_all(); }

    // One that takes a further session, by chance; null: a new one is wanted. The more there are,
    // and the higher the level, the more rarely that happens.
    std::shared_ptr<SharedLink> draw() {
        if (multiplexing_ == 0) return nullptr;
        std::vector<std::shared_ptr<SharedLink>> open;
        for (const auto& known : links_)
            if (auto link = known.lock()) {
                silent_since_ = std::max(silent_since_, link->wear().silent_since());
                if (link->takes_more()) open.push_back(std::move(link));
            }
        // Once one falls silent, others may be dead as well, though nobody has asked them.
        std::erase_if(
            open, [this](const auto& link) { return link->wear().last_heard() < silent_since_; });
        const size_t drawn = random_below(multiplexing_ * open.size() + 1) / multiplexing_;
        return drawn < open.size() ? open[drawn] : nullptr;
    }

    void add(const std::shared_ptr<SharedLink>& link) {
        std::erase_if(links_, [](const auto& known) { return known.expired(); });
        links_.push_back(link);
    }

    void close_unused() {
        for (const auto& known : links_)
            if (const auto link = known.lock(); link && !link->has_sessions()) link->close();
    }
    void close_all() {
        ++generation_;
        for (const auto& known : std::exchange(links_, {}))
            if (const auto link = known.lock()) link->close();
    }
    unsigned generation() const { return generation_; }  // changes with that

  private:
    const unsigned multiplexing_;
    std::vector<std::weak_ptr<SharedLink>> links_;
    unsigned generation_ = 0;
    std::optional<Clock::time_point> silent_since_;  // one of them
};

class MieruOutbound final : public Outbound {
  public:
    MieruOutbound(const NodeConfig& node, const MieruOptions& options, NodeSettings settings,
                  TaskScope scope)
        : dial_(dial_settings_of(node)),
          server_(options.server.server),
          user_(options.username),
          settings_(std::move(settings)),
          info_(node_info_of(
              node, {{.dial = dial_, .address = server_at(settings_.first_port)}, {}}, node.udp)),
          scope_(std::move(scope)),
          links_(settings_.multiplexing) {}

    const NodeInfo& node_info() const override { return info_; }

    Task<Result<std::unique_ptr<Stream>>> dial_tcp(DialContext context, Address to) override {
        return connect(std::move(context), Command::Connect, std::move(to));
    }

    Task<Result<std::unique_ptr<PacketSession>>> open_udp(DialContext context,
                                                          Address first) override {
        auto stream =
            CO_TRY(co_await connect(std::move(context), Command::Datagrams, std::move(first)));
        co_return std::make_unique<StreamDatagrams>(std::move(stream),
                                                    std::make_unique<SessionFraming>());
    }

    void on_network_changed() override { links_.close_all(); }
    void on_memory_short() override { links_.close_unused(); }

  private:
    Address server_at(uint16_t port) const { return Address::from_host_port(server_, port); }

    Task<Result<std::unique_ptr<Stream>>> connect(DialContext context, Command command,
                                                  Address to) {
        // A server says that it has understood a request by then, whatever becomes of it.
        constexpr std::chrono::seconds kAnswerLimit{10};
        std::vector<uint8_t> request{kVersion, uint8_t(command), 0};
        CO_TRY(kSocksAddrCodec.append(to, request));
        const auto deadline = context.deadline;
        auto session = CO_TRY(co_await open_session(std::move(context)));
        auto stream = std::make_unique<AnsweredStream>(
            read_answer,
            std::make_unique<HeadedStream>(Buffer::copy_of(request), std::move(session)),
            AnsweredStream::Tells::Nothing,
            AnsweredStream::Patience{kAnswerLimit, "mieru handshake timed out"});
        if (settings_.waits_for_answer) {
            CO_TRY(co_await stream->write({}));
            CO_TRY(co_await within(deadline, stream->wait_for_answer()));
        }
        co_return stream;
    }

    Task<Result<std::unique_ptr<Stream>>> open_session(DialContext context) {
        const bool is_shared = !context.barred_node;
        if (const auto link = is_shared ? links_.draw() : nullptr)
            if (auto session = link->open()) co_return session;
        const unsigned generation = links_.generation();
        context.is_shared = is_shared;
        const Wear wear(settings_.multiplexing, is_shared && settings_.multiplexing > 0);
        const auto link = CO_TRY(co_await reach_server(std::move(context), wear));
        if (is_shared && generation != links_.generation()) {
            link->close();
            co_return fail(ErrorKind::ConnectionReset, "the network changed while connecting");
        }
        if (is_shared) links_.add(link);
        co_return link->open();
    }

    Task<Result<std::shared_ptr<SharedLink>>> reach_server(DialContext context, Wear wear) {
        const Address server = server_at(uint16_t(
            settings_.first_port + random_below(settings_.last_port - settings_.first_port + 1)));
        if (settings_.transport == Network::Udp) {
            const SocketAddress address =
                CO_TRY(co_await resolve_node_server(dial_, context, server));
            auto way = CO_TRY(co_await DatagramRelay::open(dial_, std::move(context), address,
                                                           std::make_unique<AsTheyAre>(address)));
            auto link =
                std::make_shared<PacketLink>(std::move(way), address, make_sealer(), wear, scope_);
            link->start();
            co_return link;
        }
        auto connection = CO_TRY(co_await dial_node_server(dial_, std::move(context), server));
        SegmentReader reader(*connection);
        auto link = std::make_shared<StreamLink>(std::move(connection), std::move(reader),
                                                 make_sealer(), StreamLink::Client{wear}, scope_);
        link->start();
        co_return link;
    }

    std::unique_ptr<Sealer> make_sealer() const {
        return std::make_unique<Sealer>(settings_.key.at(UserKey::window_of(true_time())), user_,
                                        settings_.pattern);
    }

    const NodeDialSettings dial_;
    const std::string server_;
    const std::string user_;
    const NodeSettings settings_;
    const NodeInfo info_;
    const TaskScope scope_;
    Links links_;
};

}  // namespace

Result<std::shared_ptr<Outbound>> build_mieru(const NodeConfig& node,
                                              const NodeSupplies& supplies) {
    const auto& options = static_cast<const MieruOptions&>(*node.options);
    return std::make_shared<MieruOutbound>(node, options, TRY(NodeSettings::read(options)),
                                           supplies.scope);
}

}  // namespace torvale
