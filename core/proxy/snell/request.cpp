#include "proxy/snell/request.h"

#include <string>

#include "base/big_endian.h"
#include "base/utf8.h"
#include "dial/refusal.h"

namespace torvale::snell {
namespace {

constexpr uint8_t kVersion = 1;

Task<Result<uint8_t>> read_byte(StreamReader* reader) {
    const uint8_t byte = CO_TRY(co_await reader->need(1))[0];
    reader->consume(1);
    co_return byte;
}

Task<Result<std::string>> read_text(StreamReader* reader) {
    const size_t size = CO_TRY(co_await read_byte(reader));
    const Bytes bytes = CO_TRY(co_await reader->need(size)).first(size);
    std::string text = repair_utf8(std::string(as_text(bytes)));
    reader->consume(size);
    co_return text;
}

}  // namespace

Result<std::vector<uint8_t>> Request::write() const {
    std::vector<uint8_t> out{kVersion, uint8_t(command), uint8_t(user.size())};
    out.insert(out.end(), user.begin(), user.end());
    if (command == Command::Datagrams) return out;
    const std::string host = destination.host_text();
    if (host.size() > 255) return fail(ErrorKind::InvalidInput, "snell host too long");
    out.push_back(uint8_t(host.size()));
    out.insert(out.end(), host.begin(), host.end());
    out.push_back(uint8_t(destination.port() >> 8));
    out.push_back(uint8_t(destination.port()));
    return out;
}

Task<Result<std::optional<Request>>> read_request(StreamReader* reader) {
    const auto start = co_await reader->need(1);
    if (!start && start.error().kind == ErrorKind::UnexpectedEof) co_return std::nullopt;
    CO_TRY(start);
    if (CO_TRY(co_await read_byte(reader)) != kVersion)
        co_return fail(ErrorKind::InvalidData, "snell invalid protocol version");
    Request request{Command(CO_TRY(co_await read_byte(reader))), {}, SocketAddress()};
    if (request.command == Command::Ping) co_return request;
    request.user = CO_TRY(co_await read_text(reader));
    if (request.command == Command::Datagrams) co_return request;
    if (request.command != Command::Connect && request.command != Command::ConnectAgain)
        co_return fail(ErrorKind::InvalidData, "snell unknown command");
    const std::string host = CO_TRY(co_await read_text(reader));
    if (host.empty()) co_return fail(ErrorKind::InvalidData, "snell connect host is empty");
    const uint16_t port = big_endian<uint16_t>(CO_TRY(co_await reader->need(2)).first(2));
    reader->consume(2);
    request.destination = Address::from_host_port(host, port);
    co_return request;
}

std::vector<uint8_t> remote_eof() {
    constexpr std::string_view kText = "Remote EOF";
    std::vector<uint8_t> answer{kRefused, kRemoteEof, uint8_t(kText.size())};
    answer.insert(answer.end(), kText.begin(), kText.end());
    return answer;
}

Result<std::optional<size_t>> read_answer(Bytes bytes, std::optional<uint8_t> accepted) {
    if (bytes.empty()) return std::nullopt;
    if (bytes[0] == kReady) return 1;
    if (bytes[0] != kRefused) return fail(ErrorKind::Unsupported, "command not support");
    if (bytes.size() < 3 || bytes.size() < 3 + size_t(bytes[2])) return std::nullopt;
    if (bytes[1] == accepted) return 3 + size_t(bytes[2]);
    return fail(refuse_dial(DialRefusal::Reason::TargetRefused,
                            "server reported code: " + std::to_string(bytes[1]) + ", message: " +
                                repair_utf8(std::string(as_text(bytes.subspan(3, bytes[2]))))));
}

}  // namespace torvale::snell
