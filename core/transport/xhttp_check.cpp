#include "transport/xhttp_check.h"

#include <fmt/format.h>

#include <map>
#include <string_view>
#include <utility>

#include "base/base64.h"
#include "base/number.h"
#include "base/percent.h"
#include "base/text.h"
#include "http/url.h"
#include "transport/web_answer.h"
#include "transport/xhttp_padding.h"

namespace torvale {
namespace {

using std::string_view;

string_view header(const http::RequestHead& head, string_view name) {
    return name.empty() ? "" : head.headers.find(name).value_or("");
}

// Calls `take` with the name and the value of each cookie until it returns true.
template <class Take>
void each_cookie(const http::RequestHead& head, Take take) {
    constexpr string_view kBlanks = " \t\r\n";
    for (const auto [name, value] : head.headers) {
        if (!equal_ignoring_case(name, "cookie")) continue;
        for (const string_view pair : Split(value, ';')) {
            const auto parts = split_once(pair, "=");
            if (!parts) continue;
            string_view text = trim(parts->second, kBlanks);
            if (text.size() > 1 && text.starts_with('"') && text.ends_with('"'))
                text = text.substr(1, text.size() - 2);
            if (take(trim(parts->first, kBlanks), text)) return;
        }
    }
}

string_view cookie(const http::RequestHead& head, string_view name) {
    string_view found;
    if (!name.empty())
        each_cookie(head, [&](string_view other, string_view value) {
            if (other == name) found = value;
            return other == name;
        });
    return found;
}

std::string query(string_view target, string_view key) {
    return http::query_param(target.substr(0, target.find('#')), key).value_or("");
}

// The host without its port, to be compared.
std::string host_of(string_view text) {
    const size_t bracket = text.find("]:");
    if (text.starts_with('[') && bracket != text.npos)
        text = text.substr(1, bracket - 1);
    else if (text.find(':') == text.rfind(':'))
        text = text.substr(0, text.find(':'));
    return to_lower(text);
}

std::string find_padding(const XhttpLayout::Padding& padding, const http::RequestHead& head) {
    const string_view referrer = header(head, "referer");
    if (!padding.is_obfuscated && http::is_field_value(referrer))
        return query(referrer.empty() ? head.target : referrer, "x_padding");
    if (const string_view found = cookie(head, padding.key); !found.empty())
        return std::string(found);
    if (const string_view value = header(head, padding.header); !value.empty()) {
        if (padding.in == XhttpLayout::Padding::In::Header) return std::string(value);
        if (http::is_field_value(value)) return query(value, padding.key);
    }
    return query(head.target, padding.key);
}

// `path`: what is left of it, from whose front the value is taken.
std::string find_value(const XhttpLayout::Place& place, const http::RequestHead& head,
                       string_view& path) {
    using enum XhttpLayout::In;
    switch (place.in) {
        case Header:
            return std::string(header(head, place.key));
        case Cookie:
            return std::string(cookie(head, place.key));
        case Query:
            return query(head.target, place.key);
        case Path:
            break;
    }
    const string_view value = path.substr(0, path.find('/'));
    path.remove_prefix(std::min(path.size(), value.size() + 1));
    return std::string(value);
}

// Pieces of data by their numbers, which are joined up to the first that is missing.
class Pieces {
  public:
    void add(string_view number, string_view value) {
        if (number.size() > 1 && number.starts_with('0')) return;
        if (const auto n = parse_number<uint64_t>(number)) pieces_.emplace(*n, value);
    }

    // Absent: it is longer than `most` bytes of data can be.
    std::optional<std::string> join(uint64_t most, bool stops_at_empty) const {
        std::string text;
        uint64_t next = 0;
        for (const auto& [number, piece] : pieces_) {
            if (number != next++ || (stops_at_empty && piece.empty())) break;
            if (text.size() + piece.size() > most / 3 * 4 + 8) return {};
            text += piece;
        }
        return text;
    }

