#include "transport/request_headers.h"

#include <algorithm>

#include "base/text.h"
#include "http_head/head.h"

namespace torvale {
namespace {

constexpr std::string_view kUsualAgent = "Go-http-client/1.1";

}  // namespace

std::string clean_field_value(std::string_view value) {
    std::string cleaned(value);
    std::ranges::replace_if(cleaned, [](char c) { return !http::is_field_value({&c, 1}); }, ' ');
    return std::string(trim(cleaned));
}

Result<std::string> write_usual_head(std::string_view method, std::string_view target,
                                     std::string_view host, const NamedFields& fields,
                                     const http::BodyFraming& framing) {
    using Form = http::BodyFraming::Form;
    http::Headers headers;
    const auto agent = fields.find("User-Agent");
    if (agent == fields.end() || !agent->second.empty())
        headers.add("User-Agent", agent == fields.end() ? kUsualAgent : agent->second);
    if (framing.form == Form::Sized) headers.add("Content-Length", std::to_string(framing.length));
    if (framing.form == Form::Chunked) headers.add("Transfer-Encoding", "chunked");
    for (const auto& [name, value] : fields)
        if (!is_one_of(name,
                       {"Host", "User-Agent", "Content-Length", "Transfer-Encoding", "Trailer"}))
            headers.add(name, value);
    return TRY(http::write_request(method, target, host, headers)) + "\r\n";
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

Result<std::string> RequestHeaders::write_head(std::string_view method, std::string_view target,
                                               std::string_view host,
                                               const http::BodyFraming& framing) const {
    const std::string* own_host = find("Host");
    return write_usual_head(method, target, own_host ? *own_host : clean_field_value(host), fields_,
                            framing);
}

}  // namespace torvale
