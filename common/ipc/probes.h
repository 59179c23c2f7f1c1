/*
 * Defines the params and answers of two probes that go through a chosen proxy: one asks URLs for
 * the outbound address, the other checks services by name. Both answers carry the epoch and
 * version of the route, so a reader can tell whether a result still belongs to the current one.
 */
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "ipc/method.h"
#include "json/json.h"

// The records of probe.*. Numbers of the route are those of RouteStamp.
namespace torvale::ipc {

struct OutboundIpParams {
    std::string proxy;
    std::vector<std::string> urls;
    std::optional<uint64_t> timeout;  // milliseconds

    void describe(json::Record& record) {
        record("proxy", proxy);
        record("urls", urls);
        record("timeout", timeout);
    }
};

struct OutboundIp {
    std::string url;
    std::string body;
    int64_t delay = 0;
    std::vector<std::string> chains;
    // Optional, so an answer without an error needs no word for it.
    std::optional<std::string> error;  // "failed" or "timeout"
    uint64_t epoch = 0;
    uint64_t version = 0;

    void describe(json::Record& record) {
        record("url", url);
        record("body", body);
        record("delay", delay);
        record("chains", chains);
        record("error", error);
        record("epoch", epoch);
        record("version", version);
    }
};

struct ServicesParams {
    std::string proxy;
    std::vector<std::string> names;  // all when empty
    std::optional<uint64_t> timeout;

    void describe(json::Record& record) {
        record("proxy", proxy);
        record("names", names);
        record("timeout", timeout);
    }
};

struct ServiceItem {
    std::string name;
    std::string status;
    std::string region;
    std::string ip;
    int64_t delay = 0;
    std::vector<std::string> chains;
    // Kept for each item, like the epoch and version below, so the items of one list may differ in
    // age and route.
    uint64_t checked_at = 0;
    uint64_t epoch = 0;
    uint64_t version = 0;

    void describe(json::Record& record) {
        record("name", name);
        record("status", status);
        record.unless_empty("region", region);
        record.unless_empty("ip", ip);
        // A delay of 0 is left out, so a reader can't tell it from one that wasn't measured.
        // OutboundIp, in contrast, sends its delay even when it is 0.
        record.unless_empty("delay", delay);
        record.unless_empty("chains", chains);
        record("checkedAt", checked_at);
        record("epoch", epoch);
        record("version", version);
    }
};

struct ServiceList {
    std::vector<ServiceItem> items;

    void describe(json::Record& record) { record("items", items); }
};

struct ProbeOutboundIp : RequestMethod<"probe.outboundIp", OutboundIpParams, OutboundIp> {};
struct ProbeServices : RequestMethod<"probe.services", ServicesParams, ServiceList> {};

}  // namespace torvale::ipc
