/*
 * Defines the JSON shape of the calls that list, query and open captured exchanges and fetch their
 * bodies. Each record has one describe, which names its members to a json::Record for reading as
 * well as writing, so a name or an emptiness rule changed there changes in both directions.
 * MitmExchangeSummary is the common core: the list and the query answer hold it, and the detail
 * puts its members among its own. Its id leads from a summary to the calls for the detail or a
 * body. The types at the end tie a method name to its params and result.
 */
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "ipc/method.h"
#include "json/json.h"

// The records of the methods about captured requests and their answers. Times are milliseconds
// since 1970, durations milliseconds and sizes bytes.
namespace torvale::ipc {

enum class MitmStatusClass : uint8_t {
    Informational,
    Success,
    Redirection,
    ClientError,
    ServerError,
    Failed,
    Pending
};
// The words go by position: ServerError has the value 4, and index 4 holds "5xx". A word has to be
// added, moved or removed together with its enumerator. As the size is spelled out, one word too
// many doesn't compile, but one too few leaves an empty last word.
constexpr std::array<std::string_view, 7> words(MitmStatusClass) {
    return {"1xx", "2xx", "3xx", "4xx", "5xx", "failed", "pending"};
}

enum class MitmContentKind : uint8_t { Json, Html, Script, Css, Image, Font, Media, Text, Other };
// The parameter has no name because its value isn't used; its type alone picks the overload.
constexpr std::array<std::string_view, 9> words(MitmContentKind) {
    return {"json", "html", "script", "css", "image", "font", "media", "text", "other"};
}

// How the core has answered in the server's place.
enum class MitmAnswerKind : uint8_t { Reject, Redirect, MapLocal, Script };
// "map-local" is at index 2 here but at index 1 in the words of MitmResourceKind, so a value of
// one enum can't be cast to the other.
constexpr std::array<std::string_view, 4> words(MitmAnswerKind) {
    return {"reject", "redirect", "map-local", "script"};
}

struct MitmApp {
    std::string process;
    std::string process_path;
    // Optional because 0 is a real user id, root on Unix systems, and can't stand for an unknown
    // one.
    std::optional<uint32_t> uid;

    void describe(json::Record& record) {
        record("process", process);
        record.unless_empty("process-path", process_path);
        record("uid", uid);
    }
};

struct MitmExchangeSummary {
    uint64_t id = 0;
    std::string start;  // RFC 3339
    bool pending = false;
    int64_t duration = 0;  // so far, while it is pending
    std::string method;
    std::string url;
    int32_t status = 0;
    int64_t request_size = 0;
    int64_t response_size = 0;
    std::string error;
    std::string host;
    std::string path;
    std::string content_type;
    // Pending is the last enumerator, not the zero one, so a record nobody has filled says
    // "pending" rather than "1xx".
    MitmStatusClass status_class = MitmStatusClass::Pending;
    MitmContentKind kind = MitmContentKind::Other;
    bool rewritten = false;
    std::vector<std::string> action_kinds;
    // Absent when the core hasn't answered in the server's place, which is why the enum needs no
    // word for that case.
    std::optional<MitmAnswerKind> answer;
    std::optional<uint64_t> connection_id;
    std::optional<MitmApp> app;

    // What unless_empty leaves out comes back as the member's default, so members written that way
    // must default to their empty value. If pending defaulted to true, a false would be left out
    // and read back as true.
    void describe(json::Record& record) {
        record("id", id);
        record("start", start);
        record.unless_empty("pending", pending);
        record("duration", duration);
        record("method", method);
        record("url", url);
        record("status", status);
        record("request-size", request_size);
        record("response-size", response_size);
        record.unless_empty("error", error);
        record("host", host);
        record("path", path);
        record.unless_empty("content-type", content_type);
        record("status-class", status_class);
        record("kind", kind);
        record.unless_empty("rewritten", rewritten);
        record.unless_empty("action-kinds", action_kinds);
        record("answer", answer);
        record("connection-id", connection_id);
        record("app", app);
    }
};

struct MitmExchangesParams {
    uint64_t connection = 0;

