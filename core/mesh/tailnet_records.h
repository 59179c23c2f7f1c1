#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/address.h"
#include "json/json.h"

namespace torvale {

inline void read_json(json::Reader& reader, IpAddress& ip) {
    const auto found = IpAddress::parse(reader.string("IP address"));
    if (found)
        ip = *found;
    else
        reader.fail("expected an IP address");
}
inline void write_json(json::Writer& writer, const IpAddress& ip) {
    writer.string(ip.text());
}

}  // namespace torvale

// What the node library tells in JSON. All texts are as the tailnet has them.
namespace torvale::mesh {

struct Peer {
    std::string id;
    std::string name;
    std::string dns_name;
    std::vector<IpAddress> addrs;
    std::string os;
    bool online = false;
    bool exit_option = false;  // it offers to carry others' traffic to the internet
    std::string last_seen;
    std::string key_expiry;
    std::vector<std::string> routes;  // the networks behind it

    void describe(json::Record& record) {
        record.unless_empty("id", id);
        record.unless_empty("name", name);
        record.unless_empty("dns_name", dns_name);
        record.unless_empty("addrs", addrs);
        record.unless_empty("os", os);
        record.unless_empty("online", online);
        record.unless_empty("exit_option", exit_option);
        record.unless_empty("last_seen", last_seen);
        record.unless_empty("key_expiry", key_expiry);
        record.unless_empty("routes", routes);
    }

    const std::string& label() const { return name.empty() ? dns_name : name; }
};

struct Record {
    std::string name;
    std::string type;
    std::string value;

    void describe(json::Record& record) {
        record.unless_empty("name", name);
        record.unless_empty("type", type);
        record.unless_empty("value", value);
    }
};

struct Dns {
    std::vector<std::string> search;
    std::vector<std::string> local;    // domains that the tailnet answers for
    std::vector<std::string> forward;  // and those that it asks servers of its own about
    std::vector<Record> extra;

    void describe(json::Record& record) {
        record.unless_empty("search", search);
        record.unless_empty("local", local);
        record.unless_empty("forward", forward);
        record.unless_empty("extra", extra);
    }
};

// All about the tailnet as this machine sees it.
struct Digest {
    std::string state;
    std::string tailnet;
    std::string magic_dns_suffix;
    std::optional<Peer> self;
    std::vector<Peer> peers;
    std::string exit_node;
    Dns dns;

    void describe(json::Record& record) {
        record.unless_empty("state", state);
        record.unless_empty("tailnet", tailnet);
        record.unless_empty("magic_dns_suffix", magic_dns_suffix);
        record("self", self);
        record.unless_empty("peers", peers);
        record.unless_empty("exit_node", exit_node);
        record.or_default("dns", dns);
    }

    bool is_ready() const { return state == "Running" && self; }

    // Whether the machine is shut out until somebody does something about it.
    bool is_out() const {
        return state == "NeedsLogin" || state == "NeedsMachineAuth" || state == "Stopped";
    }
};

struct LoginReport {
    struct Idle {
        void describe(json::Record& record) { record.constant("state", "idle"); }
        bool operator==(const Idle&) const = default;
    };
    struct Fetching {
        void describe(json::Record& record) { record.constant("state", "fetching"); }
        bool operator==(const Fetching&) const = default;
    };
    struct Ready {
        std::string url;  // where the user lets this machine in

        void describe(json::Record& record) {
            record.constant("state", "ready");
            record("url", url);
        }
        bool operator==(const Ready&) const = default;
    };
    struct Failed {
        std::string error;

        void describe(json::Record& record) {
            record.constant("state", "failed");
            record("error", error);
        }
        bool operator==(const Failed&) const = default;
    };
    using Any = std::variant<Idle, Fetching, Ready, Failed>;
};

struct PingReply {
    double latency_ms = 0;
    std::string endpoint;    // with a direct way
    std::string derp;        // the relay server on the way
    std::string peer_relay;  // the machine that passes the packets on

    void describe(json::Record& record) {
        record.unless_empty("latency_ms", latency_ms);
        record.unless_empty("endpoint", endpoint);
        record.unless_empty("derp", derp);
        record.unless_empty("peer_relay", peer_relay);
    }
};

struct Traffic {
    std::string id;  // the peer's
    uint64_t rx = 0;
    uint64_t tx = 0;

    void describe(json::Record& record) {
        record("id", id);
        record("rx", rx);
        record("tx", tx);
    }
};

}  // namespace torvale::mesh
