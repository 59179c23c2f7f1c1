#include "proxy/tuic/client.h"

#include <algorithm>
#include <utility>

#include "crypto/blake3.h"
#include "datagram/over_stream.h"
#include "log/log.h"
#include "net/answered_stream.h"
#include "net/headed_stream.h"
#include "options/limits.h"
#include "outbound/node_stack.h"
#include "outbound/quic_session.h"
#include "proxy/tuic/node.h"
#include "proxy/tuic/session.h"
#include "quic/client.h"
#include "quic/controllers.h"

namespace torvale {
namespace {

using namespace tuic;

constexpr auto kHandshakeLimit = std::chrono::seconds(10);

// As many connections as their users need, each of which takes so many.
class Pool {
  public:
    using Way = QuicSession<ClientSession>::Way;

    struct Slot {
        explicit Slot(std::shared_ptr<const Way> way) : session(std::move(way)) {}

        QuicSession<ClientSession> session;
        size_t users = 0;
        Clock::time_point picked{};
    };

    // A user's part in a slot.
    struct Use {
        explicit Use(std::shared_ptr<Slot> used) : slot(std::move(used)) { ++slot->users; }
        Use(const Use&) = delete;
        ~Use() { --slot->users; }

        const std::shared_ptr<Slot> slot;
    };

    Pool(size_t users, std::shared_ptr<const Way> way) : most_users_(users), way_(std::move(way)) {}
    ~Pool() { reset(); }

    std::shared_ptr<const Use> pick() {
        constexpr auto kIdle = std::chrono::minutes(30);
        const auto now = Clock::now();
        const auto emptiest = std::ranges::min_element(
            slots_, {}, [](const std::shared_ptr<Slot>& slot) { return slot->users; });
        const bool has_room = emptiest != slots_.end() &&
                              ((*emptiest)->users == 0 || (*emptiest)->users + 1 < most_users_);
        const std::shared_ptr<Slot> slot = has_room ? *emptiest : std::make_shared<Slot>(way_);
        if (!has_room) slots_.push_back(slot);
        slot->picked = now;
        std::erase_if(slots_, [&](const std::shared_ptr<Slot>& old) {
            const bool is_idle = old->users == 0 && now - old->picked > kIdle;
            if (is_idle) old->session.reset();
            return is_idle;
        });
        return std::make_shared<Use>(slot);
    }

    void reset() {
        for (const auto& slot : std::exchange(slots_, {}))
            slot->session.reset();
    }

  private:
    const size_t most_users_;
    const std::shared_ptr<const Way> way_;
    std::vector<std::shared_ptr<Slot>> slots_;
};

struct Settings {
    Version version = Version::V5;
    FlowOptions flows;
    Clock::duration answer_limit{};  // of version 4
    bool waits_for_answer = false;
    std::optional<uint8_t> datagram_streams;  // the version of that form
    size_t users = 0;                         // of one connection
};

class TuicOutbound final : public Outbound {
  public:
    TuicOutbound(NodeInfo info, std::shared_ptr<const Pool::Way> way, Settings settings)
        : info_(std::move(info)),
          settings_(std::move(settings)),
          streams_(settings_.users, way),
          flows_(settings_.users, way) {}

    const NodeInfo& node_info() const override { return info_; }

    Task<Result<std::unique_ptr<Stream>>> dial_tcp(DialContext context, Address to) override {
        const Version version = settings_.version;
        Buffer request = CO_TRY(connect_request(version, to));
        auto use = streams_.pick();
        auto stream = CO_TRY(co_await use->slot->session.use<std::unique_ptr<quic::QuicStream>>(
            std::move(context),
            [](std::shared_ptr<ClientSession> session) { return session->connection().open(); }));
        stream->hold(std::move(use));
        if (version == Version::V5)
            co_return std::make_unique<HeadedStream>(std::move(request), std::move(stream));
        auto answered = std::make_unique<AnsweredStream>(
            read_connect_answer, std::move(stream), AnsweredStream::Tells::Outcome,
            AnsweredStream::Patience{settings_.answer_limit});
        if (!settings_.waits_for_answer)
            co_return std::make_unique<HeadedStream>(std::move(request), std::move(answered));
        CO_TRY(co_await answered->write_buffer(std::move(request)));
        CO_TRY(co_await answered->wait_for_answer());
        co_return answered;
    }

    Task<Result<std::unique_ptr<PacketSession>>> open_udp(DialContext context,
                                                          Address first) override {
        if (const auto form = settings_.datagram_streams) {
            auto stream =
                CO_TRY(co_await dial_tcp(std::move(context), datagram_stream_destination(*form)));
            co_return send_datagrams_over(std::move(stream), *form, first);
        }
        auto use = flows_.pick();
        const auto session = CO_TRY(co_await use->slot->session.open(std::move(context)));
        co_return session->open_flow(settings_.flows, std::move(use));
    }

