#include "links/link_url.h"

#include <algorithm>

#include "base/character.h"
#include "base/percent.h"
#include "base/text.h"
#include "base/utf8.h"

namespace torvale {
namespace {

std::unexpected<Error> refuse(std::string_view message) {
    return fail(ErrorKind::InvalidData, std::string(message));
}

// Also those that UTF-8 writes in two bytes.
bool has_control_character(std::string_view text) {
    for (size_t i = 0; i < text.size(); ++i) {
        const auto c = static_cast<uint8_t>(text[i]);
        const bool is_wide = c == 0xc2 && i + 1 < text.size();
        if (c < 0x20 || c == 0x7f || (is_wide && static_cast<uint8_t>(text[i + 1]) < 0xa0))
            return true;
    }
    return false;
}

bool is_scheme(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, [](char c) {
        return is_letter_or_digit(c) || c == '+' || c == '-' || c == '.';
    });
}

// Cuts `text` at the first such character and gives what stands behind it, if there is one.
std::optional<std::string_view> cut(std::string_view& text, char separator) {
    const size_t at = text.find(separator);
    if (at == text.npos) return {};
    const std::string_view rest = text.substr(at + 1);
    text = text.substr(0, at);
    return rest;
}

std::optional<std::string> decode_secret(std::string_view text) {
    auto decoded = percent_decode_strict(text);
    if (decoded) decoded = repair_utf8(std::move(*decoded));
    return decoded;
}

Result<> read_login(std::string_view text, LinkUrl& url) {
    const auto password = cut(text, ':');
    url.username = decode_secret(text);
    if (password) url.password = decode_secret(*password);
    if (!url.username || (password && !url.password))
        return refuse("the user name or password has a broken escape");
    return {};
}

Result<> read_address(std::string_view text, LinkPorts ports, LinkUrl& url) {
    if (text.contains(' ')) return refuse("there is a space in the address");
    const bool has_brackets = text.starts_with('[');
    std::string_view host = text, port;
    if (has_brackets) {
        host.remove_prefix(1);
        const auto rest = cut(host, ']');
        if (!rest || (!rest->empty() && !rest->starts_with(':')))
            return refuse("the address has a stray bracket");
        if (!rest->empty()) port = rest->substr(1);
    } else if (const size_t colon = text.rfind(':'); colon != text.npos) {
        host = text.substr(0, colon);
        port = text.substr(colon + 1);
    }
    const bool is_list = ports == LinkPorts::Many && !has_brackets;
    const std::string_view first = is_list ? port.substr(0, port.find_first_of(",-")) : port;
    if (first.find_first_not_of("0123456789") != first.npos)
        return refuse("the port is not a number");
    if (first.empty() && !port.empty()) return refuse("the list of ports begins with nothing");
    const bool is_ipv6 = !has_brackets && host.contains(':');  // whose last digits are no port
    url.host = is_ipv6 ? text : host;
    url.port = is_ipv6 ? "" : port;
    return {};
}

std::optional<std::pair<std::string, std::string>> parse_piece(std::string_view piece) {
    if (piece.contains(';')) return {};
    std::string text(piece);
    std::ranges::replace(text, '+', ' ');
    std::string_view name = text;
    const std::string_view value = cut(name, '=').value_or("");
    auto decoded_name = decode_secret(name);
    auto decoded_value = decode_secret(value);
    if (!decoded_name || !decoded_value) return {};
    return {{std::move(*decoded_name), std::move(*decoded_value)}};
}

}  // namespace

LinkQuery LinkQuery::parse(std::string_view text) {
    LinkQuery query;
    for (std::string_view piece : Split(text, '&'))
        if (!piece.empty())
            if (auto pair = parse_piece(piece)) query.pairs.push_back(std::move(*pair));
    return query;
}

std::optional<LinkQuery> LinkQuery::parse_strict(std::string_view text) {
    LinkQuery query = parse(text);
    size_t pieces = 0;
    for (std::string_view piece : Split(text, '&'))
        pieces += !piece.empty();
    if (query.pairs.size() != pieces) return {};
    return query;
}

