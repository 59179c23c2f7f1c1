#include "probe/services.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <memory>
#include <optional>
#include <utility>

#include "async/runtime.h"
#include "base/address.h"
#include "base/percent.h"
#include "base/text.h"
#include "json/json.h"
#include "json/value.h"
#include "probe/regions.h"
#include "regex/engine.h"

namespace torvale {
namespace {

using enum ServiceStatus;
using std::string_view;

constexpr size_t kShort = 16 << 10, kPage = 512 << 10, kLongPage = 8 << 20;

// What the services' own pages bring along when they ask their APIs. It changes now and then, so
// the environment can name another.
std::string access_token(const char* variable, const char* usual) {
    const char* given = std::getenv(variable);
    return given ? given : usual;
}

// Finds a piece of a page in a time that grows with the page alone, whatever a stranger has
// written.
class Finder {
  public:
    explicit Finder(string_view pattern, Letters letters = Letters::Exact)
        : engine_(compile_linear(pattern, letters).value()) {}

    // What the pattern's group takes; nothing when it doesn't match.
    std::optional<string_view> find(string_view page) const {
        std::array<string_view, 2> groups;
        if (!engine_->search(page, 0, groups).value_or(false)) return {};
        return groups[1];
    }
    bool matches(string_view page) const { return find(page).has_value(); }

