#pragma once

#include <string>
#include <string_view>
#include <unordered_set>

namespace torvale {

struct TextHash : std::hash<std::string_view> {
    using is_transparent = void;
};
using NameSet = std::unordered_set<std::string, TextHash, std::equal_to<>>;

// DIRECT, REJECT and the others that every profile may refer to.
bool is_builtin_outbound(std::string_view name);

// What the names in a profile can stand for. The sets fill up as the profile is read, and every
// reference is checked against them.
struct ProfileNames {
    explicit ProfileNames(bool has_mesh);

    // For the references of groups and dialers, which can't reach the built-in group GLOBAL.
    bool is_outbound(std::string_view name) const { return outbounds.contains(name); }
    bool is_known(std::string_view name) const {
        return is_outbound(name) || set_aside.contains(name);
    }

    NameSet outbounds;  // built-in ones, nodes and groups
    NameSet groups;
    NameSet set_aside;  // nodes that this core doesn't build
    bool has_mesh;
};

}  // namespace torvale