    void describe(json::Record& record) { record("connection", connection); }
};

struct MitmExchangeList {
    bool capturing = false;
    std::optional<std::string> since;  // RFC 3339; while capturing
    std::vector<MitmExchangeSummary> exchanges;
    bool closed = false;  // the connection

    void describe(json::Record& record) {
        record("capturing", capturing);
        record("since", since);
        record("exchanges", exchanges);
        record("closed", closed);
    }
};

struct MitmExchangesResult {
    MitmExchangeList result;

    // The list sits one level down, under "result", whereas the members of MitmQueryAnswer stand
    // at the top of their answer.
    void describe(json::Record& record) { record("result", result); }
};

// What is empty or absent doesn't filter.
struct MitmFilter {
    std::vector<MitmStatusClass> statuses;
    std::vector<std::string> methods;
    std::vector<MitmContentKind> kinds;
    std::vector<std::string> hosts;
    std::vector<std::string> apps;
    // Has three states: absent takes both sorts, true only the rewritten exchanges and false only
    // the others. A plain bool couldn't tell the first from the last.
    std::optional<bool> rewritten;
    std::optional<int64_t> slow_ms;
    std::optional<std::string> text;
    std::optional<int64_t> from;
    std::optional<int64_t> to;

    void describe(json::Record& record) {
        record.unless_empty("statuses", statuses);
        record.unless_empty("methods", methods);
        record.unless_empty("kinds", kinds);
        record.unless_empty("hosts", hosts);
        record.unless_empty("apps", apps);
        record("rewritten", rewritten);
        // The query params use camel case here and in "rateFrom", while the answers use hyphens,
        // as in "median-duration". Making them uniform on one side only breaks the exchange with
        // the other.
        record("slowMs", slow_ms);
        record("text", text);
        record("from", from);
        record("to", to);
    }
};

struct MitmQueryParams {
    std::optional<MitmFilter> filter;
    std::optional<int64_t> before;  // the `next` of the page before
    std::optional<uint32_t> limit;
    // A number, unlike `since` in MitmExchangeList and MitmQueryAnswer, which is text under the
    // same name.
    std::optional<uint64_t> since;  // the `version` of the last answer
    bool facets = false;
    std::optional<int64_t> rate_from;

    void describe(json::Record& record) {
        record("filter", filter);
        record("before", before);
        record("limit", limit);
        record("since", since);
        record.unless_empty("facets", facets);
        record("rateFrom", rate_from);
    }
};

// Keys are text even where an enum exists. A std::map iterates by key and not by count, so whoever
// shows the largest first has to sort.
struct MitmFacets {
    using Counts = std::map<std::string, uint64_t>;

    Counts status;
    Counts method;
    Counts kind;
    Counts app;

    void describe(json::Record& record) {
        record("status", status);
        record("method", method);
        record("kind", kind);
        record("app", app);
    }
};

struct MitmRateBucket {
    int64_t t = 0;  // a whole second
    uint64_t requests = 0;
    uint64_t errors = 0;

    void describe(json::Record& record) {
        record("t", t);
        record("requests", requests);
        record("errors", errors);
    }
};

struct MitmQueryAnswer {
    bool capturing = false;
    std::optional<std::string> since;
    uint64_t version = 0;
    uint64_t oldest = 0;
    uint64_t held = 0;
    uint64_t matched = 0;
    std::vector<MitmExchangeSummary> exchanges;  // newest first
    std::optional<uint64_t> next;
    std::vector<uint64_t> unmatched;  // new ones that the filter leaves out
    std::optional<MitmFacets> facets;
    // Absent means no rate at all, an empty vector a rate without buckets. For `unmatched` there
    // is no such difference, because an empty list is left out.
    std::optional<std::vector<MitmRateBucket>> rate;
    std::optional<int64_t> median_duration;