  private:
    std::shared_ptr<const RegexEngine> engine_;
};

// A text in JSON, wherever it stands.
Finder member(string_view name) {
    return Finder(fmt::format(R"re("{}"\s*:\s*"([^"]+)")re", name));
}

std::string region_in(const WebAnswer& answer, const Finder& finder) {
    return read_region(finder.find(answer.body).value_or(""));
}

// Phrases in lower case.
bool says(const WebAnswer& answer, std::initializer_list<string_view> phrases) {
    const std::string body = to_lower(answer.body);
    return std::ranges::any_of(phrases, [&](string_view phrase) { return body.contains(phrase); });
}

ServiceStatus status_of(uint16_t code) {
    if (code / 100 == 2) return Available;
    return code == 401 || code == 403 || code == 429 || code == 451 ? Restricted : Unavailable;
}

// What every answer tells.
ServiceResult begin(const WebAnswer& answer) {
    ServiceResult result{.chain = answer.chain, .time = answer.time};
    if (answer.outcome == WebAnswer::Outcome::TimedOut) result.status = TimedOut;
    return result;
}

// Judges the answer to one question, if there is any: pages may be long.
Task<ServiceResult> ask_once(const AskWeb* ask, WebQuestion question,
                             void (*judge)(const WebAnswer&, ServiceResult&)) {
    WebAnswer answer = co_await (*ask)(std::move(question));
    if (!answer.has_come()) co_return begin(answer);
    co_return co_await run_heavy([answer = std::move(answer), judge] {
        ServiceResult result = begin(answer);
        judge(answer, result);
        return result;
    });
}

void judge_code(const WebAnswer& answer, ServiceResult& result) {
    result.status = status_of(answer.status);
}

void judge_youtube(const WebAnswer& answer, ServiceResult& result) {
    static const Finder kRegions[] = {
        Finder(R"re(id=["']country-code["'][^>]*>\s*([A-Za-z]{2,3})\s*<)re", Letters::AnyCase),
        Finder(R"re("GL"\s*:\s*"([A-Za-z]{2})")re"),
        Finder(R"re("countryCode"\s*:\s*"([A-Za-z]{2})")re"),
        Finder(R"re("country_code"\s*:\s*"([A-Za-z]{2})")re"),
    };
    for (const Finder& region : kRegions)
        if (const auto told = region.find(answer.body)) {
            result.region = read_region(*told);
            break;
        }
    const bool is_refused = says(answer, {"youtube premium is not available in your country",
                                          "premium is not available in your country",
                                          "premium is not available in your region"});
    result.status = is_refused ? UnsupportedRegion : status_of(answer.status);
}

// Pages that tell what a network of edge servers knows of their visitor, in lines such as "loc=DE".
string_view find_line(string_view page, string_view name) {
    for (string_view line : Split(page, '\n'))
        if (line.starts_with(name)) return trim(line.substr(name.size()));
    return "";
}

void read_trace(const WebAnswer& answer, ServiceResult& result) {
    result.region = read_region(find_line(answer.body, "loc="));
    if (const auto ip = IpAddress::parse(find_line(answer.body, "ip="))) result.ip = ip->text();
}

void judge_chatgpt(const WebAnswer& answer, ServiceResult& result) {
    if (says(answer, {"you may be connected to a disallowed isp"}))
        result.status = DisallowedIsp;
    else if (says(answer, {"sorry, you have been blocked"}))
        result.status = Blocked;
    else if (says(answer, {"request is not allowed. please try again later."}))
        result.status = Available;
}

Task<ServiceResult> probe_chatgpt(const AskWeb* ask) {
    ServiceResult result =
        co_await ask_once(ask, {"https://ios.chat.openai.com/", kShort}, judge_chatgpt);
    const WebAnswer trace = co_await (*ask)({"https://chatgpt.com/cdn-cgi/trace", kShort});
    if (trace.has_come()) read_trace(trace, result);
    const WebAnswer terms =
        co_await (*ask)({"https://api.openai.com/compliance/cookie_requirements", kShort});
    if (terms.has_come() && says(terms, {"unsupported_country"})) result.status = UnsupportedRegion;
    co_return result;
}

void judge_claude(const WebAnswer& answer, ServiceResult& result) {
    read_trace(answer, result);
    if (result.region.empty()) return;
    const bool is_refused =
        is_one_of(result.region, {"AF", "BY", "CN", "CU", "HK", "IR", "KP", "MO", "RU", "SY"});
    result.status = is_refused ? UnsupportedRegion : Available;
}

// The three letters that the app's page has for its visitor's country.
string_view gemini_country(string_view page) {
    constexpr string_view kMark = ",2,1,200,\"";
    const size_t mark = page.find(kMark);
    return mark == page.npos ? "" : page.substr(mark + kMark.size(), 3);
}

void judge_gemini(const WebAnswer& answer, ServiceResult& result) {
    const string_view country = gemini_country(answer.body);
    const auto is_capital = [](char c) { return c >= 'A' && c <= 'Z'; };
    if (country.size() != 3 || !std::ranges::all_of(country, is_capital)) return;
    result.region = read_region(country);
    const bool is_refused = is_one_of(country, {"CHN", "RUS", "BLR", "CUB", "IRN", "PRK", "SYR"});
    result.status = is_refused ? UnsupportedRegion : Available;
}

void judge_speed_test(const WebAnswer& answer, ServiceResult& result) {
    if (answer.status == 403) {
        result.status = Blocked;
        return;
    }
    const auto page = json::read<json::Value>(answer.body);
    const auto* targets = page ? page->find<json::Value::Array>("targets") : nullptr;
    const auto* place = targets && !targets->empty() ? targets->front().find("location") : nullptr;
    const auto* country = place ? place->find<std::string>("country") : nullptr;
    if (!country) return;
    result.region = read_region(*country);
    result.status = Available;
}

ServiceStatus judge_titles(uint16_t a, uint16_t b) {
    if (a == 403) return UnsupportedRegion;
    if (a == 404 && b == 404) return OriginalsOnly;
    if (b == 403) return UnsupportedRegion;
    if (a == 200 || a == 301 || b == 200 || b == 301) return Available;
    return status_of(a);
}

// Visitors are sent on to a page in their language: "https://host/de-en/title/1".
std::string region_in_redirect(const WebAnswer& answer) {
    int nth = 0;
    for (string_view step : Split(answer.headers.find("location").value_or(""), '/'))
        if (nth++ == 3) return read_region(step.substr(0, step.find('-')));
    return "";
}

Task<ServiceResult> probe_netflix(const AskWeb* ask) {
    const std::string token =
        access_token("TORVALE_NETFLIX_TOKEN", "QwErTyUiOpAsDfGhJkLzXcVbNmPlOkIj");
    ServiceResult result = co_await ask_once(
        ask,
        {"https://api.fast.com/netflix/speedtest/v2?https=true&token=" + token + "&urlCount=5",
         kShort},
        judge_speed_test);
    if (result.status == Available || result.status == Blocked) co_return result;

    const std::string title = "https://www.netflix.com/title/";
    const WebAnswer a = co_await (*ask)({title + "81280792"});
    const WebAnswer b = co_await (*ask)({title + "70143836"});
    if (!a.has_come() || !b.has_come()) co_return begin(a.has_come() ? b : a);
    result = begin(a);
    result.status = judge_titles(a.status, b.status);
    if (result.status == Available)
        result.region = region_in_redirect(
            co_await (*ask)({.url = title + "80018499", .follows_redirects = false}));
    co_return result;
}

std::string disney_renewal(string_view token) {
    json::Value body;
    body["query"].data = std::string(
        "mutation refreshToken($input: RefreshTokenInput!) { refreshToken(refreshToken: $input) "
        "{ activeSession { sessionId } } }");
    body["variables"]["input"]["refreshToken"].data = std::string(token);
    return json::write(body);
}

Task<ServiceResult> probe_disney(const AskWeb* ask) {
    const std::string token = access_token("TORVALE_DISNEY_TOKEN", "");
    if (token.empty()) co_return ServiceResult();
    const auto post = [&](string_view path, const char* type, std::string body) {
        return (*ask)({.url = fmt::format("https://disney.api.edge.bamgrid.com/{}", path),
                       .most = kShort,
                       .method = "POST",
                       .headers = {{"Authorization", "Bearer " + token}, {"Content-Type", type}},
                       .body = std::move(body)});
    };
    const WebAnswer device = co_await post(
        "devices", "application/json; charset=UTF-8",
        R"({"deviceFamily":"browser","applicationRuntime":"chrome","deviceProfile":"windows",)"
        R"("attributes":{}})");
    ServiceResult result = begin(device);
    if (device.status == 403) result.status = Blocked;
    static const Finder kAssertion = member("assertion");
    const auto assertion = kAssertion.find(device.body);
    if (result.status != Failed || !assertion) co_return result;

    const WebAnswer exchange = co_await post(
        "token", "application/x-www-form-urlencoded",
        "grant_type=urn:ietf:params:oauth:grant-type:token-exchange&latitude=0&longitude=0"
        "&platform=browser&subject_token=" +
            percent_encode_query(*assertion) +
            "&subject_token_type=urn:bamtech:params:oauth:token-type:device");
    if (!exchange.has_come()) co_return begin(exchange);
    if (exchange.body.contains("forbidden-location") || exchange.body.contains("403 ERROR"))
        result.status = Blocked;
    static const Finder kRenewal = member("refresh_token");
    const auto renewal = kRenewal.find(exchange.body);
    if (result.status != Failed || !renewal) co_return result;

    const WebAnswer session =
        co_await post("graph/v1/device/graphql", "application/json", disney_renewal(*renewal));
    if (!session.has_come() || session.body.empty() || session.status > 399) co_return result;
    static const Finder kCountry = member("countryCode");
    static const Finder kSupported(R"re("inSupportedLocation"\s*:\s*(false|true))re");
    result.region = region_in(session, kCountry);
    const string_view is_supported = kSupported.find(session.body).value_or("");
    if (result.region.empty())
        result.status = Unavailable;
    else if (!is_supported.empty())
        result.status = is_supported == "true" ? Available : ComingSoon;
    co_return result;
}

const Finder& prime_region() {
    static const Finder kRegion(R"re("currentTerritory":"([^"]+)")re");
    return kRegion;
}

bool is_prime_restricted(string_view page) {
    return page.contains("isServiceRestricted");
}

void judge_prime(const WebAnswer& answer, ServiceResult& result) {
    if (is_prime_restricted(answer.body)) {
        result.status = UnsupportedRegion;
    } else if (prime_region().matches(answer.body)) {
        result.region = region_in(answer, prime_region());
        result.status = Available;
    }
}

void judge_spotify(const WebAnswer& answer, ServiceResult& result) {
    static const Finder kCountry = member("countryCode");
    const string_view path = string_view(answer.path).substr(0, answer.path.find('?'));
    const string_view first = trim(path, "/").substr(0, trim(path, "/").find('/'));
    result.region = first.empty() || first == "api" ? region_in(answer, kCountry)
                                                    : read_region(first.substr(0, first.find('-')));
    const bool is_refused =
        answer.status == 403 || answer.status == 451 ||
        (answer.status / 100 == 2 && says(answer, {"not available in your country"}));
    result.status = is_refused ? UnsupportedRegion : status_of(answer.status);
}

const Finder& tiktok_region() {
    static const Finder kRegion(
        R"re("webapp\.app-context"\s*:\s*\{[^{}]*?"region"\s*:\s*"([^"]*)")re");
    return kRegion;
}

void judge_tiktok(const WebAnswer& answer, ServiceResult& result) {
    result.region = region_in(answer, tiktok_region());
    const bool is_page = answer.status / 100 == 2;
    const bool is_refused =
        answer.status == 403 || answer.status == 451 ||
        (is_page && says(answer, {"access denied", "not available in your region",
                                  "tiktok is not available"}));
    if (is_page || is_refused) result.status = is_refused ? UnsupportedRegion : Available;
}

void judge_discord(const WebAnswer& answer, ServiceResult& result) {
    static const Finder kCountry = member("country_code");
    result.status = status_of(answer.status);
    if (result.status == Available) result.region = region_in(answer, kCountry);
}

void judge_bilibili(const WebAnswer& answer, ServiceResult& result) {
    static const Finder kCode(R"re(^\s*\{\s*"code"\s*:\s*(-?\d+))re");
    const string_view code = kCode.find(answer.body).value_or("");
    if (code == "0") result.status = Available;
    if (code == "-10403") result.status = UnsupportedRegion;
}

// One film that is shown in China alone, and one for its neighbours too.
Task<ServiceResult> probe_bilibili(const AskWeb* ask) {
    const std::string player = "https://api.bilibili.com/pgc/player/web/playurl?avid=";
    const std::string rest = "&fourk=1&fnver=0&fnval=16&module=bangumi";
    ServiceResult result = co_await ask_once(
        ask, {player + "82846771&qn=0&type=&otype=json&ep_id=307247" + rest, kShort},
        judge_bilibili);
    if (result.status == Available) result.region = "CN";
    if (result.status != UnsupportedRegion) co_return result;
    co_return co_await ask_once(
        ask, {player + "18281381&cid=29892777&qn=0&type=&otype=json&ep_id=183799" + rest, kShort},
        judge_bilibili);
}

constexpr ProbedService kServices[] = {
    {"google",
     [](const AskWeb* ask) {
         return ask_once(ask, {"https://www.google.com/generate_204"}, judge_code);
     }},
    {"github",
     [](const AskWeb* ask) { return ask_once(ask, {"https://github.com/"}, judge_code); }},
    {"youtube",
     [](const AskWeb* ask) {
         return ask_once(ask, {"https://www.youtube.com/premium?hl=en", kPage}, judge_youtube);
     }},
    {"chatgpt", probe_chatgpt},
    {"claude",
     [](const AskWeb* ask) {
         return ask_once(ask, {"https://claude.ai/cdn-cgi/trace", kShort}, judge_claude);
     }},
    {"gemini",
     [](const AskWeb* ask) {
         return ask_once(ask,
                         {"https://gemini.google.com", kLongPage,
                          [](string_view page) { return gemini_country(page).size() == 3; }},
                         judge_gemini);
     }},
    {"netflix", probe_netflix},
    {"disney-plus", probe_disney},
    {"prime-video",
     [](const AskWeb* ask) {
         return ask_once(ask,
                         {"https://www.primevideo.com", kLongPage,
                          [](string_view page) {
                              return is_prime_restricted(page) || prime_region().matches(page);
                          }},
                         judge_prime);
     }},
    {"spotify",
     [](const AskWeb* ask) {
         return ask_once(ask,
                         {"https://www.spotify.com/api/content/v1/country-selector"
                          "?platform=web&format=json",
                          kShort},
                         judge_spotify);
     }},
    {"tiktok",
     [](const AskWeb* ask) {
         return ask_once(ask,
                         {"https://www.tiktok.com/", kLongPage,
                          [](string_view page) { return tiktok_region().matches(page); }},
                         judge_tiktok);
     }},
    {"discord",
     [](const AskWeb* ask) {
         return ask_once(ask, {"https://discord.com/api/v9/auth/location-metadata", kShort},
                         judge_discord);
     }},
    {"bilibili", probe_bilibili},
};

}  // namespace

std::span<const ProbedService> probed_services() {
    return kServices;
}

}  // namespace torvale
