#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "ipc/method.h"
#include "ipc/params.h"
#include "json/json.h"

// The records of proxy.* and delay.*, and of node.ping.
namespace torvale::ipc {

struct GroupInfo {
    std::string name;
    std::string type;
    std::optional<std::string> now;
    std::optional<std::vector<std::string>> all;
    std::string test_url;
    std::optional<std::string> expected_status;
    std::optional<std::string> fixed;  // the member chosen by hand
    bool hidden = false;
    std::string icon;
    std::string empty_fallback;

    void describe(json::Record& record) {
        record("name", name);
        record("type", type);
        record("now", now);
        record("all", all);
        record("testUrl", test_url);
        record("expectedStatus", expected_status);
        record("fixed", fixed);
        record("hidden", hidden);
        record("icon", icon);
        record("emptyFallback", empty_fallback);
    }
};

struct NodeInfo {
    std::string name;
    std::string type;
    std::optional<std::string> provider;

    void describe(json::Record& record) {
        record("name", name);
        record("type", type);
        record("provider", provider);
    }
};

struct ProxyListing {
    std::vector<std::string> order;
    std::vector<GroupInfo> groups;
    std::vector<NodeInfo> nodes;

    void describe(json::Record& record) {
        record("order", order);
        record("groups", groups);
        record("nodes", nodes);
    }
};

// What changed since the last listing; `order` is whole.
struct ProxyDelta {
    std::optional<std::vector<std::string>> order;
    std::vector<GroupInfo> groups;
    std::vector<NodeInfo> nodes;
    std::vector<std::string> removed;

    void describe(json::Record& record) {
        record("order", order);
        record.unless_empty("groups", groups);
        record.unless_empty("nodes", nodes);
        record.unless_empty("removed", removed);
    }
};

struct ProxySelectParams {
    std::string group;
    std::string proxy;  // empty: no longer chosen by hand

    void describe(json::Record& record) {
        record("group", group);
        record("proxy", proxy);
    }
};

struct ProxySelectResult {
    bool changed = false;
    uint64_t seq = 0;

    void describe(json::Record& record) {
        record("changed", changed);
        record("seq", seq);
    }
};

struct ProxyDefinitionParams {
    std::string name;

    void describe(json::Record& record) { record("name", name); }
};

struct ProxyDefinitionResult {
    json::Raw proxy;

    void describe(json::Record& record) { record("proxy", proxy); }
};

struct ProxyStatesParams {
    std::optional<std::vector<std::string>> names;  // all when absent

    void describe(json::Record& record) { record("names", names); }
};

struct DelayRecord {
    int64_t time = 0;    // milliseconds since 1970
    uint16_t delay = 0;  // milliseconds

    void describe(json::Record& record) {
        record("time", time);
        record("delay", delay);
    }
};

struct UrlHealth {
    std::string url;
    bool alive = false;
    std::vector<DelayRecord> history;

    void describe(json::Record& record) {
        record("url", url);
        record("alive", alive);
        record("history", history);
    }
};

struct ProxyState {
    std::string name;
    bool udp = false;
    bool alive = false;
    std::vector<DelayRecord> history;
    std::vector<UrlHealth> extra;

    void describe(json::Record& record) {
        record("name", name);
        record("udp", udp);
        record("alive", alive);
        record("history", history);
        record("extra", extra);
    }
};

struct ProxyStatesResult {
    std::vector<ProxyState> proxies;

    void describe(json::Record& record) { record("proxies", proxies); }
};

struct DelayTestParams {
    std::string proxy;
    std::optional<std::string> url;
    std::optional<uint64_t> timeout;      // milliseconds
    std::optional<std::string> expected;  // HTTP status codes and ranges

    void describe(json::Record& record) {
        record("proxy", proxy);
        record("url", url);
        record("timeout", timeout);
        record("expected", expected);
    }
};

struct DelayRunParams {
    std::vector<std::string> proxies;
    std::optional<std::string> url;
    std::optional<uint64_t> timeout;
    std::optional<std::string> expected;
    std::optional<uint32_t> concurrency;
    StreamCredit credit;

    void describe(json::Record& record) {
        record("proxies", proxies);
        record("url", url);
        record("timeout", timeout);
        record("expected", expected);
        record("concurrency", concurrency);
        credit.describe(record);
    }
};

// What stands for a delay where there is none.
inline constexpr int32_t kDelayTimedOut = -1;
inline constexpr int32_t kDelayFailed = -2;

struct DelayResult {
    std::string name;
    std::string url;
    int32_t value = 0;  // milliseconds

    void describe(json::Record& record) {
        record("name", name);
        record("url", url);
        record("value", value);
    }
};

struct DelayFinished {
    DelayResult result;

    void describe(json::Record& record) {
        record.constant("type", "result");
        result.describe(record);
    }
};

struct DelayRunDone {
    void describe(json::Record& record) { record.constant("type", "done"); }
};

using DelayRunEvent = std::variant<DelayFinished, DelayRunDone>;

struct NodePingParams {
    std::string host;
    std::optional<uint8_t> count;
    std::optional<uint64_t> timeout;

    void describe(json::Record& record) {
        record("host", host);
        record("count", count);
        record("timeout", timeout);
    }
};

struct NodePingResult {
    int32_t delay = 0;  // milliseconds

    void describe(json::Record& record) { record("delay", delay); }
};

struct ProxyGroups : RequestMethod<"proxy.groups", Nothing, ProxyListing> {};
struct ProxyWatch
    : StreamMethod<"proxy.watch", StreamClass::Latest, StreamCredit, ProxyDelta, ProxyListing> {};
struct ProxySelect : RequestMethod<"proxy.select", ProxySelectParams, ProxySelectResult> {};
struct ProxyDefinition
    : RequestMethod<"proxy.definition", ProxyDefinitionParams, ProxyDefinitionResult> {};
struct ProxyStates : RequestMethod<"proxy.states", ProxyStatesParams, ProxyStatesResult> {};
struct DelayTest : RequestMethod<"delay.test", DelayTestParams, DelayResult> {};
struct DelayRun : StreamMethod<"delay.run", StreamClass::Resync, DelayRunParams, DelayRunEvent> {};
struct NodePing : RequestMethod<"node.ping", NodePingParams, NodePingResult> {};

}  // namespace torvale::ipc
