#include "proxy/socks5/server.h"

#include <algorithm>
#include <array>
#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "async/race.h"
#include "base/addr_codec.h"
#include "proxy/socks5/relay.h"

namespace torvale {
namespace {

std::unexpected<Error> refuse(std::string reason) {
    return fail(ErrorKind::InvalidData, std::move(reason));
}

Task<Result<>> send(ProxyClient* client, std::vector<uint8_t> reply) {
    co_return co_await client->stream->write(reply);
}

namespace socks5 {

Task<Result<Identity>> check_password(ProxyClient* client) {
    Bytes login = CO_TRY(co_await client->reader.need(2));
    const size_t user_size = login[1];
    size_t password_size = 0;
    std::optional<Identity> identity;
    if (user_size > 0) {
        login = CO_TRY(co_await client->reader.need(3 + user_size));
        password_size = login[2 + user_size];
    }
    if (password_size > 0) {
        login = CO_TRY(co_await client->reader.need(3 + user_size + password_size));
        identity = client->login.check(as_text(login.subspan(2, user_size)),
                                       as_text(login.subspan(3 + user_size, password_size)));
    }
    CO_TRY(co_await send(client, {1, !identity}));
    if (!identity) co_return refuse("auth failed");
    client->reader.consume(3 + user_size + password_size);
    co_return std::move(*identity);
}

Task<Result<Identity>> agree_on_login(ProxyClient* client) {
    Bytes greeting = CO_TRY(co_await client->reader.need(2));
    const size_t size = 2 + greeting[1];
    greeting = CO_TRY(co_await client->reader.need(size)).first(size);
    const bool offers_only_password = size == 3 && greeting[2] == kSocksPassword;
    const bool wants_password = client->login.is_required() || offers_only_password;
    client->reader.consume(size);
    CO_TRY(
        co_await send(client, {kSocks5Version, wants_password ? kSocksPassword : kSocksNoLogin}));
    if (wants_password) co_return co_await check_password(client);
    co_return Identity{};
}

Task<Result<Address>> read_address(StreamReader* reader) {
    const Bytes bytes = CO_TRY(co_await need_address(reader, kSocksAddrCodec));
    Result<Address> address = parse_socks_destination(bytes);
    reader->consume(bytes.size());
    co_return address;
}

Task<Result<>> answer(ProxyClient* client, SocksReply reply, const SocketAddress bound = {}) {
    std::vector<uint8_t> bytes{kSocks5Version, uint8_t(reply), 0};
    CO_TRY(kSocksAddrCodec.append(bound, bytes));
    co_return co_await send(client, std::move(bytes));
}

using Request = std::variant<InboundRequest, std::shared_ptr<SocksRelay>>;

Task<Result<Request>> open_relay(ProxyClient* client, Identity identity, Address declared) {
    std::expected<std::shared_ptr<SocksRelay>, SocksReply> relay =
        std::unexpected(SocksReply::CommandNotSupported);
    if (client->may_send_datagrams)
        relay = SocksRelay::open({client->addresses, std::move(declared), std::move(identity),
                                  client->login.is_required()},
                                 client->access, *client->context);
    if (relay) {
        CO_TRY(co_await answer(client, SocksReply::Granted, (*relay)->address()));
        co_return std::move(*relay);
    }
    CO_TRY(co_await answer(client, relay.error()));
    co_return refuse("association refused");
}

Task<Result<Request>> read_request(ProxyClient* client) {
    Identity identity = CO_TRY(co_await agree_on_login(client));
    const auto command = SocksCommand(CO_TRY(co_await client->reader.need(3))[1]);
    client->reader.consume(3);
    auto address = co_await read_address(&client->reader);
    if (command == SocksCommand::Associate) {
        // A client that names no address is told so.
        if (!address) address = DomainAddress{};
        co_return co_await open_relay(client, std::move(identity), std::move(*address));
    }
    if (!address) co_return fail(std::move(address).error());
    if (command != SocksCommand::Connect) co_return refuse("command not supported");
    CO_TRY(co_await answer(client, SocksReply::Granted, client->addresses.local));
    co_return client->request(InboundKind::Socks5, identity, std::move(*address));
}

}  // namespace socks5

namespace socks4 {

constexpr uint8_t kVersion = 4;
constexpr size_t kFixedSize = 8;
constexpr uint8_t kGranted = 90, kRejected = 93;

// A text that ends with a zero byte.
Task<Result<std::string>> read_text(StreamReader* reader) {
    constexpr size_t kLongest = 256;
    for (;;) {
        const std::string_view text = as_text(reader->buffered()).substr(0, kLongest + 1);
        const size_t end = text.find('\0');
        if (end != text.npos) {
            std::string found(text.substr(0, end));
            reader->consume(end + 1);
            co_return found;
        }
        if (text.size() > kLongest) co_return refuse("field too long");
        CO_TRY(co_await reader->more());
    }
}

Task<Result<InboundRequest>> read_request(ProxyClient* client) {
    std::array<uint8_t, kFixedSize> fixed;
    std::ranges::copy(CO_TRY(co_await client->reader.need(kFixedSize)).first(kFixedSize),
                      fixed.begin());
    client->reader.consume(kFixedSize);
    if (fixed[1] != uint8_t(SocksCommand::Connect)) co_return refuse("command not supported");
    const auto port = uint16_t(fixed[2] << 8 | fixed[3]);
    const Bytes ip = Bytes(fixed).last(4);
    const std::string user = CO_TRY(co_await read_text(&client->reader));
    Address destination = SocketAddress{IpAddress::from_bytes(ip), port};

    // An address that can't be, 0.0.0.x, announces a name.
    if (ip[0] == 0 && ip[1] == 0 && ip[2] == 0 && ip[3] != 0) {
        const std::string host = CO_TRY(co_await read_text(&client->reader));
        if (!host.empty()) destination = CO_TRY(parse_destination(host, port));
    }
    const auto identity = client->login.check(user, "");
    std::vector<uint8_t> reply(fixed.begin(), fixed.end());
    reply[0] = 0;
    reply[1] = identity ? kGranted : kRejected;
    CO_TRY(co_await send(client, std::move(reply)));
    if (!identity)
        co_return refuse(
            "request rejected because the client program and identd report different user-ids");
    co_return client->request(InboundKind::Socks4, *identity, std::move(destination));
}

}  // namespace socks4

}  // namespace

Task<Result<>> serve_socks(ProxyClient* client) {
    const uint8_t version = client->reader.buffered()[0];
    if (version == socks4::kVersion) {
        client->hand_over(CO_TRY(co_await timeout(kHandshakeLimit, socks4::read_request(client))));
        co_return Result<>{};
    }
    if (version != kSocks5Version) co_return refuse("unknown version");
    auto request = CO_TRY(co_await timeout(kHandshakeLimit, socks5::read_request(client)));
    if (const auto* relay = std::get_if<std::shared_ptr<SocksRelay>>(&request))
        co_await (*relay)->run(std::move(client->stream), client->context->tunnel);
    else
        client->hand_over(std::get<InboundRequest>(std::move(request)));
    co_return Result<>{};
}

bool begins_socks(uint8_t first_byte) {
    return first_byte == socks4::kVersion || first_byte == kSocks5Version;
}

Result<InboundServer> build_socks_server(const ListenerOptions* options,
                                         const ServerSupplies& supplies) {
    return build_proxy_port(serve_socks, options, supplies);
}

}  // namespace torvale
