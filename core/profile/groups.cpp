#include "profile/groups.h"

#include <fmt/format.h>

#include <algorithm>
#include <unordered_map>

#include "dial/mesh_route_view.h"
#include "options/patterns.h"
#include "options/section_reader.h"
#include "profile/option_result.h"
#include "regex/name_filter.h"

namespace torvale {
namespace {

using Names = std::vector<std::string>;

// Fails when groups contain one another in a circle, or over so many levels that following them
// would take too much of the stack.
class NestingCheck {
  public:
    explicit NestingCheck(const std::vector<GroupConfig>& groups) {
        for (const GroupConfig& group : groups)
            groups_.emplace(group.name, &group);
    }

    void run(const std::vector<GroupConfig>& groups) {
        for (const GroupConfig& group : groups) {
            enter(group.name);
            while (!open_.empty())
                step();
        }
    }

  private:
    static constexpr size_t kOpen = 0;  // in place of a group's levels

    struct Open {
        const GroupConfig* group;
        size_t next = 0;
        size_t levels = 1;  // with those of the members seen so far
    };

    void enter(const std::string& name) {
        auto group = groups_.find(name);
        if (group == groups_.end()) return;  // a node
        auto [levels, is_new] = levels_.emplace(name, kOpen);
        if (is_new) {
            open_.push_back({group->second});
        } else if (levels->second == kOpen) {
            refuse_loop(name);
        } else {
            rise_above(levels->second);
        }
    }

    // For the group that is open on top, if there is one, whose member has so many levels.
    void rise_above(size_t levels) {
        constexpr size_t kMostLevels = 100;
        if (open_.empty()) return;
        Open& top = open_.back();
        top.levels = std::max(top.levels, levels + 1);
        if (top.levels > kMostLevels)
            throw OptionError(fmt::format("{}: proxy groups are nested over more than {} levels",
                                          top.group->name, kMostLevels));
    }

    void step() {
        Open& top = open_.back();
        if (top.next < top.group->proxies.size()) return enter(top.group->proxies[top.next++]);
        const size_t levels = top.levels;
        levels_[top.group->name] = levels;
        open_.pop_back();
        rise_above(levels);
    }

    [[noreturn]] void refuse_loop(const std::string& closing) const {
        Names names;
        for (const Open& open : open_)
            if (!names.empty() || open.group->name == closing) names.push_back(open.group->name);
        throw OptionError(
            fmt::format("loop is detected in ProxyGroup, please check following ProxyGroups: [{}]",
                        fmt::join(names, " ")));
    }

    std::unordered_map<std::string_view, const GroupConfig*> groups_;
    std::unordered_map<std::string_view, size_t> levels_;
    std::vector<Open> open_;
};

// Settles the members of groups against the names of the whole profile.
class MemberSettler {
  public:
    MemberSettler(Names nodes, const std::vector<ProxyProviderConfig>& providers,
                  const ProfileNames& names, std::vector<ProfileWarning>& warnings)
        : nodes_(std::move(nodes)), names_(names), warnings_(warnings) {
        for (const ProxyProviderConfig& provider : providers)
            providers_.push_back(provider.name);
        set_aside_.assign(names.set_aside.begin(), names.set_aside.end());
        for (Names* list : {&nodes_, &providers_, &set_aside_})
            std::ranges::sort(*list);
    }

    void settle(GroupConfig& group) {
        auto refuse = [&](std::string_view detail) {
            throw OptionError(fmt::format("{}: {}", group.name, detail));
        };

        settle_fallback(group);
        if (group.include_all_providers) group.use = providers_;
        Names dropped;
        if (group.include_all_proxies) {
            NameFilter filter(group.filter_patterns);
            auto passes = [&](const std::string& name) {
                return group.filter_patterns.empty() || filter.matches(name);
            };
            std::ranges::copy_if(nodes_, std::back_inserter(group.proxies), passes);
            for (const std::string& name : set_aside_)
                if (passes(name)) dropped.push_back(brief_name(name));
        }
        if (group.proxies.empty() && group.use.empty()) {
            if (!group.include_all_proxies) refuse("`use` or `proxies` missing");
            group.proxies = {group.empty_fallback};
        }
        bound_size(group, dropped);
        check_providers(group);

        const bool had_proxies = !group.proxies.empty();
        settle_proxies(group, dropped);
        if (had_proxies && std::ranges::binary_search(providers_, group.name))
            refuse("duplicate provider name");
        if (!dropped.empty())
            warn(group, "group_members_dropped",
                 fmt::format("dropped quarantined members: {}", fmt::join(dropped, ", ")));
        group.is_refused = had_proxies && group.proxies.empty() && group.use.empty();
        if (group.is_refused)
            warn(group, "group_refused",
                 "every member is unsupported, connections through this group are refused");
        if (names_.set_aside.contains(group.default_selected)) {
            warn(group, "group_default_ignored",
                 fmt::format("default-selected '{}' is unsupported and ignored",
                             group.default_selected));
            group.default_selected.clear();
        }
        constexpr uint32_t kUsualInterval = 300;
        if (group.kind != GroupConfig::Kind::Select && had_proxies && group.interval == 0)
            group.interval = kUsualInterval;
    }

