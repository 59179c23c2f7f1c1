#include "proxy/trojan/server.h"

#include <algorithm>
#include <map>
#include <tuple>
#include <utility>

#include "log/log.h"
#include "net/prefixed_stream.h"
#include "proxy/trojan/listener.h"
#include "proxy/trojan/protocol.h"
#include "server/front.h"

namespace torvale {
namespace {

class TrojanReader final : public RequestReader {
  public:
    explicit TrojanReader(const std::vector<Credential>& users) {
        for (const auto& [name, password] : users)
            users_.insert_or_assign(trojan_key(password), name);
    }

    Task<Result<ClientRequest>> read(std::unique_ptr<Stream> stream) const override {
        StreamReader reader(*stream);
        constexpr size_t kKeyLine = std::tuple_size_v<TrojanKey> + 2;
        TrojanKey key;
        std::ranges::copy(CO_TRY(co_await reader.need(kKeyLine)).first(key.size()), key.begin());
        const auto user = users_.find(key);
        if (user == users_.end()) co_return fail(ErrorKind::PermissionDenied);
        reader.consume(kKeyLine);

        const auto command = TrojanCommand(CO_TRY(co_await reader.need(1))[0]);
        reader.consume(1);
        Address destination = CO_TRY(co_await read_address(&reader, kSocksAddrCodec));
        CO_TRY(co_await reader.need(kTrojanLineEnd.size()));
        reader.consume(kTrojanLineEnd.size());
        std::unique_ptr<DatagramFraming> datagrams;
        if (command == TrojanCommand::Associate) {
            datagrams = std::make_unique<TrojanFraming>();
        } else if (command != TrojanCommand::Connect) {
            log_debug("trojan command {} is not served", unsigned(command));
            co_return fail(ErrorKind::Unsupported);
        }
        co_return ClientRequest{with_prefix(reader.take_rest(), std::move(stream)),
                                std::move(destination), user->second, std::move(datagrams)};
    }

  private:
    std::map<TrojanKey, std::string> users_;  // names
};

}  // namespace

Result<InboundServer> build_trojan_server(const ListenerOptions* options,
                                          const ServerSupplies& supplies) {
    const auto& own = static_cast<const TrojanListenerOptions&>(*options);
    if (own.cipher)
        return fail(ErrorKind::Unsupported, "this core has no Shadowsocks layer for Trojan yet");
    return build_front(std::make_shared<TrojanReader>(own.users), own.security, own.paths,
                       supplies);
}

}  // namespace torvale
