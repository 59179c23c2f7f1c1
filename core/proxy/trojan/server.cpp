#include "proxy/trojan/server.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <tuple>
#include <utility>

#include "crypto/replay_filter.h"
#include "net/prefixed_stream.h"
#include "proxy/trojan/listener.h"
#include "proxy/trojan/protocol.h"
#include "server/front.h"

namespace torvale {
namespace {

class TrojanReader final : public RequestReader {
  public:
    TrojanReader(const std::vector<Credential>& users, TrojanLayer layer,
                 std::shared_ptr<ReplayFilter> salts)
        : layer_(std::move(layer)), salts_(std::move(salts)) {
        for (const auto& [name, password] : users)
            users_.insert_or_assign(trojan_key(password), name);
    }

    Task<Result<ClientRequest>> read(std::unique_ptr<Stream> stream) const override {
        stream = layer_.over(std::move(stream),
                             [salts = salts_](Bytes salt) { return salts->insert(salt); });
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
            co_return fail(ErrorKind::Unsupported,
                           fmt::format("trojan command {} is not served", unsigned(command)));
        }
        co_return ClientRequest{with_prefix(reader.take_rest(), std::move(stream)),
                                std::move(destination), user->second, std::move(datagrams)};
    }

  private:
    std::map<TrojanKey, std::string> users_;  // names
    const TrojanLayer layer_;
    const std::shared_ptr<ReplayFilter> salts_;
};

}  // namespace

Result<InboundServer> build_trojan_server(const ListenerOptions* options,
                                          const ServerSupplies& supplies) {
    const auto& own = static_cast<const TrojanListenerOptions&>(*options);
    auto layer = TRY(TrojanLayer::build(own.cipher));
    return build_front(std::make_shared<TrojanReader>(own.users, std::move(layer), supplies.hellos),
                       own.security, own.paths, supplies, own.mux);
}

}  // namespace torvale
