#include "net/testing.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <system_error>

#include "net/pipe.h"
#include "net/udp_socket.h"

namespace torvale::testing {
namespace {

int checked(int result) {
    if (result < 0) throw std::system_error(errno, std::generic_category());
    return result;
}

}  // namespace

StreamPair socket_pair() {
    int ends[2];
    checked(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, ends));
    return {std::make_unique<TcpStream>(ends[0]), std::make_unique<TcpStream>(ends[1])};
}

StreamPair tcp_pair() {
    const int listener = checked(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const int client = checked(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    auto* generic = reinterpret_cast<sockaddr*>(&address);
    checked(bind(listener, generic, size));
    checked(listen(listener, 1));
    checked(getsockname(listener, generic, &size));
    checked(connect(client, generic, size));
    const int server = checked(accept4(listener, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
    close(listener);
    checked(fcntl(client, F_SETFL, O_NONBLOCK));
    return {std::make_unique<TcpStream>(client), std::make_unique<TcpStream>(server)};
}

Task<Result<Buffer>> ScriptedStream::read() {
    const std::string_view next = left.substr(0, piece_);
    left.remove_prefix(next.size());
    co_return Buffer::copy_of(as_bytes(next));
}

Task<Result<>> ScriptedStream::write(Bytes data) {
    written += as_text(data);
    co_return Result<>{};
}

Task<Result<std::unique_ptr<Stream>>> ScriptedServers::connect_tcp(SocketAddress, SocketOptions) {
    auto [client, server] = make_pipe();
    must(co_await server->write(as_bytes(says)));
    ends.push_back(std::move(server));
    co_return std::move(client);
}

Result<std::unique_ptr<PacketSession>> ScriptedServers::open_udp(IpAddress, SocketOptions) {
    return UdpSocket::open({*IpAddress::parse("127.0.0.1"), 0});
}

Task<std::string> ScriptedServers::heard() {
    std::string text;
    while (const auto data = co_await ends.back()->read()) {
        if (data->empty()) break;
        text += as_text(data->data());
    }
    co_return text;
}

Task<std::string> read_all(Stream* stream, size_t limit) {
    std::string text;
    while (text.size() < limit) {
        const Buffer data = must(co_await stream->read());
        if (data.empty()) break;
        text += as_text(data.data());
    }
    co_return text;
}

Task<std::pair<std::string, std::string>> read_until_error(Stream* stream) {
    std::string text;
    for (;;) {
        const auto data = co_await stream->read();
        if (!data) co_return std::pair(text, data.error().text());
        if (data->empty()) co_return std::pair(text, std::string());
        text += as_text(data->data());
    }
}

Task<> say_and_shut(Stream* stream, std::string text) {
    must(co_await stream->write(as_bytes(text)));
    must(co_await stream->shutdown());
}

}  // namespace torvale::testing
