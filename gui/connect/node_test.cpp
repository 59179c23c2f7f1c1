#include "connect/node.h"

#include <gmock/gmock.h>

#include "json/json.h"

namespace torvale {
namespace {

using testing::ElementsAre;

constexpr std::string_view kNode = R"({"code": "a", "name": "", "addresses": [" a.example ", 7, ""],
    "port": 443, "sni": "s.example", "rate": "1.5"})";

std::optional<NodeInfo> read(std::string_view change) {
    auto node = json::read<json::Value>(kNode).value();
    for (auto& [name, value] : std::get<json::Value::Object>(json::read<json::Value>(change)->data))
        node[name] = value;
    return NodeInfo::read(node);
}

TEST(NodeInfo, NeedsWhatAConnectionNeeds) {
    for (std::string_view broken :
         {R"({"code": ""})", R"({"name": null})", R"({"addresses": [" ", 5]})",
          R"({"addresses": "a"})", R"({"port": 0})", R"({"port": 65536})", R"({"port": "443"})",
          R"({"port": 443.0})", R"({"sni": ""})", R"({"rate": 1})"})
        EXPECT_FALSE(read(broken)) << broken;

    const auto nodes = read_nodes(
        json::read<json::Value>(R"({"nodes": [1, {"code": "b"}, )" + std::string(kNode) + "]}")
            .value());
    ASSERT_EQ(nodes.size(), 1);
    EXPECT_THAT(nodes[0].addresses, ElementsAre("a.example"));
    EXPECT_EQ(nodes[0].tier, NodeTier::Vip);
    EXPECT_FALSE(nodes[0].usable);
}

TEST(NodeInfo, TakesOddValuesForAbsentOnes) {
    const NodeInfo plain = read("{}").value();
    for (std::string_view odd :
         {R"({"hop_range": "30000-20000"})", R"({"hop_interval_seconds": 0})",
          R"({"load": "idle"})", R"({"obfs": {"type": "x", "password": ""}})",
          R"({"bandwidth_up_mbps": 1.5})", R"({"tier": "free"})", R"({"usable": "true"})",
          R"({"unusable_reason": null})"})
        EXPECT_EQ(read(odd), plain) << odd;
    EXPECT_EQ(read(R"({"unusable_reason": 1})")->unusable_reason, UnusableReason::Other);
    EXPECT_EQ(read(R"({"unusable_reason": "DEBT"})")->unusable_reason, UnusableReason::Debt);
    EXPECT_EQ(read(R"({"tier": "FREE"})")->tier, NodeTier::Free);
}

TEST(NodeInfo, ChargesByItsRate) {
    for (auto [rate, charge] : std::initializer_list<std::pair<std::string_view, double>>{
             {"1.5", 1.5}, {"0", 0}, {"-2", 0}, {"nan", 0}, {"", 1}, {"free", 1}})
        EXPECT_EQ(NodeInfo{.rate = std::string(rate)}.charge(), charge) << rate;
}

TEST(NodeInfo, WritesHopRangesShort) {
    const std::pair<std::string_view, std::optional<std::string>> kCases[] = {
        {"20000 - 30000 , 40000", "20000-30000,40000"},
        {"0443", "443"},
        {",5-5,", "5"},
        {"1,2,3,4,5,6,7,8,9", {}},
        {"1-2-3", {}},
        {"0-5", {}},
        {"70000", {}},
        {"+5", {}},
        {"", {}},
    };
    for (const auto& [text, range] : kCases)
        EXPECT_EQ(read_hop_range(text), range) << text;
}

TEST(PickNode, TakesTheFirstUsableOneInPlaceOfTheWanted) {
    const std::vector<NodeInfo> nodes = {
        {.code = "a"}, {.code = "b", .usable = true}, {.code = "c", .usable = true}};
    EXPECT_EQ(pick_node(nodes, "c"), &nodes[2]);
    EXPECT_EQ(pick_node(nodes, "a"), &nodes[1]);
    EXPECT_EQ(pick_node({{.code = "a"}}, "a"), nullptr);
}

}  // namespace
}  // namespace torvale
