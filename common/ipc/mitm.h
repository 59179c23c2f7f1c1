#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "ipc/method.h"
#include "json/json.h"

// The records of the methods about the local certificate authority, interception settings and
// scripts.
// Lines are numbered within what they stand in.
namespace torvale::ipc {

struct MitmCertificateInfo {
    std::string pem;
    std::string fingerprint;
    std::string subject;
    std::string not_before;
    std::string not_after;

    void describe(json::Record& record) {
        record("pem", pem);
        record("fingerprint", fingerprint);
        record("subject", subject);
        record("not-before", not_before);
        record("not-after", not_after);
    }
};

struct MitmCertificateResult {
    std::optional<MitmCertificateInfo> certificate;

    void describe(json::Record& record) { record("certificate", certificate); }
};

enum class MitmIssueKind : uint8_t {
    Syntax,
    Missing,
    Unknown,
    Unsupported,
    Invalid,
    Pattern,
    Jq,
    Resource,
    Script
};
constexpr std::array<std::string_view, 9> words(MitmIssueKind) {
    return {"syntax",  "missing", "unknown",  "unsupported", "invalid",
            "pattern", "jq",      "resource", "script"};
}

struct MitmIssue {
    uint32_t index = 0;
    MitmIssueKind kind = MitmIssueKind::Syntax;
    std::string message;

    void describe(json::Record& record) {
        record("index", index);
        record("kind", kind);
        record("message", message);
    }
};

enum class MitmUrlAction : uint8_t {
    Header,
    Redirect302,
    Redirect307,
    Reject,
    Reject200,
    RejectImage,
    RejectDict,
    RejectArray
};
constexpr std::array<std::string_view, 8> words(MitmUrlAction) {
    return {"header",     "302",        "307",         "reject",
            "reject-200", "reject-img", "reject-dict", "reject-array"};
}

enum class MitmHeaderAction : uint8_t { Add, Delete, Replace, ReplaceRegex, TextReplace };
constexpr std::array<std::string_view, 5> words(MitmHeaderAction) {
    return {"header-add", "header-del", "header-replace", "header-replace-regex",
            "header-text-replace"};
}

enum class MitmPhase : uint8_t { Request, Response };
constexpr std::array<std::string_view, 2> words(MitmPhase) {
    return {"request", "response"};
}

enum class MitmDataType : uint8_t { Text, TinyGif, Base64, File };
constexpr std::array<std::string_view, 4> words(MitmDataType) {
    return {"text", "tiny-gif", "base64", "file"};
}

enum class MitmScriptKind : uint8_t { HttpRequest, HttpResponse, Cron, Event, Generic, Rule, Dns };
constexpr std::array<std::string_view, 7> words(MitmScriptKind) {
    return {"httpRequest", "httpResponse", "cron", "event", "generic", "rule", "dns"};
}

struct MitmUrlRewrite {
    std::string pattern;
    MitmUrlAction action = MitmUrlAction::Header;
    std::optional<std::string> replacement;
    std::optional<std::string> request_head;

    void describe(json::Record& record) {
        record.constant("type", "urlRewrite");
        record("pattern", pattern);
        record("action", action);
        record("replacement", replacement);
        record("requestHead", request_head);
    }
};

struct MitmHeaderRewrite {
    MitmPhase phase = MitmPhase::Request;
    std::string pattern;
    std::optional<std::string> request_head;
    std::optional<std::string> response_head;
    MitmHeaderAction action = MitmHeaderAction::Add;
    std::optional<std::string> name;
    std::optional<std::string> value;
    std::optional<std::string> regex;
    std::optional<std::string> replacement;

    void describe(json::Record& record) {
        record.constant("type", "headerRewrite");
        record("phase", phase);
        record("pattern", pattern);
        record("requestHead", request_head);
        record("responseHead", response_head);
        record("action", action);
        record("name", name);
        record("value", value);
        record("regex", regex);
        record("replacement", replacement);
    }
};

struct MitmBodyReplacement {
    std::string regex;
    std::string replacement;

    void describe(json::Record& record) {
        record("regex", regex);
        record("replacement", replacement);
    }
};

struct MitmBodyRewrite {
    MitmPhase phase = MitmPhase::Request;
    std::string pattern;
    std::optional<std::string> request_head;
    std::optional<std::string> response_head;
    std::vector<MitmBodyReplacement> replacements;
    std::optional<std::string> jq;

    void describe(json::Record& record) {
        record.constant("type", "bodyRewrite");
        record("phase", phase);
        record("pattern", pattern);
        record("requestHead", request_head);
        record("responseHead", response_head);
        record("replacements", replacements);
        record("jq", jq);
    }
};

struct MitmHeader {
    std::string name;
    std::string value;

