#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "json/json.h"

// What the GUI and the helper service say to each other: HTTP on loopback, with these records as
// bodies. `GET /ping?coreSha256=` tells whether the service is the right one, `POST /start` and
// `POST /stop` run the core, `GET /logs` has the last lines.
namespace torvale::ipc {

inline constexpr const char* kHelperProgram = "QuillmontHelperService";
inline constexpr const char* kHelperFolder =
    "/opt/QuillmontHelperService";  // where it is installed
inline constexpr const char* kHelperRuntimeFolder = "/run/QuillmontHelperService";

// The version stands in a header of each answer to a ping.
inline constexpr std::string_view kHelperVersionHeader = "x-quillmont-helper-protocol";
inline constexpr std::string_view kHelperVersion = "10";

// In the log before how the core has ended, when nobody had asked for that.
inline constexpr std::string_view kCoreEnded = "Core exited on its own: ";

struct HelperStart {
    std::string address;     // where the GUI waits for the core
    std::string session_id;  // the session token

    void describe(json::Record& record) {
        record("address", address);
        record("sessionId", session_id);
        record.nothing_else();
    }
};

struct HelperStarted {
    std::string session_id;
    uint32_t pid = 0;

    void describe(json::Record& record) {
        record("sessionId", session_id);
        record("pid", pid);
    }
};

struct HelperStop {
    std::string session_id;

    void describe(json::Record& record) {
        record("sessionId", session_id);
        record.nothing_else();
    }
};

struct HelperStopped {
    std::string session_id;
    bool stopped = false;
    std::optional<std::string> reason;  // why not: "notRunning", "sessionMismatch"

    void describe(json::Record& record) {
        record("sessionId", session_id);
        record("stopped", stopped);
        record("reason", reason);
    }
};

struct HelperFailureDetails {
    int32_t os_error = 0;

    void describe(json::Record& record) { record("osError", os_error); }
};

struct HelperFailure {
    std::string code;
    std::string message;
    std::optional<HelperFailureDetails> details;

    void describe(json::Record& record) {
        record("code", code);
        record("message", message);
        record("details", details);
    }
};

}  // namespace torvale::ipc
