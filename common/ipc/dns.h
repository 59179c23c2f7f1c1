/*
 * Holds the records for asking one DNS question and for watching the core's lookups. The two show
 * DNS differently: dns.query gives back a reply in the shape of a DNS message, with numeric codes,
 * flags and sections, while dns.watch streams one flat DnsEntry for a lookup, with its type and
 * code as text. Two more methods, which take no parameters of their own, clear the cache and flush
 * the fake addresses.
 */
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/core_events.h"
#include "ipc/method.h"
#include "ipc/params.h"
#include "json/json.h"

// The records of dns.query and dns.watch.
namespace torvale::ipc {

struct DnsQueryParams {
    std::string name;
    std::optional<std::string> qtype;  // "A" when absent

    void describe(json::Record& record) {
        record("name", name);
        record("qtype", qtype);
    }
};

// Type and class are the numbers of the DNS protocol, where an A question in the class IN is 1 and
// 1. DnsQueryParams takes the type as text instead.
struct DnsQuestion {
    std::string name;
    uint16_t qtype = 0;
    uint16_t qclass = 0;

    void describe(json::Record& record) {
        record("name", name);
        record("qtype", qtype);
        record("qclass", qclass);
    }
};

// Serves all three sections of a reply. The data is text whatever rtype is, so a reader needs
// rtype to know its form.
struct DnsRecord {
    std::string name;
    uint16_t rtype = 0;
    uint32_t ttl = 0;
    std::string data;

    void describe(json::Record& record) {
        record("name", name);
        record("rtype", rtype);
        record("ttl", ttl);
        record("data", data);
    }
};

// The five flags are the bits TC, RD, RA, AD and CD of a DNS header. An rcode other than 0, such
// as 3 for a name that does not exist, is part of a result like any other field.
struct DnsQueryResult {
    uint16_t rcode = 0;
    std::vector<DnsQuestion> questions;
    bool truncated = false;
    bool recursion_desired = false;
    bool recursion_available = false;
    bool authentic_data = false;
    bool checking_disabled = false;
    std::vector<DnsRecord> answers;
    std::vector<DnsRecord> authorities;
    std::vector<DnsRecord> additionals;

    void describe(json::Record& record) {
        record("rcode", rcode);
        record("questions", questions);
        record("truncated", truncated);
        record("recursionDesired", recursion_desired);
        record("recursionAvailable", recursion_available);
        record("authenticData", authentic_data);
        record("checkingDisabled", checking_disabled);
        record("answers", answers);
        record("authorities", authorities);
        record("additionals", additionals);
    }
};

struct DnsEntry {
    uint64_t id = 0;
    std::string domain;
    std::string type;
    // Other until the purpose is filled in, so an entry without one still has a valid word.
    ResolvePurpose initiator = ResolvePurpose::Other;
    std::optional<std::string> upstream;
    bool cached = false;
    std::vector<std::string> answers;
    // Text here, but a number in DnsQueryResult; the two cannot be compared directly.
    std::optional<std::string> rcode;
    std::optional<std::string> error;
    uint64_t delay = 0;  // milliseconds
    uint64_t time = 0;   // milliseconds since 1970

    void describe(json::Record& record) {
        record("id", id);
        record("domain", domain);
        record("type", type);
        record("initiator", initiator);
        record("upstream", upstream);
        record("cached", cached);
        record("answers", answers);
        record("rcode", rcode);
        record("error", error);
        record("delay", delay);
        record("time", time);
    }
};

struct DnsClearCache : SerializedMethod<"dns.clearCache"> {};
struct DnsFlushFakeIp : SerializedMethod<"dns.flushFakeIp"> {};
struct DnsQuery : RequestMethod<"dns.query", DnsQueryParams, DnsQueryResult> {};
struct DnsWatch : StreamMethod<"dns.watch", StreamClass::DropOldest, StreamCredit, DnsEntry> {};

}  // namespace torvale::ipc
