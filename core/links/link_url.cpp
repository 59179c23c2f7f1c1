#include "links/link_url.h"

#include <algorithm>

#include "base/address.h"
#include "base/base64.h"
#include "base/character.h"
#include "base/number.h"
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
    std::string_view port;
    if (text.starts_with('[')) {
        std::string_view host = text.substr(1);
        const auto rest = cut(host, ']');
        if (!rest || (!rest->empty() && !rest->starts_with(':')))
            return refuse("the address has a stray bracket");
        url.host = host;
        if (!rest->empty()) port = rest->substr(1);
    } else if (IpAddress::parse(text)) {
        url.host = text;
    } else {
        port = cut(text, ':').value_or("");
        url.host = text;
    }
    const std::string_view allowed = ports == LinkPorts::One ? "0123456789" : "0123456789,-";
    if (port.find_first_not_of(allowed) != port.npos) return refuse("the port is not a number");
    const std::string_view first = port.substr(0, port.find_first_of(",-"));
    if (!first.empty() && !parse_number<uint16_t>(first)) return refuse("there is no such port");
    url.port = port;
    return {};
}

std::string decode_text(std::string_view text) {
    return repair_utf8(percent_decode(text));
}

std::pair<std::string, std::string> parse_piece(std::string_view piece) {
    if (piece.starts_with("amp;")) piece.remove_prefix(4);  // copied from the source of a web page
    std::string text(piece);
    std::ranges::replace(text, '+', ' ');
    std::string_view name = text;
    const std::string_view value = cut(name, '=').value_or("");
    return {decode_text(name), decode_text(value)};
}

}  // namespace

LinkQuery LinkQuery::parse(std::string_view text) {
    LinkQuery query;
    for (std::string_view piece : Split(text, '&'))
        if (!piece.empty()) query.pairs.push_back(parse_piece(piece));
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

std::optional<std::pair<std::string, std::string>> LinkUrl::login() const {
    const std::string written = user_info();
    for (const std::string& text : {written, decode_link_base64(written).value_or("")})
        if (const auto parts = split_once(text, ":"))
            return std::pair(repair_utf8(std::string(parts->first)),
                             repair_utf8(std::string(parts->second)));
    return {};
}

Result<> LinkUrl::require_address() const {
    if (host.empty()) return refuse("the link has no host");
    if (port.empty()) return refuse("the link has no port");
    return {};
}

Result<LinkUrl> parse_link_url(std::string_view text, LinkPorts ports) {
    const auto parts = split_once(text, "://");
    if (!parts || !is_scheme(parts->first)) return refuse("it is no link");
    if (has_control_character(text)) return refuse("there is a control character in it");
    LinkUrl url{.scheme = to_lower(parts->first)};
    std::string_view rest = parts->second;
    url.fragment = decode_text(cut(rest, '#').value_or(""));
    url.query = LinkQuery::parse(cut(rest, '?').value_or(""));
    const size_t login_end = rest.find('@');  // base64 before it may hold a "/"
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

Result<LinkUrl> parse_packed_link_url(std::string_view text) {
    LinkUrl url = TRY(parse_link_url(text));
    if (!url.port.empty()) return url;
    const auto packed = decode_link_base64(url.host + (url.path == "/" ? "" : url.path));
    if (!packed || !is_utf8(*packed)) return refuse("the link has no port");
    std::string_view address = *packed;
    std::string login;
    if (const size_t at = address.rfind('@'); at != address.npos) {
        login = write_user_info(address.substr(0, at)) + "@";  // nothing is escaped in there
        address.remove_prefix(at + 1);
    }
    LinkUrl inner = TRY(parse_link_url(url.scheme + "://" + login + std::string(address)));
    if (inner.fragment.empty()) inner.fragment = std::move(url.fragment);
    if (inner.query.pairs.empty()) inner.query = std::move(url.query);
    return inner;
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
    std::string standard;
    for (char c : text)
        if (c != '\r' && c != '\n') standard += c == '-' ? '+' : c == '_' ? '/' : c;
    auto bytes = from_base64(standard, Base64::Standard, Base64Form::Lenient);
    if (!bytes) return {};
    return std::string(bytes->begin(), bytes->end());
}

std::string encode_link_base64(std::string_view text) {
    return to_base64(as_bytes(text), Base64::UrlSafe);
}

}  // namespace torvale
