/*
 * Describes, for the JSON that passes between a client and the core, the hello exchange, the
 * core's setup and features, the engine's state and the log stream. A record lists its fields
 * once, in describe(), which serves both reading and writing, so the names given there are the
 * wire format and the members' names are not. The method types at the end tie a method's name to
 * the records it takes and gives. EngineStatus goes out in two ways: inside the hello's result,
 * and then as what engine.state streams. Features likewise stands in both the hello's result and
 * the capabilities.
 */
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/setting_words.h"
#include "ipc/config.h"
#include "ipc/method.h"
#include "ipc/params.h"
#include "json/json.h"

// The records of core.* and engine.*, and of log.watch.
namespace torvale::ipc {

// A listener or service that failed to start.
struct ServiceFault {
    // The order is that of words() below, where Tun is the sixth here and "tun" the sixth there. A
    // new service has to go in at the same place in both, or the ones after it get each other's
    // words.
    enum class Service : uint8_t { Mixed, Http, Socks, Redir, TProxy, Tun, Dns, Mesh, Listener };
    enum class Reason : uint8_t { AddressInUse, AddressNotAvailable, PermissionDenied, Other };

    // The message by which everybody knows that the device works and another VPN has the traffic.
    static constexpr std::string_view kPassedBy =
        "another program leads the traffic past the device";

    Service service = Service::Mixed;
    std::string name;
    std::string address;
    Reason reason = Reason::Other;
    std::string message;

    // Compares every field, the message included, so two faults that differ in their text alone
    // are different. The comparison of EngineStatus goes through this one for its list.
    bool operator==(const ServiceFault&) const = default;

    // Name and address are left out when they are empty; service, reason and message are written
    // whatever they hold.
    void describe(json::Record& record) {
        record("service", service);
        record.unless_empty("name", name);
        record.unless_empty("address", address);
        record("reason", reason);
        record("message", message);
    }
};
// The size is written out and has to grow with the enum. Too many words do not compile, but too
// few do, and leave empty ones at the end.
constexpr std::array<std::string_view, 9> words(ServiceFault::Service) {
    return {"mixed", "http", "socks", "redir", "tproxy", "tun", "dns", "mesh", "listener"};
}
constexpr std::array<std::string_view, 4> words(ServiceFault::Reason) {
    return {"address_in_use", "address_not_available", "permission_denied", "other"};
}

// A whole snapshot, not a change: state, kind and all faults together. A receiver can put it in
// place of the one before.
struct EngineStatus {
    enum class State : uint8_t { Created, Initialized, Configured, Running, Failed };

    State state = State::Created;
    std::optional<std::string> kind;
    std::vector<ServiceFault> faults;

    // The faults are compared in their order, so the same two faults the other way round make
    // another status.
    bool operator==(const EngineStatus&) const = default;

    void describe(json::Record& record) {
        record("state", state);
        record("kind", kind);
        record.unless_empty("faults", faults);
    }
};
// In the order of State, so that Running, the fourth, is "running".
constexpr std::array<std::string_view, 5> words(EngineStatus::State) {
    return {"created", "initialized", "configured", "running", "failed"};
}

struct Features {
    bool mitm = false;
    bool ech = false;
    bool system_stack = false;

    void describe(json::Record& record) {
        record("mitm", mitm);
        record("ech", ech);
        record("systemStack", system_stack);
    }
};

// The client offers a range of versions, and HelloResult answers with a single number.
struct ProtocolRange {
    uint32_t min = 0;
    uint32_t max = 0;

    void describe(json::Record& record) {
        record("min", min);
        record("max", max);
    }
};

struct ClientInfo {
    std::string name;
    std::string version;

    void describe(json::Record& record) {
        record("name", name);
        record("version", version);
    }
};

struct HelloParams {
    ProtocolRange protocol;
    ClientInfo client;
    std::vector<std::string> capabilities;

    void describe(json::Record& record) {
        record("protocol", protocol);
        record("client", client);
        // Left out when the client has none, whereas PlatformInfo writes its list even when it is
        // empty.
        record.unless_empty("capabilities", capabilities);
    }
};

struct ServerInfo {
    std::string implementation;
    std::string version;
    std::string build;

    void describe(json::Record& record) {
        record("implementation", implementation);
        record("version", version);
        record("build", build);
    }
};

struct PlatformInfo {
    std::string os;
    bool privileged = false;
    std::vector<std::string> capabilities;

