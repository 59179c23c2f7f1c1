/*
 * Builds the requests of the transport and the names of its sessions. browser_headers() completes
 * the configured headers with those of a chosen browser, and an XhttpRequest starts from such a
 * set. place(), pad() and the setters then add session, sequence, data and padding, before
 * write_head() or for_http2() renders the result without changing it. SessionNames checks its
 * settings once in parse(), so that next() can draw names without failing.
 */
#include "transport/xhttp_request.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cmath>

#include "base/hex.h"
#include "base/percent.h"
#include "base/random.h"
#include "base/text.h"
#include "crypto/uuid.h"
#include "http_head/headers.h"
#include "transport/request_headers.h"
#include "transport/xhttp_padding.h"

namespace torvale {
namespace {

using std::chrono::days;

// Left unescaped by percent_encode. The slash has to be among them, or the path's segments would
// merge.
constexpr std::string_view kKeptInPath = "$&+,/:;=@";

// Compares without case, so "user-agent" and "User-Agent" are one field to set() and find().
void remove_all(TextMap& headers, std::string_view name) {
    std::erase_if(headers,
                  [&](const auto& header) { return equal_ignoring_case(header.first, name); });
}

// Names keep their form.
void set(TextMap& headers, std::string_view name, std::string value) {
    remove_all(headers, name);
    headers.emplace_back(name, std::move(value));
}

// The pointer is into the list: any change to the headers may leave it dangling.
const std::string* find(const TextMap& headers, std::string_view name) {
    const auto found = std::ranges::find_if(
        headers, [&](const auto& header) { return equal_ignoring_case(header.first, name); });
    return found == headers.end() ? nullptr : &found->second;
}

// Some people are late to update: so many days, most often few.
days lag(double most, int power) {
    // A fraction from 0 up to, but not including, 1. Raising it to a power crowds the results near
    // 0: with most = 105 and power = 2, a half gives 26 days instead of 52.
    const double u = double(random_below(1u << 30)) / (1u << 30);
    return days(int(std::pow(u, power) * most));
}

// What is usual today follows the calendar, as the browsers do: a version each so many days.
int usual_version(int first, int first_day, int days_each, double most_lag) {
    // Example for Chrome's numbers, 144 on day 20501 and 35 days each: on day 20571 without lag it
    // is 144 + 70 / 35 = 146; 26 days of lag make that 44 / 35 = 1, so 145.
    const auto today = std::chrono::floor<days>(std::chrono::system_clock::now());
    const int day = int((today - lag(most_lag, 2)).time_since_epoch().count());
    return first + (day - first_day) / days_each;
}

std::string usual_safari() {  // one each autumn
    using namespace std::chrono;
    const sys_days today = floor<days>(system_clock::now());
    // Drawn once and used for both calls of season(), so that the comparison and the count of days
    // agree.
    const days late = lag(75, 3);
    year y = year_month_day(today).year();
    // Reads y by reference: after --y the same call gives the season of the year before.
    const auto season = [&] { return sys_days(y / September / 23) + late; };
    // One step back is enough. The lag stays below 75 days, so a season starts by 6 December and
    // last year's is past by January; the difference below can't be negative.
    if (today < season()) --y;
    constexpr int kMinor[] = {0, 0, 0, 1, 1, 1, 2, 2, 2, 2, 3, 3, 3,
                              4, 4, 4, 5, 5, 5, 5, 5, 6, 6, 6, 6};
    // Steps of 15 days. On 1 January 2026 without lag, the season began on 23 September 2025, 100
    // days ago: period 6, minor 2, and 2025 - 1999 = 26, which makes "26.2". The cap keeps the
    // index within the table.
    const size_t period = size_t((today - season()).count() / 15);
    return fmt::format("{}.{}", int(y) - 1999, kMinor[std::min(period, std::size(kMinor) - 1)]);
}

// The brands that Chromium's browsers name, one of them made up, in an order that changes with the
// version.
std::string brands(int version, std::string_view browser) {
    constexpr std::string_view kSeparators[] = {" ", "(", ":", "-", ".", "/",
                                                ")", ";", "=", "?", "_"};
    constexpr std::string_view kVersions[] = {"8", "99", "24"};
    constexpr size_t kOrders[][3] = {{0, 1, 2}, {0, 2, 1}, {1, 0, 2},
                                     {1, 2, 0}, {2, 0, 1}, {2, 1, 0}};
    // The version alone decides, so equal versions give equal text. For 145 the separators are ":"
    // and "-" (145 % 11 = 2, then 3), the made-up version is "99" (145 % 3 = 1) and the order is
    // row 1.
    const size_t seed = size_t(std::max(version, 0));
    const std::string brands[] = {fmt::format("\"Not{}A{}Brand\";v=\"{}\"", kSeparators[seed % 11],
                                              kSeparators[(seed + 1) % 11], kVersions[seed % 3]),
                                  fmt::format("\"Chromium\";v=\"{}\"", version),
                                  fmt::format("\"{}\";v=\"{}\"", browser, version)};
    std::string ordered[3];
    // A row says where each brand goes, not which brand comes next. Row 1, {0, 2, 1}, puts the
    // made-up brand first, Chromium last and the browser between them.
    for (size_t i = 0; i < 3; ++i)
        ordered[kOrders[seed % 6][i]] = brands[i];
    return fmt::format("{}, {}, {}", ordered[0], ordered[1], ordered[2]);
}

// Replaces these fields even where the settings gave their own. The version in Sec-CH-UA and in
// the agent has to be the same one, so both come from the argument.
void look_like_chromium(TextMap& headers, int version, bool is_edge) {
    std::string agent = fmt::format(
        "Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) "
        "Chrome/{}.0.0.0 Safari/537.36",
        version);
    if (is_edge) agent += fmt::format(" Edg/{}.0.0.0", version);
    set(headers, "Sec-CH-UA", brands(version, is_edge ? "Microsoft Edge" : "Google Chrome"));
    set(headers, "Sec-CH-UA-Mobile", "?0");
    set(headers, "Sec-CH-UA-Platform", "\"Windows\"");
    set(headers, "DNT", "1");
    set(headers, "User-Agent", std::move(agent));
    set(headers, "Accept-Language", "en-US,en;q=0.9");
}

// A cookie without a name is text that is already complete, such as the configured Cookie header
// that the constructor of XhttpRequest puts first.
std::string written(const TextMap::value_type& cookie) {
    const auto& [name, value] = cookie;
    return name.empty() ? value : name + "=" + value;
}

}  // namespace

// Each lag is drawn once, here. Requests that share this object therefore show the same versions;
// a new object may show others.
BrowserVersions::BrowserVersions()
    : chrome(usual_version(144, 20501, 35, 105)),
      curl(usual_version(0, 19496, 57, 165)),
      firefox(usual_version(128, 19958, 30, 50)),
      safari(usual_safari()) {}

// The configured User-Agent doubles as a choice: "chrome", "edge", "firefox", "safari", "curl" and
// "golang" are replaced or removed, any other text is sent as it is. None at all means "chrome".
TextMap browser_headers(const TextMap& own, const BrowserVersions& versions) {
    TextMap headers;
    // Names that aren't HTTP tokens are dropped. Of names that differ only in case, the last one's
    // value stays.
    for (const auto& [name, value] : own)
        if (http::is_token(name))
            set(headers, http::canonical_name(name), clean_field_value(value));
    const std::string* agent = find(headers, "User-Agent");
    // A copy, as the calls of set() below change the list that agent points into.
    const std::string browser = agent ? *agent : "chrome";
    std::string_view priority = "u=1, i";
    if (browser == "chrome" || browser == "edge") {
        look_like_chromium(headers, versions.chrome, browser == "edge");
    } else if (browser == "firefox") {
        set(headers, "User-Agent",
            fmt::format("Mozilla/5.0 (Windows NT 10.0; Win64; x64; rv:{0}.0) Gecko/20100101 "
                        "Firefox/{0}.0",
                        versions.firefox));
        set(headers, "DNT", "1");
        set(headers, "Accept-Language", "en-US,en;q=0.5");
        priority = "u=4";
    } else if (browser == "safari") {
        set(headers, "User-Agent",
            fmt::format("Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/605.1.15 "
                        "(KHTML, like Gecko) Version/{} Safari/605.1.15",
                        versions.safari));
        set(headers, "Accept-Language", "en-US,en;q=0.9");
        priority = "u=3, i";
    } else {
        // These clients are no browsers, so they return without the Sec-Fetch fields and the
        // defaults below.
        if (browser == "curl")
            set(headers, "User-Agent", fmt::format("curl/8.{}.0", versions.curl));
        if (browser == "golang") remove_all(headers, "User-Agent");
        return headers;
    }
    set(headers, "Sec-Fetch-Mode", "cors");
    set(headers, "Sec-Fetch-Dest", "empty");
    set(headers, "Sec-Fetch-Site", "same-origin");
    // Unlike the fields above, these four give way to what the settings say.
    for (const auto& [name, value] :
         {std::pair<std::string_view, std::string_view>{"Priority", priority},
          {"Cache-Control", "no-cache"},
          {"Pragma", "no-cache"},
          {"Accept", "*/*"}})
        if (!find(headers, name)) headers.emplace_back(name, value);
    return headers;
}

XhttpRequest::XhttpRequest(std::string method, std::string host, std::string path, TextMap headers)
    : method_(std::move(method)),
      host_(std::move(host)),
      path_(std::move(path)),
      headers_(std::move(headers)) {
    // Taken over as one nameless cookie, so that later ones are joined to it instead of replacing
    // it. The field also stays in headers_; all_headers() overwrites it and for_http2() skips it.
    const std::string* cookie = find(headers_, "Cookie");
    if (cookie && !cookie->empty()) cookies_.emplace_back("", *cookie);
}

void XhttpRequest::set_header(std::string_view name, std::string value) {
    set(headers_, http::canonical_name(name), std::move(value));
}

// Only collects: a second cookie of the same name is sent as well, in the order of the calls.
void XhttpRequest::add_cookie(std::string name, std::string value) {
    cookies_.emplace_back(std::move(name), std::move(value));
}

// Within the path the order of calls counts, since each value becomes the next segment: "/a/" with
// session "s" and then sequence "7" gives "/a/s/7". In the query or a header, a repeated key
// replaces the earlier value.
void XhttpRequest::place(const XhttpLayout::Place& place, const std::string& value) {
    using enum XhttpLayout::In;
    switch (place.in) {
        case Path:
            path_ += path_.ends_with('/') ? value : "/" + value;
            break;
        case Query:
            query_.insert_or_assign(place.key, value);
            break;
        case Header:
            set_header(place.key, value);
            break;
        case Cookie:
            add_cookie(place.key, value);
            break;
    }
}

// Belongs after place(): QueryInHeader copies the path as it stands now, and segments added later
// would be missing from that address.
void XhttpRequest::pad(const XhttpLayout::Padding& padding, ValueRange length) {
    using enum XhttpLayout::Padding::In;
    // A draw of 0 gives an empty text. Query and Cookie then add nothing, while the two header
    // forms still set their field.
    std::string text = padding_text(padding.method, draw(length));
    switch (padding.in) {
        case Nowhere:
            break;
        case Query:
            if (!padding.key.empty() && !text.empty())
                query_.insert_or_assign(padding.key, std::move(text));
            break;
        case Header:
            set_header(padding.header, std::move(text));
            break;
        case Cookie:
            if (!padding.key.empty() && !text.empty()) add_cookie(padding.key, std::move(text));
            break;
        case QueryInHeader:
            // A made-up address of this very host and path, with the padding as its query. Only
            // the header carries it; the request's own target stays as it was.
            set_header(padding.header,
                       fmt::format("https://{}{}?{}={}", host_, percent_encode(path_, kKeptInPath),
                                   padding.key, text));
            break;
    }
}

// Escapes only here, so path_ and query_ have to hold plain text; values escaped beforehand would
// be escaped twice. Path "/a/s" with x_seq = 7 gives "/a/s?x_seq=7".
std::string XhttpRequest::target() const {
    std::string target = percent_encode(path_, kKeptInPath);
    char separator = '?';
    for (const auto& [key, value] : query_) {
        target += separator;
        target += percent_encode_query(key) + "=" + percent_encode_query(value);
        separator = '&';
    }
    return target;
}

// Joins the cookies into one field: a configured "a=1" and an added x_session of "k" become "a=1;
// x_session=k".
TextMap XhttpRequest::all_headers() const {
    TextMap headers = headers_;
    if (cookies_.empty()) return headers;
    std::string cookies;
    for (const auto& cookie : cookies_)
        cookies += (cookies.empty() ? "" : "; ") + written(cookie);
    set(headers, "Cookie", std::move(cookies));
    return headers;
}

// The form for HTTP/1, where the cookies share one field.
Result<std::string> XhttpRequest::write_head(const http::BodyFraming& framing) const {
    const TextMap headers = all_headers();
    return write_usual_head(method_, target(), host_, {headers.begin(), headers.end()}, framing);
}

http::Http2Request XhttpRequest::for_http2(bool has_body) const {
    http::Http2Request request{.method = method_,
                               .scheme = "https",
                               .authority = host_,
                               .path = target(),
                               .has_body = has_body,
                               .is_new = is_new_};
    // The host already travels as the authority, and the cookies follow from cookies_; copying
    // either here would send it twice.
    for (const auto& [name, value] : headers_)
        if (!is_one_of(to_lower(name), {"host", "cookie"})) request.headers.add(name, value);
    for (const auto& cookie : cookies_)  // which need not be in one field, nor always fit there
        request.headers.add("cookie", written(cookie));
    return request;
}

// Settles the alphabet first, then the lengths, and refuses what would give too few names. Case
// matters in the words: "hex" has small letters, "HEX" capitals. A table that is no known word is
// itself the alphabet, so "abc" gives names of a, b and c.
Result<SessionNames> SessionNames::parse(const std::string& table, const std::string& length) {
    constexpr std::string_view kDigits = "0123456789";
    constexpr std::string_view kLower = "abcdefghijklmnopqrstuvwxyz";
    constexpr std::string_view kUpper = "ABCDEFGHIJKLMNOPQRSTUVWXYZ";
    SessionNames names;
    // The length setting isn't even read in this case, nor for "uuid" below.
    if (table.empty()) return names;
    names.form_ = Form::Letters;
    if (table == "uuid")
        names.form_ = Form::Uuid;
    else if (table == "number")
        names.letters_ = kDigits;
    else if (table == "hex" || table == "HEX")
        names.letters_ =
            fmt::format("{}{}", kDigits, (table == "hex" ? kLower : kUpper).substr(0, 6));
    else if (table == "alphabet" || table == "ALPHABET")
        names.letters_ = table == "alphabet" ? kLower : kUpper;
    else if (table == "Alphabet")
        names.letters_ = fmt::format("{}{}", kUpper, kLower);
    else if (table == "base36" || table == "BASE36")
        names.letters_ = fmt::format("{}{}", kDigits, table == "base36" ? kLower : kUpper);
    else if (table == "Base62")
        names.letters_ = fmt::format("{}{}{}", kDigits, kUpper, kLower);
    else
        names.letters_ = table;
    if (names.form_ == Form::Uuid) return names;

    const auto range = parse_value_range(length, {16, 32});
    if (!range)
        return fail(ErrorKind::InvalidData, "invalid session-length: " + range.error().text());
    names.length_ = *range;
    // Whoever guesses a name reads another's stream.
    constexpr double kFewest = 1u << 31;
    double count = 0;
    // Adds up the names of each length. Digits with lengths 8 to 9 give 10^8 + 10^9, short of
    // 2^31, and are refused; 8 to 10 pass. Stopping once there are enough keeps a huge upper
    // length from costing time.
    for (uint64_t i = names.length_.low; i <= names.length_.high && count < kFewest; ++i) {
        count += std::pow(double(names.letters_.size()), double(i));
        // One letter adds a single name for each length, so without this a wide range would keep
        // the loop running for very long.
        if (names.letters_.size() < 2 && i > names.length_.low + 64) break;  // never enough
    }
    if (count < kFewest)
        return fail(ErrorKind::InvalidData, "session-table or session-length is too small");
    constexpr uint64_t kLongest = 10'000;
    if (names.length_.high > kLongest)
        return fail(ErrorKind::InvalidData,
                    fmt::format("session-length must be {} or less", kLongest));
    // A length of 0 could draw an empty name, and a request with an empty session counts as one
    // that has none.
    if (names.length_.low == 0)
        return fail(ErrorKind::InvalidData, "session-length must be greater than 0");
    // The count above and the drawing of names go by bytes, so a letter of several bytes would be
    // counted wrongly and torn apart.
    if (!is_ascii(names.letters_))
        return fail(ErrorKind::InvalidData, "session-table must contain only ASCII characters");
    return names;
}

std::string SessionNames::next() const {
    if (form_ == Form::Letters) return random_text(size_t(draw(length_)), letters_);
    if (form_ == Form::Uuid) return Uuid::random().text();
    // Without a table a name is 16 random bytes, written as 32 hex digits.
    std::array<uint8_t, 16> bytes;
    fill_random(bytes);
    return to_hex(bytes);
}

}  // namespace torvale