    void describe(json::Record& record) {
        record("name", name);
        record("value", value);
    }
};

struct MitmMapLocal {
    std::string pattern;
    std::optional<std::string> request_head;
    MitmDataType data_type = MitmDataType::Text;
    std::string data;
    std::optional<uint16_t> status;
    std::vector<MitmHeader> headers;
    std::string content_type;

    void describe(json::Record& record) {
        record.constant("type", "mapLocal");
        record("pattern", pattern);
        record("requestHead", request_head);
        record("dataType", data_type);
        record("data", data);
        record("status", status);
        record("headers", headers);
        record("contentType", content_type);
    }
};

struct MitmScript {
    std::string name;
    MitmScriptKind kind = MitmScriptKind::HttpRequest;
    std::string path;
    std::optional<std::string> pattern;
    std::optional<std::string> request_head;
    std::optional<std::string> response_head;
    std::optional<std::string> cronexp;
    std::optional<std::string> event;
    bool requires_body = false;
    bool binary_body = false;
    std::optional<int64_t> max_size;
    uint64_t timeout_ms = 0;

    void describe(json::Record& record) {
        record.constant("type", "script");
        record("name", name);
        record("kind", kind);
        record("path", path);
        record("pattern", pattern);
        record("requestHead", request_head);
        record("responseHead", response_head);
        record("cronexp", cronexp);
        record("event", event);
        record("requiresBody", requires_body);
        record("binaryBody", binary_body);
        record("maxSize", max_size);
        record("timeoutMs", timeout_ms);
    }
};

struct MitmHostEntry {
    std::string host;
    std::optional<uint16_t> port;
    bool exclude = false;
    std::optional<std::string> reason;

    void describe(json::Record& record) {
        record("host", host);
        record("port", port);
        record("exclude", exclude);
        record("reason", reason);
    }
};

struct MitmHosts {
    std::vector<MitmHostEntry> entries;

    void describe(json::Record& record) {
        record.constant("type", "hosts");
        record("entries", entries);
    }
};

struct MitmSourceEntry {
    std::string network;
    bool exclude = false;

    void describe(json::Record& record) {
        record("network", network);
        record("exclude", exclude);
    }
};

struct MitmSources {
    std::vector<MitmSourceEntry> entries;

    void describe(json::Record& record) {
        record.constant("type", "sources");
        record("entries", entries);
    }
};

// How one line of the settings was understood.
using MitmLineView = std::variant<MitmUrlRewrite, MitmHeaderRewrite, MitmBodyRewrite, MitmMapLocal,
                                  MitmScript, MitmHosts, MitmSources>;

struct MitmLineEntry {
    uint32_t index = 0;
    MitmLineView view;

    void describe(json::Record& record) {
        record("index", index);
        record("view", view);
    }
};

struct MitmValidateResult {
    std::map<std::string, std::vector<MitmIssue>> issues;
    std::map<std::string, std::vector<MitmLineEntry>> views;

    void describe(json::Record& record) {
        record("issues", issues);
        record("views", views);
    }
};

struct MitmValidateParams {
    json::Raw config;  // as the profile's `mitm` section

    void describe(json::Record& record) { record("config", config); }
};

struct MitmIssueParams {
    std::string host;

    void describe(json::Record& record) { record("host", host); }
};

struct MitmPem {
    std::string pem;

    void describe(json::Record& record) { record("pem", pem); }
};

struct MitmScriptParams {
    std::string name;

    void describe(json::Record& record) { record("name", name); }
};

// A script that fails is an answer too.
struct MitmScriptOutput {
    std::vector<std::string> logs;
    std::string result;
    std::string error;

    void describe(json::Record& record) {
        record("logs", logs);
        record.unless_empty("result", result);
        record.unless_empty("error", error);
    }
};

struct MitmScriptResult {
    MitmScriptOutput result;

    void describe(json::Record& record) { record("result", result); }
};

struct MitmCertificate : MitmMethod<"mitm.certificate", Nothing, MitmCertificateResult> {};
struct MitmGenerateCertificate
    : MitmMethod<"mitm.generateCertificate", Nothing, MitmCertificateResult> {};
struct MitmIssueCertificate : MitmMethod<"mitm.issueCertificate", MitmIssueParams, MitmPem> {};
struct MitmValidate : MitmMethod<"mitm.validate", MitmValidateParams, MitmValidateResult> {};
struct MitmRunScript : MitmMethod<"mitm.runScript", MitmScriptParams, MitmScriptResult> {};

}  // namespace torvale::ipc
