#include "proxy/plain/nodes.h"

#include "outbound/direct.h"
#include "outbound/dns.h"
#include "outbound/node_stack.h"
#include "outbound/refusing.h"

namespace torvale {
namespace {

struct RematchOptions : NodeOptions {
    RematchTarget target;
};

}  // namespace

Result<std::shared_ptr<Outbound>> build_direct(const NodeConfig& node, const NodeSupplies&) {
    return std::make_shared<DirectOutbound>(node.kind, node.name, dial_settings_of(node));
}

Result<std::shared_ptr<Outbound>> build_reject(const NodeConfig& node, const NodeSupplies&) {
    return std::make_shared<RefusingOutbound>(node.name, node.kind);
}

Result<std::shared_ptr<Outbound>> build_dns(const NodeConfig& node, const NodeSupplies&) {
    return std::make_shared<DnsOutbound>(node.name);
}

std::shared_ptr<const NodeOptions> read_rematch_options(SectionReader& reader) {
    const auto name = reader.optional_text("target-rematch-name");
    const auto sub_rule = reader.optional_text("target-sub-rule");
    if (!name && !sub_rule)
        throw OptionError(
            "rematch requires at least one of target-rematch-name or target-sub-rule");
    RematchOptions options;
    options.target = {name.value_or(""), sub_rule.value_or("")};
    return std::make_shared<RematchOptions>(std::move(options));
}

Result<std::shared_ptr<Outbound>> build_rematch(const NodeConfig& node, const NodeSupplies&) {
    return std::make_shared<RefusingOutbound>(
        node.name, node.kind, static_cast<const RematchOptions&>(*node.options).target);
}

}  // namespace torvale