    void describe(json::Record& record) {
        record("capturing", capturing);
        record("since", since);
        record("version", version);
        record("oldest", oldest);
        record("held", held);
        record("matched", matched);
        record("exchanges", exchanges);
        record("next", next);
        record.unless_empty("unmatched", unmatched);
        record("facets", facets);
        record("rate", rate);
        record("median-duration", median_duration);
    }
};

struct MitmAction {
    std::string kind;
    std::string phase;
    std::string detail;
    std::string module;

    void describe(json::Record& record) {
        record("kind", kind);
        record.unless_empty("phase", phase);
        record.unless_empty("detail", detail);
        record.unless_empty("module", module);
    }
};

struct MitmRouteNote {
    std::string rule;
    std::string rule_payload;
    std::vector<std::string> chains;

    void describe(json::Record& record) {
        record.unless_empty("rule", rule);
        record.unless_empty("rule-payload", rule_payload);
        record("chains", chains);
    }
};

struct MitmExchangeDetail {
    using Headers = std::map<std::string, std::vector<std::string>>;

    MitmExchangeSummary summary;
    std::string connection;
    std::string original_url;
    std::string proto;
    std::string reason;
    uint64_t ttfb = 0;
    Headers request_header;
    std::optional<Headers> response_header;
    std::vector<MitmAction> actions;
    std::optional<MitmRouteNote> route;

    void describe(json::Record& record) {
        // Puts the summary's members straight into this object instead of under a name of their
        // own. The names below must therefore differ from the summary's: "connection" is free
        // because the summary has "connection-id", while "error" or "kind" would clash.
        summary.describe(record);
        record.unless_empty("connection", connection);
        record.unless_empty("original-url", original_url);
        record("proto", proto);
        record.unless_empty("reason", reason);
        record("ttfb", ttfb);
        record("request-header", request_header);
        // Keeps two cases apart: null when there are no response headers to tell of, and an empty
        // object for a response that came without headers.
        record.or_null("response-header", response_header);
        record("actions", actions);
        record("route", route);
    }
};

struct MitmExchangeParams {
    uint64_t id = 0;

    void describe(json::Record& record) { record("id", id); }
};

struct MitmExchangeResult {
    std::optional<MitmExchangeDetail> result;  // absent: it is no longer held

    // A null here is a regular answer and not a failed call, since a caller may hold an id longer
    // than the exchange is kept.
    void describe(json::Record& record) { record.or_null("result", result); }
};

struct MitmBodyParams {
    uint64_t id = 0;
    bool response = false;

    void describe(json::Record& record) {
        record("id", id);
        // Whoever wants the body of the request can leave this out, as false is the default.
        record.unless_empty("response", response);
    }
};

struct MitmBodyContent {
    // Its length isn't that of the body: base64 turns 3 bytes into 4 characters, so a body of 300
    // bytes takes 400 here.
    std::string data;  // in base64
    bool truncated = false;
    // When set, undoing the base64 gives bytes that are still encoded this way, so a reader
    // decodes twice, base64 first.
    std::string encoding;  // that it still has

    void describe(json::Record& record) {
        record("data", data);
        record.unless_empty("truncated", truncated);
        record.unless_empty("encoding", encoding);
    }
};

struct MitmBodyResult {
    std::optional<MitmBodyContent> result;

    void describe(json::Record& record) { record.or_null("result", result); }
};

struct MitmExchanges : MitmMethod<"mitm.exchanges", MitmExchangesParams, MitmExchangesResult> {};
struct MitmQuery : MitmMethod<"mitm.query", MitmQueryParams, MitmQueryAnswer> {};
struct MitmExchange : MitmMethod<"mitm.exchange", MitmExchangeParams, MitmExchangeResult> {};
struct MitmBody : MitmMethod<"mitm.body", MitmBodyParams, MitmBodyResult> {};

}  // namespace torvale::ipc
