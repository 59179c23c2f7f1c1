#include "group/type_names.h"

#include "group/group.h"

namespace torvale {

std::string_view name_of(GroupConfig::Kind kind) {
    constexpr std::string_view kNames[] = {"Selector", "URLTest", "Fallback", "LoadBalance",
                                           "Smart"};
    return kNames[size_t(kind)];
}

std::string_view type_name_of(const Entry& entry) {
    if (const Group* group = entry.group()) return name_of(group->config().kind);
    if (const Outbound* outbound = entry.outbound()) return outbound->node_info().kind.name;
    return entry.unsupported()->type;
}

}  // namespace torvale
