#include "inbound/socks.h"

#include <algorithm>
#include <array>
#include <string>
#include <vector>

#include "async/race.h"
#include "base/addr_codec.h"

namespace torvale {
namespace {

constexpr uint8_t kConnect = 1;

std::unexpected<Error> refuse(std::string reason) {
    return fail(ErrorKind::InvalidData, std::move(reason));
}

Task<Result<>> send(ProxyClient* client, std::vector<uint8_t> reply) {
    co_return co_await client->stream->write(reply);
}

namespace socks5 {

constexpr uint8_t kVersion = 5;
constexpr uint8_t kNoLogin = 0, kPassword = 2;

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
    const bool offers_only_password = size == 3 && greeting[2] == kPassword;
    const bool wants_password = client->login.is_required() || offers_only_password;
    client->reader.consume(size);
    CO_TRY(co_await send(client, {kVersion, wants_password ? kPassword : kNoLogin}));
    if (wants_password) co_return co_await check_password(client);
    co_return Identity{};
}

Task<Result<Address>> read_address(StreamReader* reader) {
    Bytes bytes = reader->buffered();
    size_t length = CO_TRY(kSocksAddrCodec.peek_length(bytes));
    while (length > bytes.size()) {
        bytes = CO_TRY(co_await reader->need(length));
        length = CO_TRY(kSocksAddrCodec.peek_length(bytes));
    }
    bytes = bytes.first(length);
    const auto port = uint16_t(bytes[length - 2] << 8 | bytes[length - 1]);
    const bool is_name = bytes[0] == kSocksAddrCodec.domain_type;
    Result<Address> address =
        is_name ? parse_destination(as_text(bytes.subspan(2, bytes[1])), port)
                : Address(SocketAddress{IpAddress::from_bytes(bytes.subspan(1, length - 3)), port});
    reader->consume(length);
    co_return address;
}

Task<Result<InboundRequest>> read_request(ProxyClient* client) {
    const Identity identity = CO_TRY(co_await agree_on_login(client));
    const uint8_t command = CO_TRY(co_await client->reader.need(3))[1];
    client->reader.consume(3);
    Address destination = CO_TRY(co_await read_address(&client->reader));
    if (command != kConnect) co_return refuse("command not supported");
    std::vector<uint8_t> reply{kVersion, 0, 0};
    CO_TRY(kSocksAddrCodec.append(client->addresses.local, reply));
    CO_TRY(co_await send(client, std::move(reply)));
    co_return client->request(InboundKind::Socks5, identity, std::move(destination));
}

}  // namespace socks5

namespace socks4 {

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
    if (fixed[1] != kConnect) co_return refuse("command not supported");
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

Task<Result<>> serve_socks4(ProxyClient* client) {
    client->hand_over(CO_TRY(co_await timeout(kHandshakeLimit, socks4::read_request(client))));
    co_return Result<>{};
}

Task<Result<>> serve_socks5(ProxyClient* client) {
    client->hand_over(CO_TRY(co_await timeout(kHandshakeLimit, socks5::read_request(client))));
    co_return Result<>{};
}

}  // namespace torvale
