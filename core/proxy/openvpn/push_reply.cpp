#include "proxy/openvpn/push_reply.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <bit>
#include <map>

#include "base/base64.h"
#include "base/big_endian.h"
#include "base/number.h"
#include "base/text.h"
#include "base/utf8.h"
#include "proxy/openvpn/node.h"

namespace torvale::openvpn {
namespace {

using Words = std::vector<std::string_view>;
using std::chrono::seconds;

std::unexpected<Error> refuse(std::string reason) {
    return fail(ErrorKind::InvalidData, "invalid OpenVPN push reply: " + std::move(reason));
}

Words split_words(std::string_view text) {
    constexpr std::string_view kSpace = " \t\r\n\v\f";
    Words words;
    for (size_t at = text.find_first_not_of(kSpace); at != text.npos;) {
        const size_t end = std::min(text.find_first_of(kSpace, at), text.size());
        words.push_back(text.substr(at, end - at));
        at = text.find_first_not_of(kSpace, end);
    }
    return words;
}

// Absent for a mask with holes.
std::optional<uint8_t> prefix_length(const IpAddress& mask) {
    const auto bits = big_endian<uint32_t>(mask.octets());
    const int ones = std::countl_one(bits);
    if (std::popcount(bits) != ones) return {};
    return uint8_t(ones);
}

std::optional<IpAddress> read_v4(std::string_view text) {
    const auto address = IpAddress::parse(text);
    return address && address->is_v4() ? address : std::nullopt;
}

std::optional<IpNetwork> read_v6_network(std::string_view text) {
    const auto network = IpNetwork::parse(text);
    return network && !network->address.is_v4() ? network : std::nullopt;
}

std::optional<seconds> read_seconds(std::string_view text) {
    constexpr uint64_t kLongest = 10 * 365 * 86400;
    const auto number = parse_written_number<uint64_t>(text);
    if (!number) return {};
    return seconds(std::min(*number, kLongest));
}

Result<> read_address(const Words& words, PushReply& reply) {
    const auto address = read_v4(words[1]);
    const auto mask = read_v4(words[2]);  // or the other end of the way
    if (!address || !mask)
        return refuse(
            fmt::format("pushed ipv4 address {}: no IPv4 address", address ? words[2] : words[1]));
    reply.addresses.push_back({*address, prefix_length(*mask).value_or(32)});
    return {};
}

Result<> read_v6_address(const Words& words, PushReply& reply) {
    const auto network = read_v6_network(words[1]);
    if (!network) return refuse(fmt::format("pushed ipv6 address {}: no IPv6 network", words[1]));
    reply.addresses.push_back(*network);
    return {};
}

Result<> read_route(const Words& words, PushReply& reply) {
    const auto address = read_v4(words[1]);
    const auto mask = read_v4(words[2]);
    const auto length = mask ? prefix_length(*mask) : std::nullopt;
    if (address && length) reply.routes.push_back({*address, *length});
    return {};
}

Result<> read_v6_route(const Words& words, PushReply& reply) {
    if (const auto network = read_v6_network(words[1])) reply.routes.push_back(*network);
    return {};
}

Result<> read_dhcp_option(const Words& words, PushReply& reply) {
    const auto address = IpAddress::parse(words[2]);
    if (words[1] == "DNS" && address) reply.dns_servers.push_back(*address);
    return {};
}

Result<> read_peer_id(const Words& words, PushReply& reply) {
    constexpr uint32_t kNone = 0xFFFFFF;
    const auto id = parse_written_number<uint32_t>(words[1]);
    if (!id || *id > kNone) return refuse(fmt::format("pushed peer-id {}", words[1]));
    if (*id != kNone) reply.peer_id = *id;
    return {};
}

Result<> read_ciphers(const Words& words, PushReply& reply) {
    for (const std::string_view cipher : Split(words[1], ':'))
        if (const auto name = trim(cipher); !name.empty()) reply.ciphers.emplace_back(name);
    return {};
}

Result<> read_token_user(const Words& words, PushReply& reply) {
    const auto user = from_base64(words[1], Base64::Standard, Base64Form::Lenient);
    if (!user) return refuse("auth-token-user: " + user.error().text());
    reply.token_user = repair_utf8(std::string(as_text(*user)));
    return {};
}

Result<> read_continuation(const Words& words, PushReply& reply) {
    if (words.size() != 2) return refuse("invalid push-continuation");
    if (!is_one_of(words[1], {"0", "1", "2"}))
        return refuse(fmt::format("invalid push-continuation {}", words[1]));
    reply.goes_on = words[1] == "2";
    return {};
}

struct Option {
    size_t words;  // that it has at least, with its name
    Result<> (*read)(const Words& words, PushReply& reply);
};

const std::map<std::string_view, Option>& known_options() {
    static const std::map<std::string_view, Option> options{
        {"ifconfig", {3, read_address}},
        {"ifconfig-ipv6", {2, read_v6_address}},
        {"route", {3, read_route}},
        {"route-ipv6", {2, read_v6_route}},
        {"dhcp-option", {3, read_dhcp_option}},
        {"peer-id", {2, read_peer_id}},
        {"ncp-ciphers", {2, read_ciphers}},
        {"data-ciphers", {2, read_ciphers}},
        {"auth-token-user", {2, read_token_user}},
        {"push-continuation", {1, read_continuation}},
        {"redirect-gateway",
         {1,
          [](const Words&, PushReply& reply) -> Result<> {
              reply.redirects_gateway = true;
              return {};
          }}},
        {"block-ipv6",
         {1,
          [](const Words&, PushReply& reply) -> Result<> {
              reply.blocks_ipv6 = true;
              return {};
          }}},
        {"ping",
         {2,
          [](const Words& words, PushReply& reply) -> Result<> {
              reply.ping = read_seconds(words[1]);
              return {};
          }}},
        {"ping-restart",
         {2,
          [](const Words& words, PushReply& reply) -> Result<> {
              reply.ping_restart = read_seconds(words[1]);
              return {};
          }}},
        {"cipher",
         {2,
          [](const Words& words, PushReply& reply) -> Result<> {
              reply.cipher = words[1];
              return {};
          }}},
        {"auth-token",
         {2,
          [](const Words& words, PushReply& reply) -> Result<> {
              reply.token = words[1];
              return {};
          }}},
    };
    return options;
}

Result<PushReply> read_push_reply(std::string_view message) {
    PushReply reply;
    for (const std::string_view piece : Split(message, ',')) {
        const Words words = split_words(piece);
        if (words.empty()) continue;
        const auto option = known_options().find(words[0]);
        if (option == known_options().end() || words.size() < option->second.words) continue;
        TRY(option->second.read(words, reply));
    }
    return reply;
}

AuthPending read_auth_pending(std::string_view message) {
    constexpr seconds kUsual{60};
    constexpr seconds kLongest{1800};
    AuthPending pending{kUsual};
    for (const std::string_view piece : Split(message, ',')) {
        const Words words = split_words(piece);
        if (words.size() != 2 || words[0] != "timeout") continue;
        const std::string_view digits = words[1];
        if (const auto time = read_seconds(digits))
            pending.time = std::min(*time, kLongest);
        else if (digits.find_first_not_of("0123456789") == digits.npos)
            pending.time = kLongest;  // a number beyond all bounds
    }
    return pending;
}

template <class T>
void add_new(std::vector<T>& known, std::vector<T> more) {
    for (T& one : more)
        if (std::ranges::find(known, one) == known.end()) known.push_back(std::move(one));
}

Result<DataCipher> cipher_of(const std::string& name) {
    if (name == "AES-128-GCM") return DataCipher{Aead::Kind::Aes128Gcm};
    if (name == "AES-192-GCM") return DataCipher{Aead::Kind::Aes192Gcm};
    if (name == "AES-256-GCM") return DataCipher{Aead::Kind::Aes256Gcm};
    if (name == "CHACHA20-POLY1305") return DataCipher{Aead::Kind::ChaCha20Poly1305};
    if (name == "AES-128-CBC") return DataCipher{size_t{16}};
    if (name == "AES-192-CBC") return DataCipher{size_t{24}};
    if (name == "AES-256-CBC") return DataCipher{size_t{32}};
    return fail(ErrorKind::Unsupported, fmt::format("OpenVPN cipher {} is not supported", name));
}

bool is_supported(const std::string& name) {
    return cipher_of(normalize_openvpn_cipher(name)).has_value();
}

Result<std::string> choose_name(const CipherChoice& own, const PushReply& pushed) {
    const std::string fallback = own.fallback.empty() ? "" : normalize_openvpn_cipher(own.fallback);
    const std::string one = pushed.cipher.empty() ? "" : normalize_openvpn_cipher(pushed.cipher);
    if (!own.data_ciphers.empty()) {
        std::vector<std::string> offered = pushed.ciphers;
        if (offered.empty() && !one.empty()) offered = {pushed.cipher};
        if (offered.empty()) return own.cipher;
        for (const std::string& name : offered)
            if (const auto found =
                    std::ranges::find(own.data_ciphers, normalize_openvpn_cipher(name));
                found != own.data_ciphers.end())
                return *found;
        if (!fallback.empty()) return fallback;
        return fail(ErrorKind::Other,
                    fmt::format("no common data cipher between client {} and server {}",
                                own.data_ciphers, offered));
    }
    if (!one.empty()) {
        if (one == own.cipher) return one;
        if (!fallback.empty()) return fallback;
        if (is_supported(one)) return one;
        return fail(ErrorKind::Other,
                    fmt::format("server pushed unsupported cipher {}", pushed.cipher));
    }
    const auto found = std::ranges::find_if(pushed.ciphers, is_supported);
    if (found == pushed.ciphers.end()) return own.cipher;
    return fallback.empty() ? normalize_openvpn_cipher(*found) : fallback;
}

}  // namespace

void PushReply::merge(PushReply next) {
    add_new(addresses, std::move(next.addresses));
    add_new(routes, std::move(next.routes));
    add_new(dns_servers, std::move(next.dns_servers));
    add_new(ciphers, std::move(next.ciphers));
    if (next.peer_id) peer_id = next.peer_id;
    if (!next.cipher.empty()) cipher = std::move(next.cipher);
    if (!next.token_user.empty()) token_user = std::move(next.token_user);
    if (!next.token.empty()) token = std::move(next.token);
    redirects_gateway |= next.redirects_gateway;
    blocks_ipv6 |= next.blocks_ipv6;
    if (next.ping) ping = next.ping;
    if (next.ping_restart) ping_restart = next.ping_restart;
    goes_on = next.goes_on;
}

Result<std::optional<ServerMessage>> take_message(std::string& text) {
    for (;;) {
        const size_t end = text.find('\0');
        if (end == text.npos) return std::nullopt;
        const std::string message = repair_utf8(text.substr(0, end));
        text.erase(0, end + 1);
        const std::string shown = escape_controls(trim(message));
        if (message.starts_with("AUTH_FAILED"))
            return Termination{"OpenVPN authentication failed: " + shown};
        if (message.starts_with("RESTART") || message.starts_with("HALT") ||
            message.starts_with("EXIT"))
            return Termination{"OpenVPN server terminated the control session: " + shown};
        if (message.starts_with("AUTH_PENDING")) return read_auth_pending(message);
        if (message.starts_with("PUSH_REPLY")) return TRY(read_push_reply(message));
    }
}

Result<DataCipher> choose_cipher(const CipherChoice& own, const PushReply& pushed) {
    return cipher_of(TRY(choose_name(own, pushed)));
}

}  // namespace torvale::openvpn
