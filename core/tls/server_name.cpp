#include "tls/server_name.h"

#include "base/ascii_domain.h"
#include "base/domain_name.h"
#include "base/text.h"

namespace torvale {

std::optional<ServerName> ServerName::parse(std::string_view text) {
    std::string_view last = trim(text, ".");
    last = last.substr(last.rfind('.') + 1);
    const bool ends_in_number = last.find_first_not_of("0123456789") == last.npos;
    if (!ends_in_number && is_host_name(text)) return ServerName{std::string(text), {}};
    if (auto ip = IpAddress::parse(text)) return ServerName{std::string(text), ip};
    return {};
}

Result<ServerName> ServerName::choose(std::string_view set, std::string_view host) {
    const std::string text = to_ascii_labels(trim(set.empty() ? host : set, "[]"));
    auto name = parse(text);
    if (!name) return fail(ErrorKind::InvalidInput, "invalid TLS server name " + text);
    return std::move(*name);
}

}  // namespace torvale
