#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/base64.h"
#include "base/error.h"

// The URLs that describe one node each.
namespace torvale {

// Names with their values, decoded and in the order of the link. A name may come again.
class LinkQuery {
  public:
    // Pieces that can't be decoded are left out, or make the strict form absent.
    static LinkQuery parse(std::string_view text);
    static std::optional<LinkQuery> parse_strict(std::string_view text);

    const std::string& first(std::string_view name) const;  // empty without such a name
    const std::string& first(std::string_view name, std::string_view or_else) const;
    std::vector<std::string> all(std::string_view name) const;
    void remove(std::string_view name);

    std::vector<std::pair<std::string, std::string>> pairs;
};

struct LinkUrl {
    std::string scheme;  // in lower case
    std::string host;    // IPv6 without brackets
    std::string port;    // as written: digits, or a list of ranges; may be empty
    std::string path;    // not decoded; from its "/" on
    LinkQuery query;
    std::string fragment;
    std::optional<std::string> username;
    std::optional<std::string> password;

    // What stands before the "@", when everything there is one secret.
    std::string user_info() const;

    Result<> require_address() const;  // a host and a port

    // The name that the link gives its node, or else its address.
    std::string node_name(std::string_view port) const;
};

enum class LinkPorts : uint8_t { One, Many };  // "443", or "443,8000-9000" too

Result<LinkUrl> parse_link_url(std::string_view text, LinkPorts ports = LinkPorts::One);

using LinkParameters = std::map<std::string, std::string>;
void add_if_given(LinkParameters& parameters, std::string name, std::string value);

struct LinkParts {
    std::string scheme;
    std::optional<std::string> user_info;  // escaped already
    std::string address;
    LinkParameters parameters;
    std::string name;
};

std::string write_link(const LinkParts& parts);

std::string bracket_host(const std::string& host);  // IPv6 only

std::string write_user_info(std::string_view text);
std::string write_user_info(std::string_view user, std::string_view password);

// Reads base64 as links have it, with or without padding and on many lines; in either alphabet
// unless one is given.
std::optional<std::string> decode_link_base64(std::string_view text);
std::optional<std::string> decode_link_base64(std::string_view text, Base64 alphabet);
std::string encode_link_base64(std::string_view text);  // without "+", "/" and padding

}  // namespace torvale
