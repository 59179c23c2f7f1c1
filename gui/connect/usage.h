#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>

#include "connect/node.h"
#include "json/value.h"

namespace torvale {

// What the account had left when the service last told, in bytes.
struct Allowance {
    int64_t free = 0;  // of today's
    std::string free_resets_at;
    int64_t vip = 0;
    int64_t vip_debt = 0;

    static std::optional<Allowance> read(const json::Value& bootstrap);
    bool operator==(const Allowance&) const = default;
};

// What has been used since. The service charges free nodes to the free allowance first, and VIP
// nodes to the VIP balance.
struct Usage {
    double free = 0;
    double vip = 0;
    bool free_node_took_vip = false;

    void charge(uint64_t bytes, const NodeInfo& node, const Allowance& allowance);
    Allowance left_of(const Allowance& allowance) const;
    bool operator==(const Usage&) const = default;
};

enum class TrafficNotice : uint8_t { None, Debt, UsingVip };

// `node`: of the connection that is up; null: none is.
TrafficNotice find_notice(const NodeInfo* node, const Usage& usage, const Allowance& allowance);

}  // namespace torvale
