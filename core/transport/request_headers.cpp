#include "transport/request_headers.h"

#include <algorithm>

#include "base/text.h"
#include "http_head/headers.h"

namespace torvale {
namespace {

constexpr std::string_view kUsualAgent = "Go-http-client/1.1";

void add_line(std::string& head, std::string_view name, std::string_view value) {
    head.append(name).append(": ").append(value).append("\r\n");
}

}  // namespace

std::string clean_field_value(std::string_view value) {
    std::string cleaned(value);
    std::ranges::replace_if(cleaned, [](char c) { return !http::is_field_value({&c, 1}); }, ' ');
    return std::string(trim(cleaned));
}

RequestHeaders::RequestHeaders(const TextMap& headers) {
    for (const auto& [name, value] : headers) {
        if (!http::is_token(name) || (value.empty() && equal_ignoring_case(name, "Host"))) continue;
        fields_.emplace(http::canonical_name(name), clean_field_value(value));
    }
}

void RequestHeaders::set(std::string_view name, std::string_view value) {
    if (!http::is_token(name)) return;
    std::string canonical = http::canonical_name(name);
    fields_.erase(canonical);
    fields_.emplace(std::move(canonical), clean_field_value(value));
}

const std::string* RequestHeaders::find(std::string_view name) const {
    const auto found = fields_.lower_bound(http::canonical_name(name));
    return found != fields_.end() && equal_ignoring_case(found->first, name) ? &found->second
                                                                             : nullptr;
}

std::string RequestHeaders::write_head(std::string_view method, std::string_view target,
                                       std::string_view host,
                                       std::optional<size_t> content_length) const {
    std::string head;
    head.append(method).append(" ").append(target).append(" HTTP/1.1\r\n");
    const std::string* own_host = find("Host");
    add_line(head, "Host", own_host ? *own_host : clean_field_value(host));
    const std::string* agent = find("User-Agent");
    if (!agent || !agent->empty()) add_line(head, "User-Agent", agent ? *agent : kUsualAgent);
    if (content_length) add_line(head, "Content-Length", std::to_string(*content_length));

    for (const auto& [name, value] : fields_)
        if (!is_one_of(name,
                       {"Host", "User-Agent", "Content-Length", "Transfer-Encoding", "Trailer"}))
            add_line(head, name, value);
    return head + "\r\n";
}

}  // namespace torvale
