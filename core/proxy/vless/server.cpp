#include "proxy/vless/server.h"

#include <map>
#include <utility>

#include "datagram/mux_datagrams.h"
#include "log/log.h"
#include "net/headed_stream.h"
#include "net/prefixed_stream.h"
#include "net/reserved_names.h"
#include "proxy/vless/listener.h"
#include "proxy/vless/protocol.h"
#include "server/front.h"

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
    explicit VlessReader(const std::vector<VlessListenerUser>& users) {
        for (const VlessListenerUser& user : users)
            users_.insert_or_assign(user.id, user.name);
    }

    Task<Result<ClientRequest>> read(std::unique_ptr<Stream> stream) const override {
        StreamReader reader(*stream);
        VlessRequest request = CO_TRY(co_await VlessRequest::read(&reader));
        const auto user = users_.find(request.user);
        if (user == users_.end() || !request.flow.empty())
            co_return fail(ErrorKind::PermissionDenied);

        ClientRequest asked{.destination = std::move(request.destination).value_or(SocketAddress()),
                            .user = user->second,
                            .takes_datagrams = true};
        if (request.command == VlessCommand::Frames) {
            asked.datagrams = std::make_unique<MuxServerFraming>();
        } else if (request.command == VlessCommand::Datagrams) {
            asked.datagrams = framing_for(asked.destination);
        } else if (request.command != VlessCommand::Connect) {
            log_debug("VLESS command {} is not served", unsigned(request.command));
            co_return fail(ErrorKind::Unsupported);
        }
        asked.stream = std::make_unique<HeadedStream>(
            Buffer::copy_of(kVlessAnswer), with_prefix(reader.take_rest(), std::move(stream)));
        co_return asked;
    }

  private:
    std::map<Uuid, std::string> users_;  // with their names
};

}  // namespace

Result<InboundServer> build_vless_server(const ListenerOptions* options,
                                         const ServerSupplies& supplies) {
    const auto& own = static_cast<const VlessListenerOptions&>(*options);
    if (!own.decryption.empty())
        return fail(ErrorKind::Unsupported, "this core has no VLESS encryption yet");
    if (own.xhttp) return fail(ErrorKind::Unsupported, "this core serves no XHTTP yet");
    return build_front(std::make_shared<VlessReader>(own.users), own.security, own.paths, supplies);
}

}  // namespace torvale
