#include "mitm/scripts/texts.h"

#include <chrono>
#include <map>
#include <unordered_map>
#include <utility>
#include <vector>

#include "base/clock.h"
#include "base/random.h"
#include "http/url.h"
#include "json/json.h"
#include "mitm/rules/script_line.h"
#include "yaml/json.h"

namespace torvale::mitm {
namespace {

using Values = std::vector<std::string>;

// A name and its values; a list of them may have the same name again.
struct NamedValues {
    std::string name;
    Values values;
};

void read_json(json::Reader& reader, NamedValues& field) {
    reader.begin_array();
    if (!reader.next_item()) return reader.refuse("a name");
    field.name = reader.string();
    if (!reader.next_item()) return reader.refuse("its values");
    json::read_json(reader, field.values);
    if (reader.next_item()) reader.refuse("the end");
}

void write_json(json::Writer& writer, const NamedValues& field) {
    writer.begin_array();
    writer.string(field.name);
    json::write_json(writer, field.values);
    writer.end_array();
}

http::Headers join(const std::vector<NamedValues>& fields) {
    std::unordered_map<std::string, size_t> places;  // of names, in their order
    std::vector<std::pair<std::string, std::vector<const Values*>>> joined;
    for (const NamedValues& field : fields) {
        const std::string name = http::canonical_name(field.name);
        const auto [place, is_new] = places.emplace(name, joined.size());
        if (is_new) joined.emplace_back(name, std::vector<const Values*>());
        joined[place->second].second.push_back(&field.values);
    }
    http::Headers headers;
    for (const auto& [name, lists] : joined)
        for (const Values* values : lists)
            for (const std::string& value : *values)
                headers.add(name, value);
    return headers;
}

std::optional<http::Headers> join(const std::optional<std::vector<NamedValues>>& fields) {
    if (!fields) return {};
    return join(*fields);
}

std::map<std::string, Values> split(const http::Headers& headers) {
    std::map<std::string, Values> fields;
    for (const auto [name, value] : headers)
        fields[http::canonical_name(name)].emplace_back(value);
    return fields;
}

uint16_t status_of(const std::optional<int64_t>& status) {
    return status && *status >= 0 && *status <= UINT16_MAX ? uint16_t(*status) : 0;
}

struct GivenAnswer {
    std::optional<int64_t> status;
    std::optional<std::vector<NamedValues>> header;

    void describe(json::Record& record) {
        record("status", status);
        record("header", header);
    }
};

struct GivenResult {
    std::optional<std::string> url;
    std::optional<int64_t> status;
    std::optional<std::vector<NamedValues>> header;
    std::optional<std::vector<NamedValues>> trailers;
    std::optional<GivenAnswer> response;
    std::optional<bool> abort;
    std::optional<std::string> value;

    void describe(json::Record& record) {
        record("url", url);
        record("status", status);
        record("header", header);
        record("trailers", trailers);
        record("response", response);
        record("abort", abort);
        record("value", value);
    }
};

struct GivenRequest {
    std::string method;
    std::string url;
    std::vector<NamedValues> headers;
    std::optional<double> timeout;
    bool redirect = true;
    std::optional<bool> binary;
    bool insecure = false;

    void describe(json::Record& record) {
        record("method", method);
        record("url", url);
        record("headers", headers);
        record("timeout", timeout);
        record("redirect", redirect);
        record("binary", binary);
        record("insecure", insecure);
    }
};

struct Answered {
    uint16_t status = 0;
    std::vector<NamedValues> headers;

    void describe(json::Record& record) {
        record("status", status);
        record("headers", headers);
    }
};

struct Unanswered {
    std::string error;

    void describe(json::Record& record) { record("error", error); }
};

// Writes objects member by member.
class Members {
  public:
    explicit Members(json::Writer& writer) : writer_(writer) { writer_.begin_object(); }
    ~Members() { writer_.end_object(); }

    template <class T>
    void add(std::string_view name, const T& value) {
        writer_.key(name);
        using json::write_json;
        write_json(writer_, value);
    }

  private:
    json::Writer& writer_;
};

void write_request(json::Writer& writer, const ScriptCall::Request& request) {
    Members members(writer);
    members.add("id", request.id);
    members.add("url", request.url);
    members.add("method", request.method);
    members.add("headers", split(request.headers));
    if (const auto url = http::Url::parse(request.url)) {
        members.add("scheme", url->tls ? "https" : "http");
        members.add("path", url->path);
    }
}

void write_response(json::Writer& writer, const ScriptCall::Response& response) {
    Members members(writer);
    members.add("status", response.status);
    members.add("headers", split(response.headers));
    if (response.trailers) members.add("trailers", split(*response.trailers));
}

}  // namespace

std::string describe_call(const Script& rule, const ScriptCall& call, bool is_other) {
    const auto now = std::chrono::duration<double>(Clock::wall().time_since_epoch());
    std::string text;
    json::Writer writer(text);
    {
        Members members(writer);
        members.add("name", rule.name);
        members.add("kind", kScriptKinds[size_t(rule.kind)]);
        members.add("binary", rule.binary_body && !is_other);
        members.add("body_bytes", is_other);
        members.add("full", rule.full_headers);
        members.add("system", "Windows");  // by which scripts choose what to do
        members.add("started", now.count());
        members.add("session", random_text(8, "0123456789abcdef"));
        members.add("cronexp", rule.cron);
        members.add("trigger", call.trigger);
        if (!call.event.empty()) members.add("event", call.event);
        if (rule.argument) members.add("argument", *rule.argument);
        if (!call.rule.empty()) members.add("rule", json::Raw{call.rule});
        if (!call.domain.empty()) members.add("domain", call.domain);
        if (call.request) {
            writer.key("request");
            write_request(writer, *call.request);
        }
        if (call.response) {
            writer.key("response");
            write_response(writer, *call.response);
        }
    }
    return text;
}

Result<ScriptOutcome> read_outcome(std::string_view text) {
    auto given = json::read<GivenResult>(text);
    if (!given) return fail(ErrorKind::InvalidData, "the script's result is unreadable");
    ScriptOutcome outcome{.aborts = given->abort.value_or(false),
                          .url = std::move(given->url),
                          .status = status_of(given->status),
                          .headers = join(given->header),
                          .trailers = join(given->trailers),
                          .value = std::move(given->value).value_or("")};
    if (outcome.url == "") outcome.url.reset();
    if (given->response)
        outcome.answer = {status_of(given->response->status), join(given->response->header)};
    return outcome;
}

Result<AskedRequest> read_request(std::string_view text) {
    GivenRequest given = TRY(json::read<GivenRequest>(text));
    return AskedRequest{.request = {.method = std::move(given.method),
                                    .url = std::move(given.url),
                                    .headers = join(given.headers),
                                    .timeout = given.timeout,
                                    .follows_redirects = given.redirect,
                                    .skips_verification = given.insecure},
                        .wants_bytes = given.binary.value_or(false)};
}

std::string describe_answer(const Result<ScriptAnswer>& answer) {
    if (!answer) return json::write(Unanswered{answer.error().text()});
    Answered answered{.status = answer->status};
    for (auto& [name, values] : split(answer->headers))
        answered.headers.push_back({name, std::move(values)});
    return json::write(answered);
}

}  // namespace torvale::mitm
