/*
 * Finds the account service's addresses and puts requests to them. `ask` tries the addresses one
 * after another, beginning with the one that answered last, which the preferences keep. An answer
 * that counts, even a refusal, ends the round; silence leads to the next address, unless the
 * request may have been carried out and must not be repeated. Errors carry a `ServiceRefusal` or a
 * `NoAnswer` as their cause, from which callers can tell what happened.
 */
#include "account/service.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>

#include "async/runtime.h"
#include "base/number.h"
#include "base/text.h"
#include "json/json.h"
#include "platform/files.h"
#include "settings/service.h"
#include "texts/text.h"
#include "web/url.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

Error refusal_in(const WebReply& reply, json::Value answer, std::string request) {
    const auto refusal = std::make_shared<ServiceRefusal>();
    refusal->request = std::move(request);
    refusal->status = reply.status;
    // Points into `answer`, so it has to be copied before `answer` is moved away below. Without a
    // code the status stands in: 502 gives "HTTP_502".
    const auto* code = answer.find<std::string>("code");
    refusal->code = code && !code->empty() ? *code : fmt::format("HTTP_{}", reply.status);
    if (answer.as<json::Value::Object>()) refusal->details = std::move(answer);
    if (const auto wait = reply.headers.find("retry-after"))
        if (const auto seconds = parse_number<uint32_t>(*wait))
            refusal->retry_after = std::chrono::seconds(*seconds);
    return {
        reply.status == 401 || reply.status == 403 ? ErrorKind::PermissionDenied : ErrorKind::Other,
        refusal};
}

}  // namespace

std::vector<std::string> ServiceAddresses::read_list(std::string_view list) {
    std::vector<std::string> addresses;
    for (const std::string_view address : Split(list, ',')) {
        const auto url = Url::parse(trim(address));
        // `ask` appends the path as text, so a query or fragment here would swallow it.
        if (!url || !url->is_private() || url->has_login || !url->query.empty() ||
            !url->fragment.empty())
            continue;
        addresses.push_back(url->text);
        if (addresses.back().ends_with('/')) addresses.back().pop_back();
    }
    return addresses;
}

ServiceAddresses ServiceAddresses::find() {
    const char* other = std::getenv("QUILLMONT_SERVICE");
    // A list without a usable address counts like no list: the built-in addresses are taken and
    // QUILLMONT_AUTHORITY isn't looked at.
    if (auto apis = read_list(other ? other : ""); !apis.empty()) {
        const char* authority = std::getenv("QUILLMONT_AUTHORITY");
        return {.apis = apis,
                .web = apis.front(),
                .authority = authority ? read_file(authority, 1 << 20).value_or("") : ""};
    }
    return {.apis = read_list(kServiceApi), .web = std::string(kServiceWeb)};
}

std::string ServiceRefusal::text() const {
    return fmt::format("{} -> {} {}", request, status, escape_controls(code));
}

std::string NoAnswer::text() const {
    return request + (may_have_arrived ? ": no answer" : ": can't reach the service");
}

Service::Service(std::vector<std::string> apis, PreferencesFile* preferences, Fetch fetch)
    : apis_(std::move(apis)), preferences_(*preferences), fetch_(std::move(fetch)) {}

Task<Result<json::Value>> Service::ask(ServiceRequest request) {
    const std::string name = request.method + " " + request.path;
    const bool may_repeat = request.may_repeat || is_one_of(request.method, {"GET", "DELETE"});
    WebRequest sent{.method = request.method, .limit = 50s, .answer_limit = 20s};
    sent.headers.add("Accept-Language", code_of(*language));
    sent.headers.add("Accept", "application/json");
    if (!request.token.empty()) sent.headers.add("Authorization", "Bearer " + request.token);
    if (request.body) sent.body = json::write(*request.body);

    std::vector<std::string> apis = apis_;
    // Moves the one that answered last to the front and keeps the others in order: a, b, c becomes
    // c, a, b if that was c.
    if (const auto last = std::ranges::find(apis, preferences_.current->last_api);
        last != apis.end())
        std::rotate(apis.begin(), last, last + 1);
    bool may_have_arrived = false, was_untrusted = false;
    for (const std::string& api : apis) {
        sent.url = api + request.path;
        auto reply = co_await fetch_(sent);
        if (!reply) {
            // Unless the cause is `NotSent`, the service may have acted on the request, so a POST
            // that isn't marked as repeatable stops here rather than being carried out twice.
            may_have_arrived = !reply.error().find<NotSent>();
            was_untrusted |= reply.error().find<NotTrusted>() != nullptr;
            if (may_have_arrived && !may_repeat) break;
            continue;
        }
        const auto answer = co_await run_blocking(
            [body = std::move(reply->body)] { return json::read<json::Value>(body); });
        const bool is_done = reply->status / 100 == 2;
        // A GET's success has to be JSON, else it isn't taken for the service's and the next
        // address is asked. Other methods may succeed with an empty body, which gives null.
        if (is_done && !answer && request.method == "GET") {  // a page of a hotel's network, say
            may_have_arrived = true;
            continue;
        }
        // Comes before success and refusal part ways, so an address that refuses is remembered as
        // well.
        preferences_.current.update([&](Preferences& now) { now.last_api = api; });
        if (is_done) co_return answer.value_or(json::Value());
        co_return fail(refusal_in(*reply, answer.value_or(json::Value()), name));
    }
    const auto silence = std::make_shared<NoAnswer>();
    silence->request = name;
    silence->may_have_arrived = may_have_arrived;
    silence->was_untrusted = was_untrusted;
    co_return fail({ErrorKind::NotConnected, silence});
}

}  // namespace torvale
