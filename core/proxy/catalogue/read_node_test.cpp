#include "proxy/catalogue/read_node.h"

#include <gmock/gmock.h>

#include "options/section_reader.h"
#include "yaml/document.h"

namespace torvale {
namespace {

// The outcome of reading an entry in one line.
std::string read(std::string_view text) {
    const YamlDocument document = load_yaml(text).value();
    try {
        const NodeEntry entry = read_node(document.root);
        if (auto* refused = std::get_if<RefusedNode>(&entry.node))
            return "refused " + refused->name + ": " + refused->reason;
        std::string out = "node " + std::get<NodeConfig>(entry.node).name;
        for (const OptionNote& note : entry.notes)
            out += "; " + note.code + " " + note.path + ": " + note.message;
        return out;
    } catch (const OptionError& error) {
        return "error " + error.message;
    }
}

TEST(ReadNode, DecidesBetweenNodesRefusalsAndErrors) {
    const struct {
        std::string_view text;
        std::string_view outcome;
    } cases[] = {
        {"{name: a, type: direct}", "node a"},
        {"{name: a, Type: direct}", "error missing type"},
        {"{type: direct}", "error '' has unset fields: name"},
        {"{name: a, type: SS}", "refused a: 'type': unknown proxy type"},
        {"{type: tailscale}",
         "refused : proxy type 'tailscale' is not supported; use 'mesh.tailscale' instead"},
        {"{name: a, type: sudoku}", "refused a: proxy type 'sudoku' is not supported by this core"},
        {"{name: a, type: direct, restls-opts: {}}",
         "refused a: option 'restls-opts' is not supported by this core"},
        {"{name: a, type: direct, udp_over_tcp: 1, foo: 1, jls_opts: {a: 1}, shadow-tls-opts: {}}",
         "node a; not_applied jls-opts: this type does not use JLS; unknown_key foo: unknown key"},
        {"{name: a, type: direct, smux: true}", "node a; not_applied smux: it is not a map"},
        {"{name: a, type: direct, smux: {protocol: x, max-streams: 5000000000}}",
         "node a; out_of_range smux.max-streams: 5000000000 is out of range"},
        {"{name: a, type: direct, smux: {protocol: x, enabled: true}}",
         "error 'smux.protocol': unknown smux protocol"},
        {"{name: a, type: rematch}",
         "error rematch requires at least one of target-rematch-name or target-sub-rule"},
        {"{name: a, type: rematch, target-sub-rule: b}", "node a"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(read(c.text), c.outcome) << c.text;
}

}  // namespace
}  // namespace torvale
