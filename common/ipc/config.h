#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/setting_words.h"
#include "ipc/api_error.h"
#include "ipc/method.h"
#include "json/json.h"

// The records of config.apply, config.patch, config.general and config.validate.
namespace torvale::ipc {

struct ProfileRef {
    std::string path;

    void describe(json::Record& record) { record("path", path); }
};

// What the host sets beside the profile. Absent members leave things as they are.
struct Options {
    std::string test_url;
    bool skip_cert_verify = false;
    int64_t delay_test_timeout = 0;  // milliseconds
    bool mitm_capture = false;
    std::optional<std::string> mitm_trusted_ca;
    std::optional<bool> memory_watchdog;
    std::optional<uint64_t> memory_limit;  // bytes
    std::optional<uint64_t> memory_safety_margin;
    std::optional<bool> memory_report_only;

    void describe(json::Record& record) {
        record.unless_empty("testUrl", test_url);
        record.unless_empty("skipCertVerify", skip_cert_verify);
        record.unless_empty("delayTestTimeout", delay_test_timeout);
        record.unless_empty("mitmCapture", mitm_capture);
        record("mitmTrustedCa", mitm_trusted_ca);
        record("memoryWatchdog", memory_watchdog);
        record("memoryLimit", memory_limit);
        record("memorySafetyMargin", memory_safety_margin);
        record("memoryReportOnly", memory_report_only);
    }
};

struct ControllerCorsPatch {
    std::optional<std::vector<std::string>> allow_origins;
    std::optional<bool> allow_private_network;

    void describe(json::Record& record) {
        record("allowOrigins", allow_origins);
        record("allowPrivateNetwork", allow_private_network);
    }
};

struct HostSettings {
    std::optional<std::string> external_controller;
    std::optional<std::string> secret;
    std::optional<ControllerCorsPatch> external_controller_cors;
    std::optional<std::string> host_credential;

    void describe(json::Record& record) {
        record("externalController", external_controller);
        record("secret", secret);
        record("externalControllerCors", external_controller_cors);
        record("hostCredential", host_credential);
    }
};

struct ConfigApplyParams {
    std::optional<ProfileRef> profile;
    std::optional<json::Raw> overlay;              // merged over the profile
    std::map<std::string, std::string> selection;  // by group
    Options options;
    std::optional<HostSettings> host;

    void describe(json::Record& record) {
        record("profile", profile);
        record("overlay", overlay);
        record.unless_empty("selection", selection);
        record.unless_empty("options", options);
        record("host", host);
    }
};

struct TunPatch {
    bool enable = false;
    std::optional<std::string> device;
    std::optional<bool> auto_route;

    void describe(json::Record& record) {
        record("enable", enable);
        record("device", device);
        record("autoRoute", auto_route);
    }
};

struct ConfigPatchParams {
    std::optional<TunPatch> tun;
    std::optional<bool> allow_lan;
    std::optional<std::string> bind_address;
    std::optional<std::vector<std::string>> lan_allowed_ips;
    std::optional<std::vector<std::string>> lan_disallowed_ips;
    std::optional<uint16_t> mixed_port;
    std::optional<FindProcessMode> find_process_mode;
    std::optional<TunnelMode> mode;
    std::optional<LogLevel> log_level;
    std::optional<bool> ipv6;
    std::optional<bool> tcp_concurrent;
    HostSettings host;  // its members stand among the others
    std::optional<bool> unified_delay;
    std::optional<std::vector<std::string>> authentication;
    std::optional<bool> geo_auto_update;
    std::optional<int64_t> geo_update_interval;  // hours
    std::optional<std::map<std::string, std::string>> geox_url;
    std::optional<Options> options;

    void describe(json::Record& record) {
        record("tun", tun);
        record("allowLan", allow_lan);
        record("bindAddress", bind_address);
        record("lanAllowedIps", lan_allowed_ips);
        record("lanDisallowedIps", lan_disallowed_ips);
        record("mixedPort", mixed_port);
        record("findProcessMode", find_process_mode);
        record("mode", mode);
        record("logLevel", log_level);
        record("ipv6", ipv6);
        record("tcpConcurrent", tcp_concurrent);
        record("externalController", host.external_controller);
        record("secret", host.secret);
        record("externalControllerCors", host.external_controller_cors);
        record("unifiedDelay", unified_delay);
        record("authentication", authentication);
        record("hostCredential", host.host_credential);
        record("geoAutoUpdate", geo_auto_update);
        record("geoUpdateInterval", geo_update_interval);
        record.unless_empty("geoxUrl", geox_url);
        record("options", options);
    }
};

struct ChangeSeq {
    uint64_t seq = 0;

    void describe(json::Record& record) { record("seq", seq); }
};

// Something odd in a profile that did not keep it from loading.
struct Warning {
    struct Subject {
        std::string kind;
        std::string name;