const std::string& LinkQuery::first(std::string_view name) const {
    static const std::string kNone;
    auto pair = std::ranges::find(pairs, name, &std::pair<std::string, std::string>::first);
    return pair == pairs.end() ? kNone : pair->second;
}

const std::string& LinkQuery::first(std::string_view name, std::string_view or_else) const {
    const std::string& value = first(name);
    return value.empty() ? first(or_else) : value;
}

std::vector<std::string> LinkQuery::all(std::string_view name) const {
    std::vector<std::string> values;
    for (const auto& [other, value] : pairs)
        if (other == name) values.push_back(value);
    return values;
}

void LinkQuery::remove(std::string_view name) {
    std::erase_if(pairs, [&](const auto& pair) { return pair.first == name; });
}

std::string LinkUrl::user_info() const {
    return username.value_or("") + (password ? ":" + *password : "");
}

Result<> LinkUrl::require_address() const {
    if (host.empty()) return refuse("the link has no host");
    if (port.empty()) return refuse("the link has no port");
    return {};
}

std::string LinkUrl::node_name(std::string_view port_text) const {
    return fragment.empty() ? host + ":" + std::string(port_text) : fragment;
}

Result<LinkUrl> parse_link_url(std::string_view text, LinkPorts ports) {
    const auto parts = split_once(text, "://");
    if (!parts || !is_scheme(parts->first)) return refuse("it is no link");
    if (has_control_character(text)) return refuse("there is a control character in it");
    LinkUrl url{.scheme = to_lower(parts->first)};
    std::string_view rest = parts->second;
    url.fragment = repair_utf8(percent_decode(cut(rest, '#').value_or("")));
    url.query = LinkQuery::parse(cut(rest, '?').value_or(""));
    // A login may hold a "/", as base64 does, but not where the path may hold an "@".
    const bool has_path =
        is_one_of(url.scheme, {"http", "https"}) || url.scheme.ends_with("+realm");
    const size_t login_end = has_path ? rest.npos : rest.find('@');
    const size_t slash = rest.find('/', login_end == rest.npos ? 0 : login_end);
    if (slash != rest.npos) {
        url.path = rest.substr(slash);
        rest = rest.substr(0, slash);
    }
    if (const size_t at = rest.rfind('@'); at != rest.npos) {
        TRY(read_login(rest.substr(0, at), url));
        rest.remove_prefix(at + 1);
    }
    TRY(read_address(rest, ports, url));
    return url;
}

void add_if_given(LinkParameters& parameters, std::string name, std::string value) {
    if (!value.empty()) parameters[std::move(name)] = std::move(value);
}

std::string write_link(const LinkParts& parts) {
    std::string link = parts.scheme + "://";
    if (parts.user_info) link += *parts.user_info + "@";
    link += parts.address;
    char separator = '?';
    for (const auto& [name, value] : parts.parameters) {
        link += separator + percent_encode_query(name) + "=" + percent_encode_query(value);
        separator = '&';
    }
    if (!parts.name.empty()) link += "#" + percent_encode(parts.name, kKeptInFragment);
    return link;
}

std::string bracket_host(const std::string& host) {
    return host.contains(':') ? "[" + host + "]" : host;
}

std::string write_user_info(std::string_view text) {
    return percent_encode(text, kKeptInUserInfo);
}

std::string write_user_info(std::string_view user, std::string_view password) {
    return write_user_info(user) + ":" + write_user_info(password);
}

std::optional<std::string> decode_link_base64(std::string_view text) {
    auto decoded = decode_link_base64(text, Base64::Standard);
    return decoded ? decoded : decode_link_base64(text, Base64::UrlSafe);
}

std::optional<std::string> decode_link_base64(std::string_view text, Base64 alphabet) {
    std::string data(text);
    std::erase_if(data, [](char c) { return c == '\n' || c == '\r'; });
    const auto bytes = from_base64(data, alphabet, Base64Form::Lenient);
    if (!bytes) return {};
    return std::string(bytes->begin(), bytes->end());
}

std::string encode_link_base64(std::string_view text) {
    return to_base64(as_bytes(text), Base64::UrlSafe);
}

}  // namespace torvale
