#include "profile/nodes.h"

#include <fmt/format.h>

#include <set>
#include <unordered_map>

#include "options/notes.h"
#include "profile/option_result.h"
#include "providers/provider_filter.h"

namespace torvale {
namespace {

void refuse_taken_name(const std::string& name, const ProfileNames& names) {
    const bool is_taken = names.is_outbound(name) && !is_builtin_outbound(name);
    if (is_taken || names.set_aside.contains(name))
        throw OptionError(fmt::format("proxy {} is the duplicate name", name));
}

// A node can't be used when the one that should carry it can't, and so on along the chain.
void set_aside_dependents(ProfileNodes& nodes, ProfileNames& names,
                          std::vector<ProfileWarning>& warnings) {
    std::unordered_multimap<std::string_view, size_t> dependents;  // by the name of the dialer
    std::set<size_t> lost;                                         // the first one is next
    for (size_t i = 0; i < nodes.accepted.size(); ++i) {
        const std::string& dialer = nodes.accepted[i].dialer_proxy;
        if (dialer.empty()) continue;
        dependents.emplace(dialer, i);
        if (names.set_aside.contains(dialer)) lost.insert(i);
    }
    std::vector<bool> is_lost(nodes.accepted.size());
    while (!lost.empty()) {
        const size_t index = lost.extract(lost.begin()).value();
        const NodeConfig& node = nodes.accepted[index];
        is_lost[index] = true;
        nodes.set_aside.push_back({node.name, node.type,
                                   fmt::format("dialer-proxy '{}' is not supported by this core",
                                               brief_name(node.dialer_proxy))});
        warnings.push_back(
            warn_set_aside(node.name, "proxies." + node.name, nodes.set_aside.back().reason));
        if (!is_builtin_outbound(node.name)) names.outbounds.erase(node.name);
        names.set_aside.insert(node.name);
        auto [first, last] = dependents.equal_range(node.name);
        for (; first != last; ++first)
            if (!is_lost[first->second]) lost.insert(first->second);
    }
    size_t index = 0;
    std::erase_if(nodes.accepted, [&](const NodeConfig&) { return is_lost[index++]; });
}

}  // namespace

ProfileNodes read_nodes(const YamlSequence& entries, const std::vector<uint32_t>& lines,
                        ProfileNames& names, std::vector<ProfileWarning>& warnings) {
    if (entries.size() > kMostNodes)
        throw OptionError(fmt::format("more than {} proxies", kMostNodes));
    ProfileNodes nodes;
    for (size_t i = 0; i < entries.size(); ++i)
        at_line(lines, i, [&] {
            NodeEntry entry = with_prefix(fmt::format("proxy {}: ", i),
                                          [&] { return read_node(*entries[i].mapping()); });
            if (auto* refused = std::get_if<RefusedNode>(&entry.node)) {
                refuse_taken_name(refused->name, names);
                names.set_aside.insert(refused->name);
                warnings.push_back(
                    warn_set_aside(refused->name, "proxies." + refused->name, refused->reason));
                nodes.set_aside.push_back(std::move(*refused));
                return;
            }
            NodeConfig& node = std::get<NodeConfig>(entry.node);
            refuse_taken_name(node.name, names);
            add_entry_notes(warnings, fmt::format("proxies[{}]", i),
                            {WarningSubject::Kind::Node, node.name}, entry.notes);
            names.outbounds.insert(node.name);
            nodes.accepted.push_back(std::move(node));
        });
    set_aside_dependents(nodes, names, warnings);
    return nodes;
}

void check_provider_nodes(const std::vector<ProxyProviderConfig>& providers,
                          std::vector<ProfileWarning>& warnings) {
    for (const ProxyProviderConfig& provider : providers) {
        auto* source = std::get_if<ProxyProviderConfig::Inline>(&provider.source);
        if (!source || source->proxies.empty()) continue;
        with_prefix(fmt::format("parse proxy provider {} error: ", provider.name), [&] {
            auto entries = filter_provider_entries(provider, source->proxies);
            if (!entries) throw OptionError(entries.error().text());
            for (size_t i = 0; i < entries->size(); ++i) {
                NodeEntry entry = with_prefix(fmt::format("proxy {}: ", i),
                                              [&] { return read_node(*(*entries)[i].mapping()); });
                std::string path =
                    fmt::format("proxy-providers.{}[{}]", brief_name(provider.name), i);
                if (auto* refused = std::get_if<RefusedNode>(&entry.node)) {
                    warnings.push_back(
                        warn_set_aside(refused->name, std::move(path), refused->reason));
                } else {
                    add_entry_notes(
                        warnings, path,
                        {WarningSubject::Kind::Node, std::get<NodeConfig>(entry.node).name},
                        entry.notes);
                }
            }
        });
    }
}

void check_dialers(const std::vector<NodeConfig>& nodes, const ProfileNames& names) {
    std::unordered_map<std::string_view, std::string_view> dialers;
    for (const NodeConfig& node : nodes) {
        if (node.dialer_proxy.empty()) continue;
        if (!names.is_known(node.dialer_proxy))
            throw OptionError(fmt::format("proxy [{}] dialer-proxy [{}] not found", node.name,
                                          node.dialer_proxy));
        dialers[node.name] = node.dialer_proxy;
    }

    // Walks that end mark their names, so that each name is walked once.
    std::unordered_map<std::string_view, size_t> walk_of;
    size_t walk = 0;
    for (const NodeConfig& node : nodes) {
        ++walk;
        auto dialer = dialers.find(node.name);
        while (dialer != dialers.end()) {
            auto [seen, is_new] = walk_of.emplace(dialer->first, walk);
            if (!is_new && seen->second == walk)
                throw OptionError(
                    fmt::format("proxy [{}] has circular dialer-proxy dependency", node.name));
            if (!is_new) break;
            dialer = dialers.find(dialer->second);
        }
    }
}

}  // namespace torvale
