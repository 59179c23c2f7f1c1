#include "net/socket_address.h"

#include "base/sockaddr.h"

namespace torvale {
namespace {

std::optional<SocketAddress> ask(int socket, decltype(getsockname) question) {
    sockaddr_storage address{};
    socklen_t size = sizeof address;
    if (question(socket, reinterpret_cast<sockaddr*>(&address), &size) != 0) return {};
    return from_sockaddr(address);
}

}  // namespace

std::optional<SocketAddress> local_address_of(int socket) {
    return ask(socket, getsockname);
}

std::optional<SocketAddress> peer_address_of(int socket) {
    return ask(socket, getpeername);
}

}  // namespace torvale