  private:
    std::map<uint64_t, string_view> pieces_;
};

std::expected<void, http::Reply> read_data(const XhttpRules& rules, const http::RequestHead& head,
                                           std::optional<uint64_t> body_length, XhttpAsked& asked) {
    using enum XhttpLayout::Data;
    const auto refuse = [&](uint16_t status, string_view text) {
        return std::unexpected(web_answer(status, text, asked.headers));
    };
    const uint64_t most = rules.options.max_post_bytes.high;
    const auto wanted = rules.layout.data;
    const auto add = [&](const Pieces& pieces, bool is_cookie) -> std::expected<void, http::Reply> {
        const auto text = pieces.join(most, !is_cookie);
        if (!text) return refuse(413, "body too large");
        const auto data = from_base64(*text, Base64::UrlSafe, Base64Form::Unpadded);
        if (!data)
            return refuse(400, is_cookie ? "invalid base64 in cookies' payload"
                                         : "invalid base64 in header's payload");
        asked.data.insert(asked.data.end(), data->begin(), data->end());
        return {};
    };
    if (wanted == Header || wanted == Auto) {
        const std::string front = to_lower(rules.layout.data_key) + "-";
        Pieces pieces;
        for (const auto [name, value] : head.headers)
            if (to_lower(name.substr(0, front.size())) == front)
                pieces.add(name.substr(front.size()), value);
        if (auto added = add(pieces, false); !added) return added;
    }
    if (wanted == Cookie || wanted == Auto) {
        const std::string front = rules.layout.data_key + "_";
        Pieces pieces;
        each_cookie(head, [&](string_view name, string_view value) {
            if (name.starts_with(front)) pieces.add(name.substr(front.size()), value);
            return false;
        });
        if (auto added = add(pieces, true); !added) return added;
    }
    if (asked.data.size() > most) return refuse(413, "body too large");
    if (wanted == Header || wanted == Cookie) return {};
    asked.most_in_body = most - asked.data.size();
    if (body_length.value_or(0) > asked.most_in_body) return refuse(413, "body too large");
    asked.most_in_body = body_length.value_or(asked.most_in_body);
    return {};
}

// Pages of browsers may come from elsewhere.
http::Headers common_headers(const XhttpRules& rules, const http::RequestHead& head) {
    http::Headers headers;
    const auto echo = [&](string_view name, string_view asked) {
        constexpr size_t kLongest = 512;
        const string_view value = header(head, asked);
        headers.add(name, value.empty() || value.size() > kLongest ? "*" : value);
    };
    echo("Access-Control-Allow-Origin", "Origin");
    if (rules.layout.uses_cookies()) headers.add("Access-Control-Allow-Credentials", "true");
    if (head.method == "OPTIONS") {
        echo("Access-Control-Allow-Methods", "Access-Control-Request-Method");
        echo("Access-Control-Allow-Headers", "Access-Control-Request-Headers");
    }
    return headers;
}

void add_padding(const XhttpRules& rules, http::Headers& headers) {
    using enum XhttpLayout::Padding::In;
    const XhttpLayout::Padding& padding = rules.layout.padding;
    const std::string text = padding_text(padding.method, draw(rules.options.padding_bytes));
    if (!padding.is_obfuscated)
        headers.add("X-Padding", text);
    else if (padding.in == Header && !padding.header.empty())
        headers.add(padding.header, text);
    else if (padding.in == Cookie && !padding.key.empty() && !text.empty())
        headers.add("Set-Cookie", fmt::format("{}={}; Path=/", padding.key, text));
    else if (padding.in == QueryInHeader && !padding.header.empty())
        headers.add(padding.header, fmt::format("?{}={}", padding.key, text));
}

// Absent: it makes no sense, or not in this listener's mode.
std::optional<XhttpAsked::Kind> kind_of(XhttpListener::Mode mode, bool is_get, bool has_session,
                                        bool has_number) {
    using enum XhttpAsked::Kind;
    using Mode = XhttpListener::Mode;
    const auto kind = is_get ? Answers : has_number ? Packet : has_session ? Upload : Both;
    if (has_session != (kind != Both) || has_number != (kind == Packet)) return {};
    const bool is_taken = mode == Mode::Auto || (mode == Mode::StreamUp && kind != Packet) ||
                          (mode == Mode::StreamOne && kind == Both) ||
                          (mode == Mode::PacketUp && (kind == Packet || kind == Answers));
    return is_taken ? std::optional(kind) : std::nullopt;
}

}  // namespace

std::expected<XhttpAsked, http::Reply> check_xhttp_request(const XhttpRules& rules,
                                                           const http::RequestHead& head,
                                                           std::optional<uint64_t> body_length) {
    XhttpAsked asked{.headers = common_headers(rules, head)};
    const auto refuse = [&](uint16_t status, string_view text) {
        return std::unexpected(web_answer(status, text, asked.headers));
    };
    const std::string& host = rules.options.host;
    if (!host.empty() && host_of(header(head, "host")) != host_of(host))
        return refuse(404, "404 page not found");
    if (head.method == "OPTIONS") {
        add_padding(rules, asked.headers);
        add_date(asked.headers);
        return std::unexpected(http::Reply{.status = 200, .headers = std::move(asked.headers)});
    }
    const XhttpLayout::Padding& padding = rules.layout.padding;
    if (!is_padding(padding.method, find_padding(padding, head), rules.options.padding_bytes))
        return refuse(400, "invalid xpadding");

    const std::string path =
        percent_decode(string_view(head.target).substr(0, head.target.find('?')));
    string_view rest = string_view(path).substr(std::min(path.size(), rules.path.size()));
    asked.session = find_value(rules.layout.session, head, rest);
    const std::string number = find_value(rules.layout.sequence, head, rest);
    const auto kind =
        kind_of(rules.options.mode, head.method == "GET", !asked.session.empty(), !number.empty());
    if (!kind) return refuse(404, "404 page not found");
    asked.kind = *kind;
    if (*kind == XhttpAsked::Kind::Packet) {
        if (auto read = read_data(rules, head, body_length, asked); !read)
            return std::unexpected(std::move(read.error()));
        const auto parsed = parse_number<uint64_t>(number);
        if (!parsed) return refuse(400, "invalid xhttp seq");
        asked.number = *parsed;
    }
    asked.wants_padding = rules.options.stream_up_seconds.high > 0 &&
                          (padding.is_obfuscated || !header(head, "referer").empty());
    add_padding(rules, asked.headers);
    return asked;
}

}  // namespace torvale
