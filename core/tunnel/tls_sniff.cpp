#include "tunnel/tls_sniff.h"

#include <optional>
#include <utility>

#include "base/big_endian.h"
#include "base/byte_reader.h"
#include "base/utf8.h"
#include "tls13/client_hello.h"

namespace torvale {
namespace {

std::optional<std::string> usable(std::optional<Bytes> name) {
    if (!name || name->empty() || name->back() == '.') return {};
    return repair_utf8(std::string(as_text(*name)));
}

// The name in a hello that has only begun.
std::optional<std::string> early_name(Bytes message) {
    ByteReader left(message);
    left.bytes(ClientHello::kRandomAt);
    const Bytes random = left.bytes(32);
    left.block(1);
    left.block(2);
    left.block(1);
    left.big(2);
    if (left.has_failed()) return {};
    return usable(ClientHello{message, random.first<32>(), {}, {}, {}, HelloExtensions(left.left())}
                      .server_name());
}

}  // namespace

SniffedName server_name_of_hello(Bytes handshake) {
    constexpr size_t kHead = 4;
    if (!handshake.empty() && HandshakeType(handshake[0]) != HandshakeType::ClientHello)
        return NoName{};
    if (handshake.size() < kHead) return NeedMore{kHead};
    const size_t size = kHead + big_endian<size_t>(handshake.subspan(1, 3));
    if (handshake.size() < size) {
        if (auto name = early_name(handshake)) return std::move(*name);
        return NeedMore{size};
    }

    const auto hello = ClientHello::read(handshake.first(size));
    auto name = hello ? usable(hello->server_name()) : std::nullopt;
    if (!name) return NoName{};
    return std::move(*name);
}

SniffedName sniff_tls(Bytes data) {
    const auto hello = find_hello(data);
    if (const auto* unfinished = std::get_if<UnfinishedHello>(&hello)) {
        if (auto name = early_name(unfinished->begun)) return std::move(*name);
        return NeedMore{unfinished->bytes};
    }
    const auto* found = std::get_if<FoundHello>(&hello);
    return found ? server_name_of_hello(found->message) : NoName{};
}

}  // namespace torvale
