#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "json/json.h"

// What nodes, their hosts and the coordinator tell each other, as JSON.
namespace torvale::tailnet {

struct Machine {
    std::string id;
    std::string name;
    std::string dns_name;
    std::vector<std::string> addresses;
    std::string os;
    bool online = false;
    bool exit_option = false;
    std::string last_seen;  // a time, as the next
    std::string key_expiry;
    std::vector<std::string> routes;

    // For other nodes alone.
    std::string key;       // the public one, in hexadecimal digits
    std::string endpoint;  // where it takes packets; empty: it has to speak first

    void describe(json::Record& record) {
        record.or_default("id", id);
        record.or_default("name", name);
        record.or_default("dns_name", dns_name);
        record.or_default("addrs", addresses);
        record.or_default("os", os);
        record.or_default("online", online);
        record.or_default("exit_option", exit_option);
        record.or_default("last_seen", last_seen);
        record.or_default("key_expiry", key_expiry);
        record.or_default("routes", routes);
        record.unless_empty("key", key);
        record.unless_empty("endpoint", endpoint);
    }
};

struct NameRecord {
    std::string name;
    std::string type;
    std::string value;

    void describe(json::Record& record) {
        record("name", name);
        record("type", type);
        record("value", value);
    }
};

struct NameSettings {
    std::vector<std::string> search;
    std::vector<std::string> local;    // domains whose names the node itself knows
    std::vector<std::string> forward;  // those that a server inside the network knows
    std::vector<NameRecord> extra;
    std::map<std::string, std::string> servers;  // by forwarded domain; for nodes alone

    void describe(json::Record& record) {
        record.or_default("search", search);
        record.or_default("local", local);
        record.or_default("forward", forward);
        record.or_default("extra", extra);
        record.unless_empty("servers", servers);
    }
};

// All that a machine may know of its network.
struct Netmap {
    static constexpr const char* kRunning = "Running";
    static constexpr const char* kNeedsLogin = "NeedsLogin";

    std::string state;
    std::string tailnet;
    std::string suffix;
    std::optional<Machine> self;
    std::vector<Machine> peers;
    std::string exit_node;
    NameSettings dns;
    std::string login_url;  // with kNeedsLogin; for nodes alone

    void describe(json::Record& record) {
        record.or_default("state", state);
        record.or_default("tailnet", tailnet);
        record.or_default("magic_dns_suffix", suffix);
        record("self", self);
        record.or_default("peers", peers);
        record.or_default("exit_node", exit_node);
        record.or_default("dns", dns);
        record.unless_empty("login_url", login_url);
    }
};

// How a machine asks the coordinator to be let in, and to be forgotten.
struct JoinRequest {
    std::string key;
    std::string secret;  // proves later that it is the same machine
    std::string auth_key;
    std::string name;
    std::string endpoint;
    bool ephemeral = false;  // forgotten when it leaves
    bool exit_option = false;
    std::vector<std::string> routes;

    void describe(json::Record& record) {
        record("key", key);
        record("secret", secret);
        record.unless_empty("auth_key", auth_key);
        record.unless_empty("name", name);
        record.unless_empty("endpoint", endpoint);
        record.unless_empty("ephemeral", ephemeral);
        record.unless_empty("exit_option", exit_option);
        record.unless_empty("routes", routes);
    }
};

}  // namespace torvale::tailnet