  private:
    void settle_fallback(GroupConfig& group) const {
        if (group.empty_fallback.empty()) group.empty_fallback = "COMPATIBLE";
        const std::string& name = group.empty_fallback;
        if (!names_.is_known(name) || names_.groups.contains(name))
            throw OptionError(
                fmt::format("{}: empty fallback proxy '{}' not found", group.name, name));
    }

    // A short profile could ask for every node in every one of thousands of groups.
    void bound_size(const GroupConfig& group, const Names& dropped) {
        constexpr size_t kMostMembers = 2'000'000;
        for (const auto* names : {&group.proxies, &group.use, &dropped})
            for (const std::string& name : *names)
                members_ += 1 + name.size() / 64;  // a long name takes the place of several
        if (members_ > kMostMembers)
            throw OptionError(fmt::format("{}: more than {} members in all groups together",
                                          group.name, kMostMembers));
    }

    void check_providers(const GroupConfig& group) const {
        for (const std::string& name : group.use) {
            if (std::ranges::binary_search(providers_, name)) continue;
            if (name == "default" || names_.groups.contains(name))
                throw OptionError(fmt::format("proxy group {} can't contains in `use`", name));
            throw OptionError(fmt::format("{}: '{}' not found", group.name, name));
        }
    }

    void settle_proxies(GroupConfig& group, Names& dropped) const {
        std::erase_if(group.proxies, [&](const std::string& name) {
            if (names_.is_outbound(name)) return false;
            if (!names_.set_aside.contains(name))
                throw OptionError(fmt::format("{}: '{}' not found", group.name, name));
            dropped.push_back(brief_name(name));
            return true;
        });
    }

    void warn(const GroupConfig& group, std::string code, std::string message) {
        warnings_.push_back({.code = std::move(code),
                             .path = "proxy-groups." + group.name,
                             .message = std::move(message)});
    }

    // Each in the order of its bytes.
    Names nodes_;
    Names providers_;
    Names set_aside_;
    size_t members_ = 0;  // of all groups so far

    const ProfileNames& names_;
    std::vector<ProfileWarning>& warnings_;
};

}  // namespace

std::vector<GroupConfig> read_groups(const YamlSequence& entries,
                                     const std::vector<uint32_t>& lines,
                                     const std::vector<std::string>& nodes,
                                     const std::vector<ProxyProviderConfig>& providers,
                                     ProfileNames& names, std::vector<ProfileWarning>& warnings) {
    std::vector<GroupConfig> groups;
    size_t patterns = 0;
    for (size_t i = 0; i < entries.size(); ++i)
        at_line(lines, i, [&] {
            const YamlMapping& entry = *entries[i].mapping();
            const YamlValue* name = entry.find("name");
            if (!name || !name->text())
                throw OptionError(fmt::format("proxy group {}: missing name", i));
            std::vector<OptionNote> notes;
            groups.push_back(with_prefix(fmt::format("proxy group[{}]: ", i),
                                         [&] { return read_group(entry, notes); }));
            const GroupConfig& last = groups.back();
            patterns +=
                last.filter_patterns.size() + last.exclude_patterns.size() + last.priorities.size();
            bound_patterns(patterns);
            const std::string& group = last.name;
            if (names.is_outbound(group) || !names.groups.insert(group).second)
                throw OptionError(fmt::format("proxy group {}: the duplicate name", group));
            add_section_notes(warnings, fmt::format("proxy-groups.{}.", brief_name(group)), notes);
        });
    names.outbounds.insert(names.groups.begin(), names.groups.end());
    NestingCheck(groups).run(groups);

    MemberSettler settler(nodes, providers, names, warnings);
    for (size_t i = 0; i < groups.size(); ++i)
        at_line(lines, i, [&] {
            with_prefix(fmt::format("proxy group[{}]: ", i), [&] { settler.settle(groups[i]); });
        });
    return groups;
}

GroupConfig make_global_group(const std::vector<std::string>& nodes,
                              const std::vector<GroupConfig>& groups, bool has_mesh) {
    GroupConfig global{.name = "GLOBAL",
                       .proxies = {"DIRECT", "REJECT"},
                       .empty_fallback = "COMPATIBLE",
                       .expected_status = "*",
                       .lazy = true,
                       .is_synthesized = true};
    if (has_mesh) global.proxies.emplace_back(kMeshOutbound);
    global.proxies.insert(global.proxies.end(), nodes.begin(), nodes.end());
    for (const GroupConfig& group : groups)
        global.proxies.push_back(group.name);
    return global;
}

}  // namespace torvale
