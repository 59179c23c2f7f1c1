/*
 * Turns a profile into the name that the user sees, and an error into a sentence in the user's
 * language. An error that carries no RoutingFault gets the general sentence.
 */
#include "routing/explain.h"

#include "routing/choice.h"
#include "texts/routing.h"
#include "texts/texts.h"

namespace torvale {

std::string name_of(const RoutingProfile& profile) {
    if (profile.kind == RoutingKind::AllProxy) return texts::all_through_vpn();
    if (profile.kind != RoutingKind::Preset) return profile.name;
    const bool is_chinese = *language == Language::Chinese && !profile.name_zh.empty();
    const std::string& name = is_chinese ? profile.name_zh : profile.name_en;
    // Without a name the id serves: "builtin:new" gives "new". An id without a colon is shown
    // whole, since npos + 1 is 0.
    return name.empty() ? profile.id.substr(profile.id.find(':') + 1) : name;
}

std::string explain_routing(const Error& error) {
    const auto* fault = error.find<RoutingFault>();
    if (!fault) return texts::something_wrong();
    switch (fault->kind) {
        case RoutingFaultKind::Invalid:
            return texts::check_entries();
        case RoutingFaultKind::Download:
            return texts::link_fails();
        case RoutingFaultKind::Format:
            return texts::link_is_other();
        case RoutingFaultKind::DataMissing:
            return texts::routing_data_missing();
        case RoutingFaultKind::ApplyFailed:
            return texts::routing_refused();
    }
    // Reached only by a value outside the listed kinds.
    return texts::something_wrong();
}

}  // namespace torvale
