#include "proxy/shadowquic/server.h"

#include <bit>
#include <utility>

#include "async/race.h"
#include "base/big_endian.h"
#include "camouflage/jls_quic.h"
#include "net/prefixed_stream.h"
#include "proxy/shadowquic/association.h"
#include "proxy/shadowquic/gate.h"
#include "proxy/shadowquic/listener.h"
#include "proxy/shadowquic/protocol.h"
#include "quic/controllers.h"
#include "server/client_request.h"
#include "server/proxy_client.h"
#include "server/quic_server.h"
#include "tls/self_signed.h"

namespace torvale {
namespace {

using namespace shadowquic;

struct Settings {
    BrutalRates rates;
    bool ignores_client_rates = false;
    quic::ControllerFactory without_rates;
};

// One connection of a user.
class Client : public QuicClient<Settings> {
  public:
    using QuicClient::QuicClient;

    static Task<> serve(std::shared_ptr<Client> self) {
        const TaskScope& scope = self->context_->scope;
        const struct Rest {
            ~Rest() {
                contexts->close();
                token.cancel();
            }

            std::shared_ptr<Contexts> contexts;
            Token token;
        } rest{self->contexts_, scope.token().child()};
        scope.with_token(rest.token)
            .spawn_until_cancelled(Contexts::take_datagrams(self->contexts_, self->connection_));
        for (;;) {
            auto stream = co_await self->connection_->accept();
            if (!stream) co_return;
            scope.spawn_until_cancelled(
                (*stream)->is_one_way() ? Contexts::take_stream(self->contexts_, std::move(*stream))
                                        : take_request(self, std::move(*stream)));
        }
    }

  private:
    static Task<> take_request(std::shared_ptr<Client> self, std::unique_ptr<Stream> stream) {
        StreamReader reader(*stream);
        const auto first = co_await timeout(kHandshakeLimit, reader.need(1));
        if (!first) co_return;
        const auto command = Command((*first)[0]);
        reader.consume(1);
        if (command == Command::Extension)
            co_return co_await self->answer_extension(stream.get(), &reader);
        const bool is_association =
            command == Command::Datagrams || command == Command::StreamedDatagrams;
        if (command != Command::Connect && !is_association) co_return;
        auto to = co_await timeout(kHandshakeLimit, read_address(&reader, kSocksAddrCodec));
        if (!to) co_return;
        stream = with_prefix(reader.take_rest(), std::move(stream));
        std::string user = self->connection_->peer_name();
        if (!is_association)
            co_return co_await serve_request({.stream = std::move(stream),
                                              .destination = std::move(*to),
                                              .user = std::move(user)},
                                             self->addresses_, self->context_);
        const auto way =
            command == Command::Datagrams ? Association::Way::Datagrams : Association::Way::Streams;
        co_await serve_datagrams(
            std::make_unique<Association>(self->connection_, self->contexts_, std::move(stream),
                                          way, self->context_->scope),
            std::move(user), self->addresses_, self->context_);
    }

    Task<> answer_extension(Stream* stream, StreamReader* reader) {
        constexpr size_t kSize = sizeof(Extension);
        const auto number = co_await timeout(kHandshakeLimit, reader->need(kSize));
        if (!number) co_return;
        const auto extension = Extension(big_endian<uint64_t>(number->first(kSize)));
        reader->consume(kSize);
        std::vector<uint8_t> answer{1, 0};  // we don't know that one
        if (extension == Extension::Rates) {
            const auto word = co_await timeout(kRatesLimit, read_rates(reader));
            if (!word) co_return;
            answer = agree_on_rates(word->rate);
        } else if (extension == Extension::Statistics || extension == Extension::Reserved) {
            const auto argument = co_await timeout(kHandshakeLimit, reader->need(1));
            if (!argument) co_return;
            if (extension == Extension::Statistics && (*argument)[0] == 0)
                answer = write_statistics();
        }
        if (!answer.empty() && co_await stream->write(answer)) (void)co_await stream->shutdown();
    }

    // Sends as fast as the client says it can take. Empty: nothing changes, and there is no answer.
    std::vector<uint8_t> agree_on_rates(uint64_t wanted) {
        const auto& [up, down] = settings_->rates;
        if (settings_->ignores_client_rates && down > 0 && wanted == 0) return {};
        const bool is_ours_to_choose = settings_->ignores_client_rates && down == 0;
        const bool is_fixed = wanted > 0 && !is_ours_to_choose;
        if (is_fixed)
            connection_->send_at(up ? std::min(wanted, up) : wanted);
        else
            connection_->control_by(
                settings_->without_rates(Clock::now(), connection_->datagram_size()));
        return write_rates({down, !is_fixed});
    }

    std::vector<uint8_t> write_statistics() const {
        std::vector<uint8_t> answer{0, 0, 0, 0, 26};
        const auto add = [&](uint64_t number, size_t size) {
            answer.resize(answer.size() + size);
            write_big_endian(number, std::span(answer).last(size));
        };
        const auto [sent, lost] = connection_->packets();
        const std::chrono::duration<double, std::milli> trip = connection_->round_trip().smoothed;
        add(lost, 8);
        add(sent, 8);
        add(std::bit_cast<uint64_t>(trip.count()), 8);
        add(connection_->datagram_size(), 2);
        return answer;
    }

    const std::shared_ptr<Contexts> contexts_ = std::make_shared<Contexts>();
};

}  // namespace

Result<InboundServer> build_shadowquic_server(const ListenerOptions* options,
                                              const ServerSupplies& supplies) {
    const auto& own = static_cast<const ShadowQuicListenerOptions&>(*options);
    const auto jls =
        std::make_shared<const JlsListener>(JlsListener{.cover = own.cover.address,
                                                        .cover_proxy = own.cover.proxy,
                                                        .server_name = own.cover.server_name,
                                                        .users = own.users,
                                                        .alpn = own.alpn,
                                                        .rate_limit = own.cover.rate_limit});
    const std::shared_ptr<const CertifiedKey> pair = TRY(make_self_signed(SelfSignedFor::Jls));
    const auto or_usual = [](uint64_t given, uint64_t usual) { return given ? given : usual; };
    QuicServer::Options server{
        .quic = {.transport = {.most_streams = 1024,
                               .idle_timeout = own.max_idle_time.count() ? own.max_idle_time
                                                                         : std::chrono::seconds(30),
                               .keep_alive = std::chrono::seconds(10),
                               .stream_window = or_usual(own.stream_window, 15 << 20),
                               .connection_window = or_usual(own.connection_window, 64 << 20),
                               .largest_datagram = or_usual(own.max_datagram_frame, 1400),
                               .probes_mtu = own.mtu_discovery,
                               .controller =
                                   quic::find_controller(own.congestion_controller,
                                                         own.congestion_window, own.bbr_profile)},
                 .handshake = [jls, pair] { return start_jls_server(jls, pair); }},
        .make_guard = [jls, hellos = supplies.hellos, trials = supplies.trials](
                          std::shared_ptr<quic::Port> port,
                          std::shared_ptr<const ServerContext> context) {
            return make_gate(jls, hellos, trials, std::move(port), std::move(context));
        }};
    Settings settings{
        own.rates, own.ignores_client_rates,
        quic::make_bbr(own.bbr_profile, own.congestion_window, quic::Bbr::Idleness::FromFlight)};
    return make_quic_server<Client>(std::move(server), std::move(settings));
}

}  // namespace torvale
