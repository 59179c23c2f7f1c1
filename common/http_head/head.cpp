#include "http_head/head.h"

#include <fmt/core.h>

#include <algorithm>
#include <type_traits>

#include "base/ascii_domain.h"
#include "base/number.h"
#include "base/text.h"

namespace torvale::http {
namespace {

// Without its line end, which may lack the carriage return.
std::string_view take_line(std::string_view& text) {
    const size_t end = text.find('\n');
    std::string_view line = text.substr(0, end);
    text.remove_prefix(end == text.npos ? text.size() : end + 1);
    if (line.ends_with('\r')) line.remove_suffix(1);
    return line;
}

bool has_lone_line_feeds(std::string_view text) {
    for (size_t at = text.find('\n'); at != text.npos; at = text.find('\n', at + 1))
        if (!text.substr(0, at).ends_with('\r')) return true;
    return false;
}

bool is_target(std::string_view text) {
    return !text.empty() && is_field_value(text) && text.find_first_of(" \t") == text.npos;
}

bool read_version(std::string_view text, uint8_t& minor) {
    minor = text.ends_with('1');
    return text == "HTTP/1.1" || text == "HTTP/1.0";
}

bool read_first_line(std::string_view line, RequestHead& head) {
    const size_t first = line.find(' '), last = line.rfind(' ');
    if (first == last) return false;
    head.method = line.substr(0, first);
    head.target = line.substr(first + 1, last - first - 1);
    return read_version(line.substr(last + 1), head.minor_version) && is_token(head.method) &&
           is_target(head.target);
}

bool read_first_line(std::string_view line, ResponseHead& head) {
    if (!read_version(line.substr(0, 8), head.minor_version) || line.size() < 12) return false;
    const auto status = parse_number<uint16_t>(line.substr(9, 3));
    const std::string_view reason = line.substr(12);
    head.status = status.value_or(0);
    head.reason = reason.substr(!reason.empty());
    return line[8] == ' ' && head.status >= 100 && (reason.empty() || reason[0] == ' ') &&
           is_field_value(reason);
}

}  // namespace

std::string_view path_of(const RequestHead& head) {
    return std::string_view(head.target).substr(0, head.target.find('?'));
}

template <class Head>
Result<Head> parse_head(std::string_view text) {
    Head head;
    head.size = text.size();
    head.has_lone_line_feeds = has_lone_line_feeds(text);
    bool is_good = read_first_line(take_line(text), head);
    for (std::string_view line; is_good && !(line = take_line(text)).empty();) {
        const size_t colon = std::min(line.find(':'), line.size() - 1);
        std::string_view name = line.substr(0, colon);
        if (!std::is_same_v<Head, RequestHead>)
            name = name.substr(0, name.find_last_not_of(" \t") + 1);
        const std::string_view value = trim(line.substr(colon + 1), " \t");
        is_good = line[colon] == ':' && is_token(name) && is_field_value(value);
        head.headers.add(name, value);
    }
    if (!is_good) return fail(ErrorKind::InvalidData, fmt::format("malformed {}", Head::kName));
    return head;
}

template Result<RequestHead> parse_head(std::string_view);
template Result<ResponseHead> parse_head(std::string_view);

template <class Head>
bool can_begin_head(std::string_view text) {
    Head head;
    return text.contains('\n') ? read_first_line(take_line(text), head)
                               : is_field_value(trim(text, "\r"));
}

template bool can_begin_head<RequestHead>(std::string_view);
template bool can_begin_head<ResponseHead>(std::string_view);

Result<> check_request(std::string_view method, std::string_view target, std::string_view host) {
    if (is_token(method) && is_target(target) && is_field_value(host)) return {};
    return fail(ErrorKind::InvalidInput, fmt::format("no HTTP request can say {} {} to {}",
                                                     quote(method), quote(target), quote(host)));
}

Result<std::string> write_request(std::string_view method, std::string_view target,
                                  std::string_view host, const Headers& headers) {
    TRY(check_request(method, target, host));
    TRY(check(headers));
    std::string head =
        fmt::format("{} {} HTTP/1.1\r\nHost: {}\r\n", method, target, to_ascii_labels(host));
    headers.write_to(head);
    return head;
}

size_t find_head_end(std::string_view text, size_t from) {
    for (size_t at = text.find('\n', from); at != text.npos; at = text.find('\n', at + 1)) {
        const std::string_view next = text.substr(at + 1);
        if (next.starts_with('\n')) return at + 2;
        if (next.starts_with("\r\n")) return at + 3;
    }
    return 0;
}

}  // namespace torvale::http
