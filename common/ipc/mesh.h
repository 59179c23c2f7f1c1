#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "ipc/method.h"
#include "ipc/params.h"
#include "json/json.h"

// The records of mesh.*.
namespace torvale::ipc {

enum class MeshNetwork : uint8_t { Tailscale };
constexpr std::array<std::string_view, 1> words(MeshNetwork) {
    return {"tailscale"};
}

struct MeshParams {
    MeshNetwork network = MeshNetwork::Tailscale;

    void describe(json::Record& record) { record("network", network); }
};

struct MeshWatchParams {
    MeshNetwork network = MeshNetwork::Tailscale;
    StreamCredit credit;

    void describe(json::Record& record) {
        record("network", network);
        credit.describe(record);
    }
};

struct MeshExitNodeParams {
    MeshNetwork network = MeshNetwork::Tailscale;
    std::string exit_node;

    void describe(json::Record& record) {
        record("network", network);
        record("exitNode", exit_node);
    }
};

struct MeshPingParams {
    MeshNetwork network = MeshNetwork::Tailscale;
    std::string addr;
    uint32_t timeout_ms = 0;

    void describe(json::Record& record) {
        record("network", network);
        record("addr", addr);
        record("timeoutMs", timeout_ms);
    }
};

struct MeshPingResult {
    uint64_t latency_us = 0;
    std::string path;  // "direct", "relay" or "peer"
    std::string via;

    void describe(json::Record& record) {
        record("latencyUs", latency_us);
        record("path", path);
        record("via", via);
    }
};

enum class MeshState : uint8_t { Starting, NeedsLogin, NeedsApproval, Running, Stopped, Failed };
constexpr std::array<std::string_view, 6> words(MeshState) {
    return {"starting", "needsLogin", "needsApproval", "running", "stopped", "failed"};
}

enum class MeshLoginState : uint8_t { Idle, Fetching, Ready, Failed };
constexpr std::array<std::string_view, 4> words(MeshLoginState) {
    return {"idle", "fetching", "ready", "failed"};
}

struct MeshLoginInfo {
    MeshLoginState state = MeshLoginState::Idle;
    std::optional<std::string> url;    // only when ready
    std::optional<std::string> error;  // only when failed

    void describe(json::Record& record) {
        record("state", state);
        record("url", url);
        record("error", error);
    }
};

struct MeshPeer {
    std::string id;
    std::string name;
    std::string dns_name;
    std::vector<std::string> addrs;
    std::string os;
    bool online = false;
    bool exit_option = false;
    int64_t last_seen = 0;
    int64_t key_expiry = 0;
    std::vector<std::string> routes;
    uint64_t rx = 0;
    uint64_t tx = 0;

    void describe(json::Record& record) {
        record("id", id);
        record("name", name);
        record("dnsName", dns_name);
        record("addrs", addrs);
        record("os", os);
        record("online", online);
        record("exitOption", exit_option);
        record("lastSeen", last_seen);
        record("keyExpiry", key_expiry);
        record("routes", routes);
        record("rx", rx);
        record("tx", tx);
    }
};

struct MeshInfo {
    MeshNetwork network = MeshNetwork::Tailscale;
    MeshState state = MeshState::Starting;
    MeshLoginInfo login;
    std::string error;
    std::string name;
    std::optional<MeshPeer> own;
    std::string exit_node;
    std::vector<MeshPeer> peers;

    void describe(json::Record& record) {
        record("network", network);
        record("state", state);
        record("login", login);
        record.unless_empty("error", error);
        record("name", name);
        record("own", own);
        record("exitNode", exit_node);
        record("peers", peers);
    }
};

struct MeshStatus : RequestMethod<"mesh.status", MeshParams, MeshInfo> {};
struct MeshWatch
    : StreamMethod<"mesh.watch", StreamClass::Latest, MeshWatchParams, MeshInfo, MeshInfo> {};
struct MeshSetExitNode : SerializedMethod<"mesh.setExitNode", MeshExitNodeParams> {};
struct MeshLogout : SerializedMethod<"mesh.logout", MeshParams> {};
struct MeshLogin : SerializedMethod<"mesh.login", MeshParams> {};
struct MeshPing : RequestMethod<"mesh.ping", MeshPingParams, MeshPingResult> {};

}  // namespace torvale::ipc
