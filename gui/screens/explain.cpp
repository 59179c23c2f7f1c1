/*
 * Turns failures into words for the user and, where there is one, into an action to offer. A
 * ConnectFailure is judged by its kind first; the overloads taking an UnusableReason do the rest,
 * both for such failures and for callers that have only a reason. Whatever matches nothing ends in
 * a general sentence or in no action, so callers need no fallback of their own.
 */
#include "screens/explain.h"

#include "base/iso_time.h"
#include "texts/format.h"
#include "texts/texts.h"

namespace torvale {
namespace {

std::string reason_of(const ipc::ServiceFault& fault) {
    switch (fault.reason) {
        case ipc::ServiceFault::Reason::AddressInUse:
            return texts::address_in_use();
        case ipc::ServiceFault::Reason::AddressNotAvailable:
            return texts::address_not_available();
        case ipc::ServiceFault::Reason::PermissionDenied:
            return texts::permission_denied();
        case ipc::ServiceFault::Reason::Other:
            break;
    }
    // One particular message is a marker and gets a translated text. Others are shown as they
    // came.
    return fault.message == ipc::ServiceFault::kPassedBy ? texts::device_passed_by()
                                                         : fault.message;
}

}  // namespace

// Gives dashes both when the allowance is unknown and when its time can't be parsed, so the result
// can be put into a sentence without a check.
std::string reset_time(const App& app) {
    const auto left = app.left();
    const auto time = left ? parse_iso_time(left->free_resets_at) : std::nullopt;
    return time ? format_time(*time, *language) : "--:--";
}

// No reason is treated like Other, which gives the general sentence.
std::string explain(const App& app, std::optional<UnusableReason> reason) {
    switch (reason.value_or(UnusableReason::Other)) {
        case UnusableReason::NoTraffic:
            return texts::no_vip_data();
        case UnusableReason::Debt:
            return texts::vip_debt();
        case UnusableReason::FreeQuota:
            return texts::all_data_used(reset_time(app));
        case UnusableReason::Other:
            break;
    }
    return texts::node_unusable();
}

std::string explain(const App& app, const ConnectFailure& failure) {
    // Details that came with the failure win over the texts chosen by kind, and are shown
    // unchanged.
    if (!failure.details.empty()) return failure.details;
    switch (failure.kind) {
        case FailureKind::NoNode:
            return texts::no_such_node();
        case FailureKind::NoDevice:
            return texts::no_device();
        case FailureKind::Unusable:
            return explain(app, failure.reason);
        case FailureKind::Rejected:
            return texts::node_rejects();
        case FailureKind::Unreachable:
            return texts::node_unreachable();
        case FailureKind::TunDenied:
            return texts::rights_needed();
        case FailureKind::NobodyAsks:
            return texts::nobody_asks();
        case FailureKind::ResumeFailed:
            return texts::not_resumed();
        case FailureKind::NoHelper:
        case FailureKind::Engine:
            if (failure.device) return texts::device_failed(reason_of(*failure.device));
            break;
        case FailureKind::RoutingMissing:
            return texts::routing_missing();
        case FailureKind::UpdateRequired:
            return texts::update_first();
    }
    // Also reached by NoHelper and Engine when there is no device fault to tell more.
    return texts::core_failed();
}

// A timeout or a missing connection means that the core didn't answer, which is told apart from
// its having failed.
std::string explain_core(const Error& error) {
    const bool is_late = error.kind == ErrorKind::TimedOut || error.kind == ErrorKind::NotConnected;
    return is_late ? texts::core_not_running() : texts::core_failed();
}

std::optional<NextStep> next_step(App& app, std::optional<UnusableReason> reason) {
    // Missing data, debt and a used up free quota all lead to the same offer; without a known
    // reason there is none.
    if (reason.value_or(UnusableReason::Other) == UnusableReason::Other) return {};
    return NextStep{texts::get_vip_data(), [&app] { app.open_web("/app/invite"); }};
}

// Two kinds have an action of their own. The others are decided by the reason, whatever the kind,
// so a failure without a reason has no next step.
std::optional<NextStep> next_step(App& app, const ConnectFailure& failure) {
    switch (failure.kind) {
        case FailureKind::UpdateRequired:
            return NextStep{texts::download(), app.download_update};
        case FailureKind::RoutingMissing:
            return NextStep{texts::routing(), app.open_routing};
        default:
            return next_step(app, failure.reason);
    }
}

}  // namespace torvale
