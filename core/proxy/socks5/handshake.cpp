#include "proxy/socks5/handshake.h"

#include <algorithm>
#include <iterator>
#include <utility>
#include <vector>

#include "base/addr_codec.h"
#include "dial/refusal.h"

namespace torvale {
namespace {

std::unexpected<Error> refuse(const char* reason) {
    return fail(ErrorKind::Other, reason);
}

Task<Result<>> log_in(Stream* stream, StreamReader* reader, const Credential* login) {
    if (login->user.size() > 255) co_return refuse("username too long");
    if (login->password.size() > 255) co_return refuse("password too long");
    std::vector<uint8_t> request{1};
    for (const std::string& text : {login->user, login->password}) {
        request.push_back(uint8_t(text.size()));
        std::ranges::copy(text, std::back_inserter(request));
    }
    CO_TRY(co_await stream->write(request));
    const bool is_accepted = CO_TRY(co_await reader->need(2))[1] == 0;
    reader->consume(2);
    if (!is_accepted) co_return refuse("SOCKS5 authentication failed");
    co_return Result<>{};
}

}  // namespace

Task<Result<Address>> ask_socks5(Stream* stream, StreamReader* reader,
                                 std::optional<Credential> login, SocksCommand command,
                                 Address target) {
    std::vector<uint8_t> greeting{kSocks5Version, 1, kSocksNoLogin};
    if (login) greeting = {kSocks5Version, 2, kSocksNoLogin, kSocksPassword};
    CO_TRY(co_await stream->write(greeting));
    Bytes answer = CO_TRY(co_await reader->need(2));
    const uint8_t method = answer[1];
    if (answer[0] != kSocks5Version) co_return refuse("SOCKS version error");
    reader->consume(2);
    if (method == kSocksPassword && login)
        CO_TRY(co_await log_in(stream, reader, &*login));
    else if (method != kSocksNoLogin)
        co_return refuse("SOCKS5 no acceptable authentication method");

    std::vector<uint8_t> request{kSocks5Version, uint8_t(command), 0};
    CO_TRY(kSocksAddrCodec.append(target, request));
    CO_TRY(co_await stream->write(request));
    answer = CO_TRY(co_await reader->need(3));
    const uint8_t reply = answer[1];
    if (answer[0] != kSocks5Version) co_return refuse("SOCKS version error");
    if (reply != 0)
        co_return fail(refuse_dial(DialRefusal::Reason::TargetRefused,
                                   "SOCKS5 request failed, reply code " + std::to_string(reply)));
    reader->consume(3);
    co_return co_await read_address(reader, kSocksAddrCodec);
}

}  // namespace torvale
