#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "json/json.h"

namespace torvale::ipc {

struct Issue {  // one problem in a profile, a request or a file
    std::optional<std::string> path = {};
    std::optional<uint32_t> line = {};
    std::optional<uint32_t> column = {};
    std::string message;

    void describe(json::Record& record) {
        record("path", path);
        record("line", line);
        record("column", column);
        record("message", message);
    }
};

// The kinds of failure that programs tell apart, each with what it is about.
struct InvalidParams {
    std::optional<std::string> path = {};  // the parameter at fault, "output.file"

    void describe(json::Record& record) {
        record.constant("kind", "invalid_params");
        record("path", path);
    }
};
struct Unsupported {
    std::optional<std::string> method = {};
    std::optional<std::string> capability = {};  // that this core or host lacks

    void describe(json::Record& record) {
        record.constant("kind", "unsupported");
        record("method", method);
        record("capability", capability);
    }
};
struct NotFound {
    std::string entity;  // "provider", "file"
    std::string name;

    void describe(json::Record& record) {
        record.constant("kind", "not_found");
        record("entity", entity);
        record("name", name);
    }
};
struct Rejected {
    std::vector<Issue> issues = {};
    std::optional<bool> fell_back = {};  // the engine runs the built-in default profile now
    std::optional<std::string> reason = {};

    void describe(json::Record& record) {
        record.constant("kind", "rejected");
        record("issues", issues);
        record("fellBack", fell_back);
        record("reason", reason);
    }
};
struct Conflict {
    std::optional<std::string> state = {};  // that forbids the request

    void describe(json::Record& record) {
        record.constant("kind", "conflict");
        record("state", state);
    }
};
struct Cancelled {
    void describe(json::Record& record) { record.constant("kind", "cancelled"); }
};
struct Timeout {
    std::optional<uint64_t> after = {};

    void describe(json::Record& record) {
        record.constant("kind", "timeout");
        record("after", after);
    }
};
struct Unavailable {
    std::optional<std::string> target = {};  // the service or peer

    void describe(json::Record& record) {
        record.constant("kind", "unavailable");
        record("target", target);
    }
};
struct PayloadTooLarge {
    uint64_t limit = 0;  // bytes

    void describe(json::Record& record) {
        record.constant("kind", "payload_too_large");
        record("limit", limit);
    }
};
struct Internal {
    void describe(json::Record& record) { record.constant("kind", "internal"); }
};

// How every method reports a failure: a message for people, and a kind with its fields for
// programs.
struct ApiError {
    using Data = std::variant<InvalidParams, Unsupported, NotFound, Rejected, Conflict, Cancelled,
                              Timeout, Unavailable, PayloadTooLarge, Internal>;

    int32_t code = 0;  // JSON-RPC's
    std::string message;
    Data data;

    ApiError() = default;
    ApiError(Data data, std::string message);  // with the code of the kind

    static ApiError not_found(std::string_view entity, std::string_view name);
    static ApiError rejected(std::string message, bool fell_back = false);
    static ApiError rejected(const Error& error) { return rejected(error.text()); }
    static ApiError too_large(uint64_t limit);
    static ApiError cancelled();

    std::string text() const;  // "conflict: core.init has not run"

    void describe(json::Record& record) {
        record("code", code);
        record("message", message);
        record("data", data);
    }
};

template <class T = void>
using ApiResult = std::expected<T, ApiError>;

}  // namespace torvale::ipc

namespace torvale {

// With this, TRY and CO_TRY work with an ApiResult too.
inline std::unexpected<ipc::ApiError> fail(ipc::ApiError error) {
    return std::unexpected(std::move(error));
}

}  // namespace torvale
