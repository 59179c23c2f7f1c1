/*
 * Reads and writes IP addresses, sorts them into ranges, matches them against networks and tells
 * them from domain names. Text goes through parse_literal and then from_bytes, which turns a
 * mapped IPv6 address into plain IPv4, so both spellings of a host compare and hash alike.
 * Networks hold on to the literal as written a little longer, because its family decides what the
 * prefix length counts.
 */
#include "base/address.h"

#include <arpa/inet.h>
#include <fmt/format.h>

#include <algorithm>
#include <cassert>
#include <cstring>

#include "base/ascii_domain.h"
#include "base/number.h"

namespace torvale {
namespace {

// The first 12 bytes of ::ffff:a.b.c.d, the IPv6 spelling of an IPv4 address.
constexpr std::array<uint8_t, 12> kMappedPrefix = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xff, 0xff};

// As written: a mapped address stays one.
std::optional<IpAddress> parse_literal(std::string_view text) {
    char terminated[INET6_ADDRSTRLEN];
    if (text.size() >= sizeof terminated || text.find('\0') != text.npos) return {};
    *std::copy(text.begin(), text.end(), terminated) = '\0';

    IpAddress literal;
    // This return relies on a new IpAddress being of family V4.
    if (inet_pton(AF_INET, terminated, literal.bytes.data()) == 1) return literal;
    literal.family = IpAddress::Family::V6;
    if (inet_pton(AF_INET6, terminated, literal.bytes.data()) == 1) return literal;
    return {};
}

// Folds both halves of a 128-bit product together, so that high input bits reach the low bits of
// the hash. Without the constants a zero on one side would wipe out the other.
uint64_t mix(uint64_t a, uint64_t b) {
    auto product =
        static_cast<unsigned __int128>(a ^ 0x9e3779b97f4a7c15) * (b ^ 0xd6e8feb86659fd93);
    return static_cast<uint64_t>(product) ^ static_cast<uint64_t>(product >> 64);
}

}  // namespace

std::optional<IpAddress> IpAddress::parse(std::string_view text) {
    auto literal = parse_literal(text);
    if (!literal) return {};
    return from_bytes(literal->octets());
}

IpAddress IpAddress::from_bytes(Bytes from) {
    assert(from.size() == 4 || from.size() == 16);
    if (from.size() == 16 && std::ranges::equal(from.first(12), kMappedPrefix)) from = from.last(4);
    IpAddress ip{from.size() == 4 ? Family::V4 : Family::V6};
    std::ranges::copy(from, ip.bytes.begin());
    return ip;
}

bool IpAddress::is_local_network() const {
    const int a = bytes[0], b = bytes[1];
    if (is_loopback() || is_unspecified()) return true;
    if (is_v4())
        return a == 10 || (a == 172 && b >> 4 == 1) || (a == 192 && b == 168) ||
               (a == 169 && b == 254) || a >> 4 == 14;
    // These are fc00::/7, where fc and fd both shift to 0x7e, then link-local fe80::/10 and
    // multicast ff00::/8.
    return a >> 1 == 0x7e || (a == 0xfe && b >> 6 == 2) || a == 0xff;
}

bool IpAddress::is_of_one_host() const {
    const int a = bytes[0], b = bytes[1];
    if (is_loopback() || is_unspecified()) return false;
    if (is_v4())
        return !(a == 169 && b == 254) && a >> 4 != 14 &&
               *this != IpAddress{Family::V4, {255, 255, 255, 255}};
    return !(a == 0xfe && b >> 6 == 2) && a != 0xff;
}

bool IpAddress::is_loopback() const {
    return is_v4() ? bytes[0] == 127 : std::ranges::count(bytes, 0) == 15 && bytes[15] == 1;
}

