#include "connect/node.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <charconv>
#include <cmath>

#include "base/number.h"
#include "base/text.h"

namespace torvale {
namespace {

using json::Value;

std::optional<std::string> get_text(const Value& node, std::string_view name) {
    const auto* text = node.find<std::string>(name);
    if (!text || text->empty()) return {};
    return *text;
}

std::optional<int64_t> get_positive(const Value& node, std::string_view name) {
    const auto* number = node.find<int64_t>(name);
    if (!number || *number < 1) return {};
    return *number;
}

template <class T>
std::optional<T> get_word(const Value& node, std::string_view name,
                          std::initializer_list<std::pair<std::string_view, T>> words) {
    for (const auto& [word, value] : words)
        if (get_text(node, name) == word) return value;
    return {};
}

std::optional<UnusableReason> read_reason(const Value& node) {
    using enum UnusableReason;
    const Value* reason = node.find("unusable_reason");
    if (!reason || *reason == Value()) return {};
    return get_word<UnusableReason>(
               node, "unusable_reason",
               {{"NO_TRAFFIC", NoTraffic}, {"DEBT", Debt}, {"FREE_QUOTA", FreeQuota}})
        .value_or(Other);
}

std::optional<uint32_t> read_port(std::string_view digits) {
    if (digits.size() > 5 || digits.starts_with('-')) return {};
    return parse_number<uint32_t>(digits);
}

}  // namespace

std::optional<NodeInfo> NodeInfo::read(const Value& node) {
    const auto code = get_text(node, "code");
    const auto sni = get_text(node, "sni");
    const auto port = get_positive(node, "port");
    const auto* name = node.find<std::string>("name");
    const auto* rate = node.find<std::string>("rate");
    const auto* addresses = node.find<Value::Array>("addresses");
    if (!code || !sni || !port || *port > 65535 || !name || !rate || !addresses) return {};

    NodeInfo info{
        .code = *code, .name = *name, .port = uint16_t(*port), .sni = *sni, .rate = *rate};
    for (const Value& address : *addresses)
        if (auto* text = address.as<std::string>(); text && !trim(*text).empty())
            info.addresses.emplace_back(trim(*text));
    if (info.addresses.empty()) return {};

    info.region = get_text(node, "region").value_or("");
    if (auto* range = node.find<std::string>("hop_range")) info.hop_range = read_hop_range(*range);
    info.hop_interval = get_positive(node, "hop_interval_seconds");
    if (const Value* obfs = node.find("obfs")) {
        const auto* type = obfs->find<std::string>("type");
        const auto password = get_text(*obfs, "password");
        if (type && password) info.obfuscation = {*type, *password};
    }
    info.tier = get_text(node, "tier") == "FREE" ? NodeTier::Free : NodeTier::Vip;
    info.up_mbps = get_positive(node, "bandwidth_up_mbps");
    info.down_mbps = get_positive(node, "bandwidth_down_mbps");
    info.bandwidth_mbps = get_positive(node, "bandwidth_mbps");
    info.exit_ip = get_text(node, "exit_ip");
    info.load = get_word<NodeLoad>(
        node, "load",
        {{"IDLE", NodeLoad::Idle}, {"BUSY", NodeLoad::Busy}, {"FULL", NodeLoad::Full}});
    const bool* usable = node.find<bool>("usable");
    info.usable = usable && *usable;
    info.unusable_reason = read_reason(node);
    return info;
}

double NodeInfo::charge() const {
    double value = 0;
    const std::string_view text = trim(rate);
    const auto [end, error] = std::from_chars(text.begin(), text.end(), value);
    if (error != std::errc{} || end != text.end()) return 1;
    return value > 0 && std::isfinite(value) ? value : 0;
}

std::vector<NodeInfo> read_nodes(const Value& bootstrap) {
    std::vector<NodeInfo> nodes;
    if (const auto* list = bootstrap.find<Value::Array>("nodes"))
        for (const Value& node : *list)
            if (auto info = NodeInfo::read(node)) nodes.push_back(*std::move(info));
    return nodes;
}

const NodeInfo* find_node(const std::vector<NodeInfo>& nodes, std::string_view code) {
    const auto found = std::ranges::find(nodes, code, &NodeInfo::code);
    return found == nodes.end() ? nullptr : &*found;
}

const NodeInfo* pick_node(const std::vector<NodeInfo>& nodes, std::string_view wanted) {
    const NodeInfo* node = find_node(nodes, wanted);
    if (node && node->usable) return node;
    const auto first = std::ranges::find(nodes, true, &NodeInfo::usable);
    return first == nodes.end() ? nullptr : &*first;
}

std::optional<std::string> read_hop_range(std::string_view text) {
    std::vector<std::string> ranges;
    for (std::string_view piece : Split(text, ',')) {
        piece = trim(piece);
        if (piece.empty()) continue;
        const auto ends = split_once(piece, "-");
        const auto low = read_port(ends ? trim(ends->first) : piece);
        const auto high = ends ? read_port(trim(ends->second)) : low;
        if (!low || !high || *low < 1 || *high > 65535 || *low > *high) return {};
        ranges.push_back(*low == *high ? fmt::format("{}", *low)
                                       : fmt::format("{}-{}", *low, *high));
    }
    if (ranges.empty() || ranges.size() > 8) return {};
    return fmt::format("{}", fmt::join(ranges, ","));
}

}  // namespace torvale
