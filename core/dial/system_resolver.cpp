#include "dial/system_resolver.h"

#include <netdb.h>

#include <cstring>

#include "async/runtime.h"
#include "base/sockaddr.h"

namespace torvale {
namespace {

Result<ResolvedAddresses> ask_system(const std::string& host) {
    addrinfo hints{};
    hints.ai_socktype = SOCK_STREAM;
    addrinfo* list = nullptr;
    const int code = getaddrinfo(host.c_str(), nullptr, &hints, &list);
    if (code == EAI_NONAME) return ResolvedAddresses{};
    if (code != 0) return fail(ErrorKind::Other, "resolve " + host + ": " + gai_strerror(code));
    ResolvedAddresses found;
    for (const addrinfo* entry = list; entry; entry = entry->ai_next) {
        sockaddr_storage address{};
        std::memcpy(&address, entry->ai_addr, entry->ai_addrlen);
        if (const auto socket = from_sockaddr(address))
            (socket->ip.is_v4() ? found.v4 : found.v6).push_back(socket->ip);
    }
    freeaddrinfo(list);
    return found;
}

}  // namespace

Task<Result<ResolvedAddresses>> SystemResolver::resolve_host(std::string host, IpStrategy, Asker) {
    return run_blocking([host = std::move(host)] { return ask_system(host); });
}

Task<Result<std::vector<uint8_t>>> SystemResolver::lookup_ech_config(std::string, Asker) {
    return fail(ErrorKind::Unsupported);
}

}  // namespace torvale
