#include <fmt/format.h>

#include <algorithm>
#include <bit>

#include "base/character.h"
#include "base/number.h"
#include "base/text.h"
#include "base/utf8.h"
#include "mitm/rules/lines.h"

namespace torvale::mitm {
namespace {

Parsed<uint16_t> parse_port(std::string_view text) {
    if (const auto port = parse_written_number<uint16_t>(text)) return *port;
    return refuse(IssueKind::Invalid, "invalid port " + quote(text));
}

bool is_host_character(char c) {
    return is_letter_or_digit(c) || std::string_view("-._*?:").contains(c);
}

// The first character of a text, which may be any bytes, in a form that people can make out.
std::string show_character(std::string_view text) {
    size_t length = 1;
    while (length < text.size() && (text[length] & 0xC0) == 0x80)
        ++length;
    const std::string_view character = text.substr(0, length);
    if (character == "'") return "'\\''";
    if (character == "\"") return "'\"'";
    if (!trim(character).empty()) return fmt::format("'{}'", trim(quote(character), "\""));
    if (length == 1 && text[0] != ' ') return fmt::format("'\\x{:02x}'", text[0]);
    uint32_t code = length == 1 ? text[0] : text[0] & (0x7F >> length);
    for (const char next : character.substr(1))
        code = code << 6 | (next & 0x3F);
    return fmt::format("U+{:04X}", code);
}

Parsed<HostPattern> with_host(HostPattern pattern, std::string_view host) {
    if (host.empty()) return refuse(IssueKind::Invalid, "empty host");
    const auto odd = std::ranges::find_if_not(host, is_host_character);
    if (odd != host.end())
        return refuse(IssueKind::Invalid,
                      "unsupported character " + show_character(host.substr(odd - host.begin())));
    pattern.host = to_lower(host);
    if (pattern.host.ends_with('.')) pattern.host.pop_back();
    return pattern;
}

Parsed<HostPattern> parse_host_pattern(std::string_view item) {
    HostPattern pattern;
    pattern.is_excluded = item.starts_with('-');
    if (pattern.is_excluded) item.remove_prefix(1);
    if (item.starts_with('<')) {
        for (const std::string_view token : kHostTokens) {
            if (!equal_ignoring_case(item, token)) continue;
            pattern.host = token;
            return pattern;
        }
        return refuse(IssueKind::Invalid, "unknown token");
    }

    std::string_view host = item;
    std::optional<std::string_view> port;
    if (item.starts_with('[')) {
        const size_t close = item.find(']');
        if (close == item.npos) return refuse(IssueKind::Syntax, "unclosed bracket");
        host = item.substr(1, close - 1);
        const std::string_view rest = item.substr(close + 1);
        if (rest.starts_with(':')) {
            port = rest.substr(1);
        } else if (!rest.empty()) {
            return refuse(IssueKind::Syntax,
                          fmt::format("unexpected {} after the address", quote(rest)));
        }
    } else if (std::ranges::count(item, ':') == 1) {  // an IPv6 address has more
        std::tie(host, port) = *split_once(item, ":");
    }
    if (port) pattern.port = TRY(parse_port(*port));
    return with_host(std::move(pattern), host);
}

// "10.0.0.0/8", one address, or a network whose size is written as 255.0.0.0.
std::optional<IpNetwork> parse_client_network(std::string_view text) {
    if (const auto network = IpNetwork::parse(text)) return network;
    if (const auto address = IpAddress::parse(text)) return IpNetwork::of_one(*address);
    const auto parts = split_once(text, "/");
    if (!parts) return {};
    const auto address = IpAddress::parse(parts->first), mask = IpAddress::parse(parts->second);
    if (!address || !mask || !address->is_v4() || !mask->is_v4()) return {};
    uint32_t bits = 0;
    for (const uint8_t octet : mask->octets())
        bits = bits << 8 | octet;
    const int length = std::countl_one(bits);
    if (std::popcount(bits) != length) return {};
    return IpNetwork{*address, static_cast<uint8_t>(length)};
}

}  // namespace

HostList read_host_list(std::string_view text) {
    HostList list;
    for (std::string_view item : Split(text, ',')) {
        item = trim(item);
        if (item.empty()) continue;
        auto pattern = parse_host_pattern(item);
        if (pattern) {
            list.patterns.push_back(std::move(*pattern));
            continue;
        }
        if (list.error) {
            list.error->message += '\n';
        } else {
            list.error = LineError{pattern.error().kind, {}};
        }
        list.error->message += fmt::format("{}: {}", quote(item), pattern.error().message);
    }
    return list;
}

ClientList read_client_list(std::string_view line) {
    ClientList list;
    for (std::string_view item : Split(line, ',')) {
        item = trim(item);
        if (item.empty()) continue;
        const bool is_excluded = item.starts_with('-');
        const auto network = parse_client_network(trim(item.substr(is_excluded)));
        if (!network) {
            list.error = {IssueKind::Invalid, fmt::format("invalid address or CIDR {}", item)};
            break;
        }
        list.networks.push_back({*network, is_excluded});
    }
    return list;
}

}  // namespace torvale::mitm
