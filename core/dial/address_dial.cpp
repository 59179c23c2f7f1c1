#include "dial/address_dial.h"

#include <utility>

#include "dial/refusal.h"

namespace torvale::detail {

// The core has decided against the dial or can't make it: other addresses would fare no better.
// What a remote server refuses says nothing about the next address.
bool ends_dial(const Error& error) {
    if (is_resource_exhaustion(error)) return true;
    const auto* refusal = error.find<DialRefusal>();
    return refusal && refusal->reason != DialRefusal::Reason::TargetRefused;
}

Error join_errors(std::vector<Error> errors) {
    if (errors.empty()) return {ErrorKind::NotFound, "no address to dial"};
    for (Error& error : errors)
        if (error.find<DialRefusal>() || is_resource_exhaustion(error)) return std::move(error);
    if (errors.size() == 1) return std::move(errors[0]);
    const ErrorKind kind = errors[0].kind;
    auto joined = std::make_shared<JoinedDialError>();
    joined->errors = std::move(errors);
    return {kind, std::move(joined)};
}

}  // namespace torvale::detail
