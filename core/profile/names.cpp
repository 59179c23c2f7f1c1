#include "profile/names.h"

#include <algorithm>

#include "dial/mesh_route_view.h"

namespace torvale {
namespace {

constexpr std::string_view kBuiltin[] = {
    "DIRECT",      "REJECT",       "REJECT-DROP",    "PASS",           "PASS-RULE",
    "COMPATIBLE",  "GLOBAL",       "REJECT-NO-DROP", "REJECT-TINYGIF", "REJECT-IMG",
    "REJECT-DICT", "REJECT-ARRAY", "REJECT-200",     "REJECT-VIDEO",
};

}  // namespace

bool is_builtin_outbound(std::string_view name) {
    return std::ranges::find(kBuiltin, name) != std::end(kBuiltin);
}

ProfileNames::ProfileNames(bool mesh) : has_mesh(mesh) {
    for (std::string_view name : kBuiltin)
        if (name != "GLOBAL") outbounds.emplace(name);
    if (has_mesh) outbounds.emplace(kMeshOutbound);
}

}  // namespace torvale
