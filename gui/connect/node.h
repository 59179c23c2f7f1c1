#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "json/value.h"

namespace torvale {

enum class NodeTier : uint8_t { Free, Vip };
enum class NodeLoad : uint8_t { Idle, Busy, Full };
enum class UnusableReason : uint8_t { NoTraffic, Debt, FreeQuota, Other };

// Hides the node's traffic from who looks for its protocol.
struct NodeObfuscation {
    std::string type;
    std::string password;

    bool operator==(const NodeObfuscation&) const = default;
};

// One of the service's nodes, as the account tells of it.
struct NodeInfo {
    std::string code;
    std::string name;
    std::string region;
    std::vector<std::string> addresses;  // at least one; tried in this order
    uint16_t port = 0;
    std::optional<std::string> hop_range;  // "20000-30000,40000": ports to move between
    std::optional<int64_t> hop_interval;   // seconds
    std::string sni;
    std::optional<NodeObfuscation> obfuscation;
    std::string rate;  // how many bytes are charged for one
    NodeTier tier = NodeTier::Vip;
    std::optional<int64_t> up_mbps;  // of the node: what it sends, the user receives
    std::optional<int64_t> down_mbps;
    std::optional<int64_t> bandwidth_mbps;
    std::optional<std::string> exit_ip;
    std::optional<NodeLoad> load;
    bool usable = false;
    std::optional<UnusableReason> unusable_reason;

    // Nothing when it lacks what a connection needs. What else is wrong counts as absent.
    static std::optional<NodeInfo> read(const json::Value& node);

    // What a byte through it costs: nothing for a free rate, 1 where the rate is no number.
    double charge() const;

    bool operator==(const NodeInfo&) const = default;
};

// Those of the account's answer that can be read, in its order.
std::vector<NodeInfo> read_nodes(const json::Value& bootstrap);

const NodeInfo* find_node(const std::vector<NodeInfo>& nodes, std::string_view code);

// The wanted one if it can be used, else the first that can.
const NodeInfo* pick_node(const std::vector<NodeInfo>& nodes, std::string_view wanted);

// Ports and ranges of ports, at most 8, in their shortest form; nothing for any other text.
std::optional<std::string> read_hop_range(std::string_view text);

}  // namespace torvale