std::string IpAddress::text() const {
    if (is_v4()) return fmt::format("{}.{}.{}.{}", bytes[0], bytes[1], bytes[2], bytes[3]);

    // The longest run of at least two zero groups, the first of equal ones, becomes "::".
    int groups[8];
    // A gap at 8 is one the loop below never reaches, and a starting length of 1 keeps a lone zero
    // group from being shortened. In 1:0:0:2:0:0:0:3 the gap is first 1, then at i = 6 it moves to
    // 6 - 3 + 1 = 4, which gives 1:0:0:2::3.
    int run = 0, gap = 8, gap_length = 1;
    for (int i = 0; i < 8; ++i) {
        groups[i] = bytes[2 * i] << 8 | bytes[2 * i + 1];
        run = groups[i] == 0 ? run + 1 : 0;
        if (run > gap_length) {
            gap_length = run;
            gap = i - run + 1;
        }
    }
    std::string out;
    for (int i = 0; i < 8;) {
        if (i == gap) {
            out += "::";
            i += gap_length;
            continue;
        }
        // Behind "::" no further colon is due.
        if (!out.empty() && out.back() != ':') out += ':';
        out += fmt::format("{:x}", groups[i++]);
    }
    return out;
}

std::optional<IpNetwork> IpNetwork::parse(std::string_view text) {
    size_t slash = text.find('/');
    if (slash == text.npos) return {};
    auto written = parse_literal(text.substr(0, slash));
    auto length = parse_number<uint8_t>(text.substr(slash + 1));
    if (!written || !length || *length > 8 * written->octets().size()) return {};

    // A network of mapped addresses is an IPv4 network; a wider one has no counterpart there.
    IpAddress canonical = IpAddress::from_bytes(written->octets());
    if (canonical.family == written->family || *length < 96) return IpNetwork{*written, *length};
    return IpNetwork{canonical, static_cast<uint8_t>(*length - 96)};
}

bool IpNetwork::contains(const IpAddress& other) const {
    if (other.family != address.family) return false;
    // A network that was not made by parse could carry a longer prefix than its family has bits;
    // the cap keeps the comparison inside the address.
    int length = std::min<int>(prefix_length, address.is_v4() ? 32 : 128);
    int whole = length / 8, rest = length % 8;
    if (std::memcmp(address.bytes.data(), other.bytes.data(), whole) != 0) return false;
    return rest == 0 || (address.bytes[whole] ^ other.bytes[whole]) >> (8 - rest) == 0;
}

std::string IpNetwork::text() const {
    return fmt::format("{}/{}", address.text(), prefix_length);
}

std::string SocketAddress::text() const {
    if (ip.is_v4()) return fmt::format("{}:{}", ip.text(), port);
    if (scope_id != 0) return fmt::format("[{}%{}]:{}", ip.text(), scope_id, port);
    return fmt::format("[{}]:{}", ip.text(), port);
}

Address Address::from_host_port(std::string_view host, uint16_t port) {
    std::string_view literal = host;
    // Brackets are taken off only to try for a literal; a name keeps them.
    if (host.size() >= 2 && host.front() == '[' && host.back() == ']')
        literal = host.substr(1, host.size() - 2);
    if (auto ip = IpAddress::parse(literal)) return SocketAddress{*ip, port};
    return DomainAddress{to_ascii_labels(host), port};
}

std::string Address::text() const {
    return socket() ? socket()->text() : fmt::format("{}:{}", domain()->name, domain()->port);
}

std::string Address::host_text() const {
    return socket() ? socket()->ip.text() : domain()->name;
}

}  // namespace torvale

using namespace torvale;

size_t std::hash<IpAddress>::operator()(const IpAddress& ip) const noexcept {
    uint64_t halves[2];
    // This reads all 16 bytes, so equal IPv4 addresses must also agree in the unused ones behind
    // their four.
    std::memcpy(halves, ip.bytes.data(), sizeof halves);
    return mix(halves[0], halves[1]);
}

size_t std::hash<SocketAddress>::operator()(const SocketAddress& address) const noexcept {
    // scope_id is left out, so addresses that differ in it alone get the same hash.
    return mix(std::hash<IpAddress>{}(address.ip), address.port);
}

size_t std::hash<Address>::operator()(const Address& address) const noexcept {
    if (auto* socket = address.socket()) return std::hash<SocketAddress>{}(*socket);
    return mix(std::hash<std::string>{}(address.domain()->name), address.port());
}