    void describe(json::Record& record) {
        record("os", os);
        record("privileged", privileged);
        record("capabilities", capabilities);
    }
};

struct Limits {
    // Wider than the length in a frame's header, which has 32 bits. So one frame cannot hold more
    // than 4294967295 bytes, whatever is announced here.
    uint64_t max_message = 0;  // bytes
    uint32_t max_batch_bytes = 0;

    void describe(json::Record& record) {
        record("maxMessage", max_message);
        record("maxBatchBytes", max_batch_bytes);
    }
};

struct HelloResult {
    uint32_t protocol = 1;
    ServerInfo server;
    PlatformInfo platform;
    Limits limits;
    std::vector<std::string> methods;
    Features features;
    EngineStatus engine;

    void describe(json::Record& record) {
        record("protocol", protocol);
        record("server", server);
        record("platform", platform);
        record("limits", limits);
        record("methods", methods);
        record("features", features);
        record("engine", engine);
    }
};

struct CoreInitParams {
    std::string home;
    std::optional<int32_t> sdk_int;

    void describe(json::Record& record) {
        record("home", home);
        record("sdkInt", sdk_int);
    }
};

struct SetPressureParams {
    int32_t level = 0;

    void describe(json::Record& record) { record("level", level); }
};

struct Capabilities {
    std::string implementation;
    std::string version;
    std::vector<std::string> proxy_types;
    std::vector<std::string> transports;
    std::vector<std::string> rule_types;
    std::vector<std::string> ss_plugins;
    std::vector<std::string> congestion_controllers;
    Features features;

    void describe(json::Record& record) {
        record("implementation", implementation);
        record("version", version);
        record("proxyTypes", proxy_types);
        record("transports", transports);
        record("ruleTypes", rule_types);
        record("ssPlugins", ss_plugins);
        record("congestionControllers", congestion_controllers);
        record("features", features);
    }
};

// Both settings are optional, so that a client who leaves one out can be told from one who asks
// for a particular value, such as ignore_log_level = false.
struct LogWatchParams {
    std::optional<LogLevel> level;
    std::optional<bool> ignore_log_level;  // not the settings' level, only this one
    StreamCredit credit;

    void describe(json::Record& record) {
        record("level", level);
        record("ignoreLogLevel", ignore_log_level);
        // Describes the credit on the same record instead of giving it a name of its own. Its
        // fields therefore stand beside "level", as in {"ignoreLogLevel":true,"credit":0}, and
        // none of them may share a name with those above.
        credit.describe(record);
    }
};

struct LogEntry {
    LogLevel level = LogLevel::Info;
    uint64_t time = 0;  // milliseconds since 1970, as all times here
    std::string text;

    void describe(json::Record& record) {
        record("level", level);
        record("time", time);
        record("text", text);
    }
};

// Spelled out by hand with the members that generic code asks a method for: Params, Result and
// kMethod. It is the one method here of kind Hello, and in the Inline lane.
struct CoreHello {
    using Params = HelloParams;
    using Result = HelloResult;

    static constexpr Method kMethod{"core.hello", MethodKind::Hello, Lane::Inline};
};
struct CoreInit : SerializedMethod<"core.init", CoreInitParams> {};
struct CoreReleaseMemory : RequestMethod<"core.releaseMemory"> {};
struct CoreCapabilities : RequestMethod<"core.capabilities", Nothing, Capabilities> {};
struct CoreSetPressure : RequestMethod<"core.setPressure", SetPressureParams> {};
struct CoreLastWarnings : RequestMethod<"core.lastWarnings", Nothing, WarningList> {};
// The gate is the last template argument, so the ones before it have to be written down too, even
// where the methods above leave them to their defaults.
struct DebugCrash : RequestMethod<"debug.crash", Nothing, void, Lane::Concurrent, Gate::Debug> {};
struct LogWatch : StreamMethod<"log.watch", StreamClass::DropOldest, LogWatchParams, LogEntry> {};
// Of class Latest, while the log is DropOldest: a newer status makes an older one worthless, but a
// log entry is not replaced by the next.
struct EngineState
    : StreamMethod<"engine.state", StreamClass::Latest, StreamCredit, EngineStatus, EngineStatus> {
};
struct EngineStart : SerializedMethod<"engine.start"> {};
struct EngineStop : SerializedMethod<"engine.stop"> {};

}  // namespace torvale::ipc
