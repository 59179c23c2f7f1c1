#include "tunnel/http_sniff.h"

#include <nghttp2/nghttp2.h>

#include <algorithm>
#include <memory>
#include <optional>
#include <vector>

#include "base/address.h"
#include "base/text.h"
#include "base/utf8.h"

namespace torvale {
namespace {

constexpr std::string_view kMethods[] = {"GET",     "POST",    "HEAD",  "PUT",  "DELETE",
                                         "OPTIONS", "CONNECT", "PATCH", "TRACE"};
constexpr std::string_view kLineEnd = "\r\n";
constexpr std::string_view kPreface2 = "PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n";
constexpr size_t kShortestRequestLine = 14;  // "GET / HTTP/1.1"

SniffedName host_header(std::string_view data) {
    for (std::string_view head = data;;) {
        const auto line_and_rest = split_once(head, kLineEnd);
        if (!line_and_rest) return NeedMore{data.size() + 1};
        const auto [line, rest] = *line_and_rest;
        if (line.empty()) return NoName{};
        if (const auto field = split_once(line, ":");
            field && equal_ignoring_case(field->first, "host"))
            return host_of_authority(trim(field->second));
        head = rest;
    }
}

// The authority in a request target such as "http://user@a.example:80/path".
std::string_view authority_of(std::string_view target) {
    if (const auto parts = split_once(target, "://")) target = parts->second;
    target = target.substr(0, target.find_first_of("/?#"));
    if (const auto parts = split_once(target, "@")) target = parts->second;
    return target;
}

SniffedName sniff_http1(std::string_view data) {
    const std::string_view method = data.substr(0, data.find(' '));
    const bool is_whole = method.size() < data.size();
    const bool is_known = std::ranges::any_of(kMethods, [&](std::string_view known) {
        return equal_ignoring_case(method, is_whole ? known : known.substr(0, method.size()));
    });
    if (!is_known) return NoName{};
    const auto line_and_rest = split_once(data, kLineEnd);
    if (!is_whole || !line_and_rest) return NeedMore{data.size() + 1};

    const std::string_view line = line_and_rest->first;
    if (line.size() < kShortestRequestLine) return NoName{};
    const auto target = split_once(line.substr(method.size() + 1), " ");
    if (!target || target->first.empty()) return NoName{};
    if (target->first.front() != '/' && target->first.front() != '*') {
        SniffedName name = host_of_authority(authority_of(target->first));
        if (std::holds_alternative<std::string>(name)) return name;
    }
    return host_header(data);
}

struct Frame {
    static constexpr size_t kHeader = 9;
    static constexpr size_t kLongest = 16 * 1024;
    enum Type : uint8_t { Headers = 1, Settings = 4, Continuation = 9 };
    enum Flag : uint8_t { Ack = 0x01, EndHeaders = 0x04, Padded = 0x08, Priority = 0x20 };

    uint8_t type;
    uint8_t flags;
    uint32_t stream;
    Bytes payload;
};

// What the fields that precede and follow a header block leave of the frame.
std::optional<Bytes> header_fragment(const Frame& frame) {
    Bytes rest = frame.payload;
    size_t padding = 0;
    if (frame.flags & Frame::Padded) {
        if (rest.empty()) return {};
        padding = rest[0];
        rest = rest.subspan(1);
    }
    const size_t priority = frame.flags & Frame::Priority ? 5 : 0;
    if (rest.size() < priority + padding) return {};
    return rest.subspan(priority, rest.size() - priority - padding);
}

SniffedName authority_in(const std::vector<uint8_t>& block) {
    nghttp2_hd_inflater* raw = nullptr;
    if (nghttp2_hd_inflate_new(&raw) != 0) return NoName{};
    const std::unique_ptr<nghttp2_hd_inflater, void (*)(nghttp2_hd_inflater*)> inflater(
        raw, nghttp2_hd_inflate_del);
    Bytes rest = block;
    for (;;) {
        nghttp2_nv field;
        int flags = 0;
        const ssize_t used =
            nghttp2_hd_inflate_hd2(raw, &field, &flags, rest.data(), rest.size(), 1);
        if (used < 0) return NoName{};
        rest = rest.subspan(size_t(used));
        if (!(flags & NGHTTP2_HD_INFLATE_EMIT)) break;  // that was all
        const std::string_view name = as_text({field.name, field.namelen});
        if ((name == ":authority" || name == "host") && field.valuelen)
            return host_of_authority(as_text({field.value, field.valuelen}));
    }
    return NoName{};
}

SniffedName sniff_http2(Bytes data) {
    std::optional<uint32_t> headers_of;  // the stream whose header block has begun
    std::vector<uint8_t> block;
    for (size_t at = kPreface2.size();;) {
        const Bytes head = data.subspan(at);
        if (head.size() < Frame::kHeader) return NeedMore{at + Frame::kHeader};
        const size_t size = size_t(head[0]) << 16 | size_t(head[1]) << 8 | head[2];
        if (size > Frame::kLongest) return NoName{};
        Frame frame{head[3], head[4],
                    uint32_t(head[5] & 0x7f) << 24 | uint32_t(head[6]) << 16 |
                        uint32_t(head[7]) << 8 | head[8]};

        const bool is_first = at == kPreface2.size();
        if (is_first && (frame.type != Frame::Settings || frame.flags & Frame::Ack))
            return NoName{};
        if (frame.type == Frame::Settings && (frame.stream != 0 || size % 6 != 0)) return NoName{};
        const uint8_t wanted = headers_of ? Frame::Continuation : Frame::Headers;
        if (headers_of && (frame.type != wanted || frame.stream != *headers_of)) return NoName{};
        if (!headers_of && frame.type == Frame::Continuation) return NoName{};

        at += Frame::kHeader;
        if (data.size() - at < size) return NeedMore{at + size};
        frame.payload = data.subspan(at, size);
        at += size;
        if (frame.type != wanted) continue;
        if (frame.stream == 0) return NoName{};
        const auto fragment = headers_of ? frame.payload : header_fragment(frame);
        if (!fragment) return NoName{};
        headers_of = frame.stream;
        block.insert(block.end(), fragment->begin(), fragment->end());
        if (frame.flags & Frame::EndHeaders) return authority_in(block);
    }
}

}  // namespace

SniffedName host_of_authority(std::string_view authority) {
    const size_t colon = authority.rfind(':');
    if (authority.starts_with('[')) {
        if (colon != 0 && colon != authority.npos && authority[colon - 1] == ']')
            authority = authority.substr(0, colon);
    } else if (colon == authority.find(':')) {
        authority = authority.substr(0, colon);
    }
    if (authority.starts_with('[') && authority.ends_with(']'))
        authority = authority.substr(1, authority.size() - 2);
    while (authority.ends_with('.'))
        authority.remove_suffix(1);
    const std::string_view without_zone = authority.substr(0, authority.find('%'));
    if (authority.empty() || IpAddress::parse(authority) ||
        (without_zone.contains(':') && IpAddress::parse(without_zone)))
        return NoName{};
    return to_lower_utf8(repair_utf8(std::string(authority)));
}

SniffedName sniff_http(Bytes data) {
    const std::string_view text = as_text(data);
    if (text.starts_with(kPreface2)) return sniff_http2(data);
    if (!text.empty() && kPreface2.starts_with(text)) return NeedMore{text.size() + 1};
    return sniff_http1(text);
}

}  // namespace torvale