    void on_network_changed() override {
        streams_.reset();
        flows_.reset();
    }

  private:
    const NodeInfo info_;
    const Settings settings_;
    Pool streams_;
    Pool flows_;
};

Result<ClientLogin> login_for(const TuicOptions& options) {
    ClientLogin login{.password = options.password};
    if (!options.token.empty()) {
        const auto hashed = blake3(as_bytes(options.token));
        login.version = Version::V4;
        login.token.assign(hashed.begin(), hashed.end());
        return login;
    }
    const auto user = Uuid::parse(options.uuid);
    if (!user) return fail(ErrorKind::InvalidInput, "invalid tuic uuid");
    login.user = *user;
    return login;
}

}  // namespace

Result<std::shared_ptr<Outbound>> build_tuic(const NodeConfig& node, const NodeSupplies& supplies) {
    constexpr uint32_t kUsualStreams = 90;
    constexpr uint32_t kUsualPacket = 1252;
    constexpr uint32_t kLargestFrame = 1400;
    const auto& options = static_cast<const TuicOptions&>(*node.options);
    const ClientLogin login = TRY(login_for(options));
    const bool is_v5 = login.version == Version::V5;
    Settings settings{.version = login.version};
    const uint8_t form = options.udp_over_stream.version;
    if (form > 2)
        return fail(ErrorKind::InvalidInput,
                    "tuic " + options.server.server +
                        " unknown udp over stream protocol version: " + std::to_string(form));
    if (options.udp_over_stream.enabled) settings.datagram_streams = std::max<uint8_t>(form, 1);

    const uint32_t overhead = is_v5 ? 29 : 27;
    const uint64_t packet = options.max_udp_packet ? options.max_udp_packet : kUsualPacket;
    const uint64_t frame = std::min<uint64_t>(
        options.max_datagram_frame ? options.max_datagram_frame : packet + overhead, kLargestFrame);
    settings.flows = {.over_streams = options.udp_relay_mode == "quic",
                      .piece = std::clamp<uint64_t>(frame > overhead ? frame - overhead : 1, 1,
                                                    is_v5 ? kLongestPiece : kLargestFrame)};
    settings.answer_limit =
        options.request_timeout.count() ? options.request_timeout : std::chrono::seconds(8);
    settings.waits_for_answer = !options.fast_open;
    const uint32_t streams = options.max_open_streams;
    settings.users = streams == 0 || streams == 100 ? kUsualStreams : streams;
    const uint64_t written = options.heartbeat_interval.count();
    const uint64_t heartbeat = kKeepAlive.nearest(written);
    if (heartbeat != written)
        log_warning("tuic {}: heartbeat-interval counts as {}: {} is out of bounds", node.name,
                    heartbeat, written);

    NodeTls tls = options.tls;
    tls.enabled = true;
    if (!tls.alpn || tls.alpn->empty()) tls.alpn = {"h3"};
    Endpoint server = options.server;
    if (!options.ip.empty()) server.server = options.ip;
    if (tls.server_name.empty()) tls.server_name = options.server.server;
    const NodeStack stack = TRY(build_stack(node, server, tls, supplies));
    const auto or_usual = [](uint64_t given, uint64_t usual) { return given ? given : usual; };
    const uint64_t stream_window = or_usual(options.stream_window, 15 << 20);
    const uint64_t connection_window = or_usual(options.connection_window, 64 << 20);
    quic::NodeOptions quic{
        .dial = stack.server.dial,
        .server = stack.server.address,
        .tls = stack.server.tls,
        .transport = {
            .most_streams = settings.users + (settings.users + 9) / 10,
            .keep_alive = std::chrono::milliseconds(or_usual(heartbeat, 10'000)),
            .stream_window = stream_window,
            .connection_window = connection_window,
            .send_window = quic::scaled_send_window(stream_window, connection_window),
            .largest_datagram = frame,
            .probes_mtu = options.mtu_discovery,
            .controller = quic::find_controller(options.congestion_controller,
                                                options.congestion_window, options.bbr_profile)}};
    const Pool::Way way{.node = std::move(quic),
                        .limit = kHandshakeLimit,
                        .log_in =
                            [login](std::shared_ptr<quic::Connection> connection, TaskScope scope) {
                                return ClientSession::log_in(std::move(connection), login,
                                                             std::move(scope));
                            },
                        .scope = supplies.scope};
    return std::make_shared<TuicOutbound>(node_info_of(node, stack, true),
                                          std::make_shared<const Pool::Way>(way),
                                          std::move(settings));
}

}  // namespace torvale
