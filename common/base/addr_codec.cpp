/*
 * Turns addresses into bytes and back, in the layout that the codec's fields describe. Writing
 * measures the address and makes its checks before it touches the output. Reading asks peek_length
 * how many bytes the address takes, waits for that many and decodes only those.
 */
#include "base/addr_codec.h"

#include <algorithm>

#include "base/big_endian.h"
#include "base/utf8.h"

namespace torvale {
namespace {

constexpr size_t kPort = 2, kType = 1;

}  // namespace

size_t AddrCodec::encoded_length(const Address& address) {
    // An IPv4 address takes 2 + 1 + 4 = 7 bytes and the name "abcde" 2 + 1 + 1 + 5 = 9, wherever
    // the port stands.
    if (const SocketAddress* socket = address.socket())
        return kPort + kType + socket->ip.octets().size();
    return kPort + kType + 1 + address.domain()->name.size();
}

Result<size_t> AddrCodec::encode(const Address& address, std::span<uint8_t> out) const {
    const SocketAddress* socket = address.socket();
    const Bytes content = socket ? socket->ip.octets() : as_bytes(address.domain()->name);
    const size_t length = encoded_length(address);
    if (out.size() < length) return fail(ErrorKind::InvalidData, "address buffer too small");
    // The name's length has a single byte to go into.
    if (!socket && content.size() > 255)
        return fail(ErrorKind::InvalidData, "domain longer than 255");
    if (!socket && !allow_domain)
        return fail(ErrorKind::InvalidData, "domain destinations are not supported here");

    auto at = out.begin();
    auto write_port = [&] {
        *at++ = static_cast<uint8_t>(address.port() >> 8);
        *at++ = static_cast<uint8_t>(address.port());
    };
    if (port_first) write_port();
    *at++ = !socket ? domain_type : socket->ip.is_v4() ? ipv4_type : ipv6_type;
    if (!socket) *at++ = static_cast<uint8_t>(content.size());
    at = std::ranges::copy(content, at).out;
    if (!port_first) write_port();
    return length;
}

Result<size_t> AddrCodec::append(const Address& address, std::vector<uint8_t>& out) const {
    const size_t before = out.size();
    out.resize(before + encoded_length(address));
    auto length = encode(address, std::span(out).subspan(before));
    // The vector was grown for the attempt, so a refusal shrinks it back to what it held.
    if (!length) out.resize(before);
    return length;
}

Result<size_t> AddrCodec::peek_length(Bytes bytes) const {
    const size_t type_at = port_first ? kPort : 0;
    // With the port first the type is at index 2, so anything shorter than three bytes is answered
    // with 3.
    if (bytes.size() <= type_at) return type_at + 1;
    const uint8_t type = bytes[type_at];
    if (type == ipv4_type) return kPort + kType + 4;
    if (type == ipv6_type) return kPort + kType + 16;
    if (type != domain_type || !allow_domain)
        return fail(ErrorKind::InvalidData, "unknown address type");
    // A name needs one more byte, its length, before the total is known.
    if (bytes.size() == type_at + 1) return type_at + 2;
    return kPort + kType + 1 + bytes[type_at + 1];
}

Result<std::optional<AddrCodec::Decoded>> AddrCodec::decode(Bytes bytes) const {
    const size_t length = TRY(peek_length(bytes));
    if (bytes.size() < length) return std::nullopt;
    bytes = bytes.first(length);
    const Bytes port_bytes = port_first ? bytes.first(kPort) : bytes.last(kPort);
    // Either way content now begins with the type byte and has no port in it.
    const Bytes content = port_first ? bytes.subspan(kPort) : bytes.first(length - kPort);
    const auto port = big_endian<uint16_t>(port_bytes);

    // After the type there are 4 or 16 bytes here, the sizes from_bytes takes. A mapped address
    // comes back as IPv4, while length still counts the 19 bytes it was read from.
    if (content[0] == ipv4_type || content[0] == ipv6_type)
        return Decoded{SocketAddress{IpAddress::from_bytes(content.subspan(kType)), port}, length};
    const std::string_view name = as_text(content.subspan(kType + 1));
    if (!is_utf8(name)) return fail(ErrorKind::InvalidData, "domain is not utf-8");
    return Decoded{DomainAddress{std::string(name), port}, length};
}

}  // namespace torvale
