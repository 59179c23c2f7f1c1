#include "proxy/vless/server.h"

#include <fmt/format.h>

#include <map>
#include <type_traits>
#include <utility>
#include <variant>

#include "net/headed_stream.h"
#include "net/prefixed_stream.h"
#include "net/reserved_names.h"
#include "proxy/vless/encryption_server.h"
#include "proxy/vless/listener.h"
#include "proxy/vless/protocol.h"
#include "proxy/vless/vision_stream.h"
#include "server/front.h"
#include "tls/tls_stream.h"

namespace torvale {
namespace {

// How the datagrams of a stream are written that was asked for with this destination.
std::unique_ptr<DatagramFraming> framing_for(Address destination) {
    const DomainAddress* name = destination.domain();
    if (name && name->name == kAddressedPackets.host) return std::make_unique<VlessPacketFraming>();
    return std::make_unique<SinglePeerFraming>(std::move(destination));
}

class VlessReader final : public RequestReader {
  public:
    // `has_bare_tls`: the protocol stands right above the listener's TLS.
    VlessReader(const std::vector<VlessListenerUser>& users, bool has_bare_tls,
                std::shared_ptr<EncryptionServer> encryption)
        : encryption_(std::move(encryption)) {
        for (const auto& [name, id, flow] : users) {
            users_.insert_or_assign(id, User{name, flow == kVisionFlow});
            takes_records_ |= has_bare_tls && flow == kVisionFlow;
        }
    }

    Task<Result<ClientRequest>> read(std::unique_ptr<Stream> stream) const override {
        if (encryption_)
            co_return co_await read_over(
                CO_TRY(co_await EncryptionServer::accept(encryption_, std::move(stream))));
        if (takes_records_) co_return co_await read_over(CO_TRY(take_records(std::move(stream))));
        co_return co_await read_over(std::move(stream));
    }

  private:
    struct User {
        std::string name;
        bool has_vision;
    };

    // `Way` is a plain stream, or one whose records Vision can go on without.
    template <class Way>
    Task<Result<ClientRequest>> read_over(std::unique_ptr<Way> way) const {
        constexpr bool kHasRecords = !std::is_same_v<Way, Stream>;
        if constexpr (kHasRecords) way->read_singly();
        StreamReader reader(*way);
        VlessRequest request = CO_TRY(co_await VlessRequest::read(&reader));
        const auto user = users_.find(request.user);
        const bool wants_vision = !request.flow.empty();
        if (user == users_.end() || (wants_vision && !user->second.has_vision))
            co_return fail(ErrorKind::PermissionDenied);
        if constexpr (std::is_same_v<Way, RecordStream>)
            if (wants_vision && !way->is_tls13())
                co_return fail(ErrorKind::Unsupported,
                               "initialize vision: XTLS Vision based on TLS 1.3 outer connection");

        ClientRequest asked{.destination = std::move(request.destination).value_or(SocketAddress()),
                            .user = user->second.name,
                            .takes_datagrams = true,
                            .is_mux = request.command == VlessCommand::Frames};
        if (request.command == VlessCommand::Datagrams) {
            if (wants_vision)
                co_return fail(ErrorKind::Unsupported,
                               "xtls-rprx-vision flow does not support UDP");
            asked.datagrams = framing_for(asked.destination);
        } else if (request.command != VlessCommand::Connect && !asked.is_mux) {
            co_return fail(ErrorKind::Unsupported, fmt::format("VLESS command {} is not served",
                                                               unsigned(request.command)));
        }

        Way& records = *way;
        asked.stream = std::make_unique<HeadedStream>(
            Buffer::copy_of(kVlessAnswer), with_prefix(reader.take_rest(), std::move(way)));
        if constexpr (kHasRecords) {
            if (wants_vision)
                asked.stream =
                    std::make_unique<VisionStream>(request.user, records, std::move(asked.stream));
            else
                records.read_singly(false);
        } else if (wants_vision) {
            co_return fail(
                ErrorKind::Unsupported,
                "failed to use vision, maybe \"tls\" is not enable and \"encryption\" is empty");
        }
        co_return asked;
    }

    std::map<Uuid, User> users_;
    bool takes_records_ = false;
    const std::shared_ptr<EncryptionServer> encryption_;  // may be null
};

}  // namespace

Result<InboundServer> build_vless_server(const ListenerOptions* options,
                                         const ServerSupplies& supplies) {
    const auto& own = static_cast<const VlessListenerOptions&>(*options);
    ListenerPaths paths = own.paths;
    paths.xhttp = own.xhttp;
    std::shared_ptr<EncryptionServer> encryption;
    if (!own.decryption.empty())
        encryption =
            std::make_shared<EncryptionServer>(TRY(ServerEncryption::parse(own.decryption)));
    const bool has_tls = std::holds_alternative<ListenerTls>(own.security) ||
                         std::holds_alternative<RealityListener>(own.security) ||
                         std::holds_alternative<JlsListener>(own.security);
    const bool has_bare_tls = has_tls && paths.are_empty();
    return build_front(
        std::make_shared<VlessReader>(own.users, has_bare_tls, std::move(encryption)), own.security,
        paths, supplies, own.mux);
}

}  // namespace torvale
