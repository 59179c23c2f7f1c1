#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "async/task.h"
#include "probe/web.h"

namespace torvale {

enum class ServiceStatus : uint8_t {
    Failed,  // no answer, or one that can't be read
    TimedOut,
    Available,
    UnsupportedRegion,
    Restricted,
    Unavailable,
    Blocked,
    DisallowedIsp,
    OriginalsOnly,  // of its films, those that it has made itself
    ComingSoon,
};
constexpr std::array<std::string_view, 10> words(ServiceStatus) {
    return {"failed",      "timeout", "available",      "unsupported-region", "restricted",
            "unavailable", "blocked", "disallowed-isp", "originals-only",     "coming-soon"};
}

struct ServiceResult {
    ServiceStatus status = ServiceStatus::Failed;
    std::string region;  // where the service takes its visitor to be: "DE"; may be empty
    std::string ip;      // of the visitor, as the service sees it; may be empty
    std::vector<std::string> chain;
    std::chrono::milliseconds time{};
};

// A service that many people use, and how to find out whether it serves whoever comes from where an
// outbound leaves the network.
struct ProbedService {
    std::string_view name;
    Task<ServiceResult> (*probe)(const AskWeb* ask);  // `ask` has to outlive it
};

std::span<const ProbedService> probed_services();

}  // namespace torvale
