#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "async/task.h"
#include "base/error.h"
#include "http_head/headers.h"
#include "ipc/events.h"
#include "ipc/stats.h"
#include "mitm/rules/records.h"
#include "mitm/rules/section.h"

namespace torvale {
class TunnelDialer;
}

namespace torvale::mitm {

// What has started a script, and what the script sees of it.
struct ScriptCall {
    struct Request {
        std::string id;  // the same for all scripts of an exchange
        std::string url;
        std::string method;
        http::Headers headers;
    };
    struct Response {
        uint16_t status = 0;
        http::Headers headers;
        std::optional<http::Headers> trailers;
    };

    // Of an exchange. The body is that of the response, if there is one; null: the script sees
    // none.
    std::optional<Request> request;
    std::optional<Response> response;
    std::shared_ptr<const std::string> body;

    // Of others.
    std::string trigger;
    std::string event;
    std::string domain;  // that a DNS script is asked for
    std::string rule;    // the connection that a rule script judges, as JSON

    // Go into the notifications that the script posts.
    std::optional<uint64_t> connection;
    std::optional<uint64_t> exchange;

    std::shared_ptr<TunnelDialer> tunnel;  // leads to the servers that it asks; handed to its host

    // Hears the lines of the script's console, and the texts of its notifications.
    std::function<void(std::string_view)> log;
};

// What the script has handed to `$done`, as it wrote it: names and values of headers may be
// invalid.
struct ScriptOutcome {
    struct Answer {
        uint16_t status = 0;  // 0: none that could be one
        std::optional<http::Headers> headers;
    };

    bool aborts = false;
    std::optional<std::string> url;
    uint16_t status = 0;
    std::optional<http::Headers> headers;
    std::optional<http::Headers> trailers;
    std::optional<Answer> answer;     // to a request, in place of the server's
    std::optional<std::string> body;  // of the answer, if there is one
    std::string value;                // JSON; of scripts that no exchange has started
};

// A question of a script to a server.
struct ScriptRequest {
    std::string method;
    std::string url;
    http::Headers headers;
    std::optional<std::string> body;
    std::optional<double> timeout;  // milliseconds, as the script gave them
    bool follows_redirects = true;
    bool skips_verification = false;
    std::shared_ptr<TunnelDialer> tunnel;  // that of the call
    uint64_t most = 0;                     // bytes that the answer's body may have
};

struct ScriptAnswer {
    uint16_t status = 0;
    http::Headers headers;
    std::string body;
    std::shared_ptr<const void> share;  // of the memory for bodies, to keep until it is handed on
};

// What running scripts may ask of the core.
class ScriptHost {
  public:
    virtual ~ScriptHost() = default;

    virtual std::optional<std::string> read(const std::string& key) = 0;

    // Nothing as the value removes the key. False: it isn't kept.
    virtual bool write(const std::string& key, std::optional<std::string> value) = 0;

    virtual void notify(ipc::ScriptNotificationEvent notification) = 0;

    // The script is told the error's text.
    virtual Task<Result<ScriptAnswer>> fetch(ScriptRequest request) = 0;
};

// Runs scripts and jq programs, which strangers write, in processes that have no rights, no files
// and no network. Whatever they do there ends in time, at the latest with the task that waits for
// them. It belongs to the main loop.
class ScriptRunner {
  public:
    // The limits are those that have their defaults.
    ScriptRunner(std::shared_ptr<ScriptHost> host, const Limits& limits);
    ~ScriptRunner();

    // For whatever begins from now on.
    void set_limits(const Limits& limits);

    // While memory is short, only scripts of rules and DNS run.
    void set_memory_is_short(bool is_short);

    // The bytes are those that are set aside for whatever runs.
    ipc::ScriptStats usage() const;

    // Waits for a free slot and for the script, for as long as its rule allows.
    Task<Result<ScriptOutcome>> run(Script rule, std::shared_ptr<const std::string> source,
                                    ScriptCall call);

    // What the program makes of a JSON text: its first output. Nothing: it has none, or can't be
    // applied to this text. Fails where the text had better be left alone: when there was no room
    // or time, or the output is longer than `most`. Either way the log says why.
    Task<Result<std::optional<std::string>>> jq(std::string program,
                                                std::shared_ptr<const std::string> text,
                                                uint64_t most);

    // Whether they compile: one result for each, in their order.
    Task<std::vector<Result<>>> check_jq(std::vector<std::string> programs);
    Task<std::vector<Result<>>> check_scripts(
        std::vector<std::shared_ptr<const std::string>> sources);

    struct State;

  private:
    const std::shared_ptr<State> state_;
};

}  // namespace torvale::mitm