        void describe(json::Record& record) {
            record("kind", kind);
            record("name", name);
        }
    };

    std::string level;
    std::optional<std::string> code;
    std::string path;
    std::string message;
    std::optional<std::string> key;
    std::optional<Subject> subject;

    void describe(json::Record& record) {
        record("level", level);
        record("code", code);
        record("path", path);
        record("message", message);
        record("key", key);
        record("subject", subject);
    }
};

struct WarningList {  // also the result of core.lastWarnings
    std::vector<Warning> warnings;

    void describe(json::Record& record) { record("warnings", warnings); }
};

struct TunState {
    bool enable = false;
    std::string device;
    bool auto_route = false;
    bool auto_detect_interface = false;
    std::vector<std::string> dns_hijack;
    uint32_t mtu = 0;

    bool operator==(const TunState&) const = default;

    void describe(json::Record& record) {
        record("enable", enable);
        record("device", device);
        record("autoRoute", auto_route);
        record("autoDetectInterface", auto_detect_interface);
        record("dnsHijack", dns_hijack);
        record("mtu", mtu);
    }
};

struct GeneralState {
    uint64_t seq = 0;
    uint16_t port = 0;
    uint16_t socks_port = 0;
    uint16_t redir_port = 0;
    uint16_t tproxy_port = 0;
    uint16_t mixed_port = 0;
    bool allow_lan = false;
    std::string bind_address;
    std::vector<std::string> lan_allowed_ips;
    std::vector<std::string> lan_disallowed_ips;
    std::vector<std::string> authentication;
    std::vector<std::string> skip_auth_prefixes;
    TunnelMode mode = TunnelMode::Rule;
    LogLevel log_level = LogLevel::Info;
    bool ipv6 = false;
    bool tcp_concurrent = false;
    bool unified_delay = false;
    FindProcessMode find_process_mode = FindProcessMode::Strict;
    std::string interface_name;
    uint32_t routing_mark = 0;
    bool sniffing = false;
    std::string global_ua;
    uint32_t keep_alive_idle = 0;
    uint32_t keep_alive_interval = 0;
    bool disable_keep_alive = false;
    bool geo_auto_update = false;
    uint32_t geo_update_interval = 0;
    std::map<std::string, std::string> geox_url;
    TunState tun;
    std::map<std::string, std::string> selections;  // the member in use, by group
    bool fell_back = false;  // this is the built-in default, for the profile failed

    void describe(json::Record& record) {
        record("seq", seq);
        record("port", port);
        record("socksPort", socks_port);
        record("redirPort", redir_port);
        record("tproxyPort", tproxy_port);
        record("mixedPort", mixed_port);
        record("allowLan", allow_lan);
        record("bindAddress", bind_address);
        record("lanAllowedIps", lan_allowed_ips);
        record("lanDisallowedIps", lan_disallowed_ips);
        record("authentication", authentication);
        record("skipAuthPrefixes", skip_auth_prefixes);
        record("mode", mode);
        record("logLevel", log_level);
        record("ipv6", ipv6);
        record("tcpConcurrent", tcp_concurrent);
        record("unifiedDelay", unified_delay);
        record("findProcessMode", find_process_mode);
        record("interfaceName", interface_name);
        record("routingMark", routing_mark);
        record("sniffing", sniffing);
        record("globalUa", global_ua);
        record("keepAliveIdle", keep_alive_idle);
        record("keepAliveInterval", keep_alive_interval);
        record("disableKeepAlive", disable_keep_alive);
        record("geoAutoUpdate", geo_auto_update);
        record("geoUpdateInterval", geo_update_interval);
        record("geoxUrl", geox_url);
        record("tun", tun);
        record("selections", selections);
        record.unless_empty("fellBack", fell_back);
    }
};

struct GeoUpdateParams {
    std::string type;  // the name of the database

    void describe(json::Record& record) { record("type", type); }
};

struct ConfigValidateParams {
    ProfileRef profile;

    void describe(json::Record& record) { record("profile", profile); }
};

struct ConfigValidateResult {
    std::vector<Issue> issues;

    void describe(json::Record& record) { record("issues", issues); }
};

struct ConfigApply : SerializedMethod<"config.apply", ConfigApplyParams, WarningList> {};
struct ConfigPatch : SerializedMethod<"config.patch", ConfigPatchParams, ChangeSeq> {};
struct ConfigGeneral : RequestMethod<"config.general", Nothing, GeneralState> {};
struct ConfigValidate
    : RequestMethod<"config.validate", ConfigValidateParams, ConfigValidateResult> {};
struct GeoUpdate : RequestMethod<"geo.update", GeoUpdateParams> {};

}  // namespace torvale::ipc
