#pragma once

#include <expected>
#include <optional>
#include <string>
#include <utility>

#include "ipc/mitm_modules.h"

namespace torvale {
namespace mitm {

using Reason = ipc::MitmIgnoredReason;

// Why a line of a module is left out.
struct Refusal {
    Reason reason = Reason::Unreadable;
    std::optional<std::string> detail;
};

template <class T = void>
using Taken = std::expected<T, Refusal>;

inline std::unexpected<Refusal> refuse(Reason reason, std::optional<std::string> detail = {}) {
    return std::unexpected(Refusal{reason, std::move(detail)});
}
inline std::unexpected<Refusal> unreadable(std::string detail) {
    return refuse(Reason::Unreadable, std::move(detail));
}

}  // namespace mitm

// Lets TRY pass such refusals on.
inline std::unexpected<mitm::Refusal> fail(mitm::Refusal refusal) {
    return std::unexpected(std::move(refusal));
}

}  // namespace torvale
