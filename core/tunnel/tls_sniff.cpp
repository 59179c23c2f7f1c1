#include "tunnel/tls_sniff.h"

#include "base/big_endian.h"
#include "base/utf8.h"
#include "tls13/client_hello.h"

namespace torvale {

SniffedName server_name_of_hello(Bytes handshake) {
    constexpr size_t kHead = 4;
    if (!handshake.empty() && HandshakeType(handshake[0]) != HandshakeType::ClientHello)
        return NoName{};
    if (handshake.size() < kHead) return NeedMore{kHead};
    const size_t size = kHead + big_endian<size_t>(handshake.subspan(1, 3));
    if (handshake.size() < size) return NeedMore{size};

    const auto hello = ClientHello::read(handshake.first(size));
    const auto name = hello ? hello->server_name() : std::nullopt;
    if (!name || name->empty() || name->back() == '.') return NoName{};
    return repair_utf8(std::string(as_text(*name)));
}

SniffedName sniff_tls(Bytes data) {
    const auto hello = find_hello(data);
    if (const auto* unfinished = std::get_if<UnfinishedHello>(&hello))
        return NeedMore{unfinished->bytes};
    const auto* found = std::get_if<FoundHello>(&hello);
    return found ? server_name_of_hello(found->message) : NoName{};
}

}  // namespace torvale
