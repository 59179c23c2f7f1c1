#include "ipc/api_error.h"

#include <fmt/format.h>

namespace torvale::ipc {
namespace {

struct Kind {
    std::string_view name;
    int32_t code;
};

// In the order of ApiError::Data.
constexpr Kind kKinds[] = {
    {"invalid_params", -32602}, {"unsupported", -32601}, {"not_found", -32010},
    {"rejected", -32011},       {"conflict", -32012},    {"cancelled", -32014},
    {"timeout", -32015},        {"unavailable", -32016}, {"payload_too_large", -32017},
    {"internal", -32603},
};
static_assert(std::size(kKinds) == std::variant_size_v<ApiError::Data>);

}  // namespace

ApiError::ApiError(Data about, std::string text)
    : code(kKinds[about.index()].code), message(std::move(text)), data(std::move(about)) {}

ApiError ApiError::not_found(std::string_view entity, std::string_view name) {
    return {NotFound{std::string(entity), std::string(name)},
            fmt::format("{} not found: {}", entity, name)};
}

ApiError ApiError::rejected(std::string message, bool fell_back) {
    Rejected about{.issues = {{.message = message}}};
    if (fell_back) about.fell_back = true;
    return {std::move(about), std::move(message)};
}

ApiError ApiError::too_large(uint64_t limit) {
    return {PayloadTooLarge{limit}, fmt::format("the message is larger than {} bytes", limit)};
}

ApiError ApiError::cancelled() {
    return {Cancelled{}, "the request was cancelled"};
}

std::string ApiError::text() const {
    return fmt::format("{}: {}", kKinds[data.index()].name, message);
}

}  // namespace torvale::ipc
