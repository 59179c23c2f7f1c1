#include "proxy/anytls/server.h"

#include <algorithm>
#include <map>
#include <utility>

#include "async/race.h"
#include "base/big_endian.h"
#include "crypto/hash.h"
#include "log/log.h"
#include "net/prefixed_stream.h"
#include "proxy/anytls/listener.h"
#include "proxy/anytls/session.h"
#include "proxy/anytls/settings.h"
#include "server/front.h"
#include "server/proxy_client.h"

namespace torvale {
namespace {

using namespace anytls;

class ServerSession final : public Session {
  public:
    ServerSession(std::unique_ptr<Stream> connection, std::shared_ptr<CurrentScheme> scheme,
                  std::string user, PeerAddresses client,
                  std::shared_ptr<const ServerContext> context)
        : Session(std::move(connection), context->scope, std::move(scheme), false),
          user_(std::move(user)),
          client_(client),
          context_(std::move(context)) {}

  private:
    static constexpr size_t kMostStreams = 1000;

    Task<Result<>> take(FrameHead head, Bytes payload) override {
        if (head.command == Command::Settings && !payload.empty()) {
            greet(as_text(payload));
        } else if (head.command == Command::Open) {
            if (!is_greeted_) {
                send(Command::Alert, 0, as_bytes("client did not send its settings"));
                co_await sent();
                co_return fail(ErrorKind::InvalidData);
            }
            open(head.stream);
        }
        co_return Result<>{};
    }

    void note_alert(const std::string& text) override {
        log_debug("anytls: alert from the peer: {}", text);
    }

    void greet(std::string_view settings) {
        is_greeted_ = true;
        std::vector<uint8_t> answer;
        const PaddingScheme& scheme = *scheme_->scheme;
        if (find_setting(settings, "padding-md5") != scheme.digest()) {
            if (scheme.text().size() <= kLongestPayload)
                add_frames(Command::PaddingScheme, 0, as_bytes(scheme.text()), answer);
            else
                log_warning(
                    "anytls: skipping update padding frame exceeding u16 limit len={} max={}",
                    scheme.text().size(), kLongestPayload);
        }
        client_version_ = version_in(settings);
        if (client_version_ >= 2) add_frames(Command::ServerSettings, 0, as_bytes("v=2"), answer);
        if (!answer.empty()) send(std::move(answer));
    }

    void open(uint32_t id) {
        if (has_stream(id)) return log_debug("anytls: ignoring duplicate active SYN sid={}", id);
        if (id <= last_id_ || stream_count() >= kMostStreams) return send(Command::End, id);
        last_id_ = id;
        scope_.spawn_until_cancelled(
            serve(std::static_pointer_cast<ServerSession>(shared_from_this()), id, add_stream(id)));
    }

    static Task<> serve(std::shared_ptr<ServerSession> self, uint32_t id,
                        std::unique_ptr<Stream> stream) {
        auto destination = co_await timeout(kHandshakeLimit, read_destination(&stream));
        if (!destination) co_return;
        // Before anybody has tried to reach it: a client gives the whole session up after 3
        // seconds.
        if (self->client_version_ >= 2) self->send(Command::Opened, id);
        co_await serve_request({.stream = std::move(stream),
                                .destination = std::move(*destination),
                                .user = self->user_,
                                .takes_datagrams = true},
                               self->client_, self->context_);
    }

    static Task<Result<Address>> read_destination(std::unique_ptr<Stream>* stream) {
        StreamReader reader(**stream);
        Address destination = CO_TRY(co_await read_address(&reader, kSocksAddrCodec));
        *stream = with_prefix(reader.take_rest(), std::move(*stream));
        co_return destination;
    }

    const std::string user_;
    const PeerAddresses client_;
    const std::shared_ptr<const ServerContext> context_;
    bool is_greeted_ = false;
    int64_t client_version_ = 0;
    uint32_t last_id_ = 0;
};

class AnyTlsReader final : public RequestReader {
  public:
    AnyTlsReader(const std::vector<Credential>& users, std::shared_ptr<CurrentScheme> scheme)
        : scheme_(std::move(scheme)) {
        for (const auto& [name, password] : users)
            users_.insert_or_assign(std::string(as_text(hash_of(Hash::Sha256, as_bytes(password)))),
                                    name);
    }

    Task<Result<ClientRequest>> read(std::unique_ptr<Stream> stream) const override {
        constexpr size_t kProof = 32;
        StreamReader reader(*stream);
        const Bytes proof = CO_TRY(co_await reader.need(kProof)).first(kProof);
        const auto user = users_.find(std::string(as_text(proof)));
        if (user == users_.end()) co_return fail(ErrorKind::PermissionDenied);
        const Bytes head = CO_TRY(co_await reader.need(kProof + 2));
        const size_t size = kProof + 2 + big_endian<uint16_t>(head.subspan(kProof, 2));
        CO_TRY(co_await reader.need(size));
        reader.consume(size);
        stream = with_prefix(reader.take_rest(), std::move(stream));
        co_return ClientRequest{
            .destination = SocketAddress(),
            .serve = [scheme = scheme_, name = user->second, connection = std::move(stream)](
                         PeerAddresses client,
                         std::shared_ptr<const ServerContext> context) mutable {
                std::make_shared<ServerSession>(std::move(connection), scheme, name, client,
                                                std::move(context))
                    ->start();
            }};
    }

  private:
    std::map<std::string, std::string> users_;  // names, by the hashes of the passwords
    const std::shared_ptr<CurrentScheme> scheme_;
};

}  // namespace

Result<InboundServer> build_anytls_server(const ListenerOptions* options,
                                          const ServerSupplies& supplies) {
    const auto& own = static_cast<const AnyTlsListenerOptions&>(*options);
    auto scheme =
        PaddingScheme::parse(own.padding_scheme.empty() ? PaddingScheme::kDefault
                                                        : std::string_view(own.padding_scheme));
    if (!scheme) return fail(ErrorKind::InvalidInput, "incorrect padding scheme format");
    auto current = std::make_shared<CurrentScheme>(CurrentScheme{std::move(scheme)});
    return build_front(std::make_shared<AnyTlsReader>(own.users, std::move(current)), own.security,
                       {}, supplies);
}

}  // namespace torvale
