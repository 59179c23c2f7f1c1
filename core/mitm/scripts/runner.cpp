#include "mitm/scripts/runner.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>

#include "async/race.h"
#include "async/runtime.h"
#include "async/task_set.h"
#include "base/unless_empty.h"
#include "base/utf8.h"
#include "log/log.h"
#include "mitm/scripts/texts.h"
#include "mitm/scripts/worker_pool.h"

namespace torvale::mitm {

using namespace std::chrono_literals;
using script_worker::Content;
using script_worker::Message;
using Use = WorkerPool::Use;

struct ScriptRunner::State {
    std::shared_ptr<ScriptHost> host;
    std::shared_ptr<WorkerPool> workers;
    uint64_t longest_body = 0;
    bool memory_is_short = false;
};

namespace {

constexpr auto kJqLimit = 5s;
constexpr auto kCheckLimit = 5s;
constexpr size_t kLongestKey = 64 * 1024;
constexpr size_t kLargestValue = 4 * 1024 * 1024;
constexpr size_t kLargestAtOnce = 256 * 1024;  // copying more takes too long for the main loop

// A script may talk as much as it likes, but no faster than the core cares to listen. What it asks
// its store costs less than lines for the log, and it waits for the answers.
constexpr size_t kFreeMessages = 1000;
constexpr size_t kLinesPerPause = 4;
constexpr size_t kQuestionsPerPause = 64;

constexpr size_t kLongestNotification = 64 * 1024;  // bytes of all its texts

bool may_take_long(Script::Kind kind) {
    return kind == Script::Kind::Cron || kind == Script::Kind::Event ||
           kind == Script::Kind::Generic;
}

Clock::duration time_limit(const Script& rule) {
    const std::chrono::duration<double> most = may_take_long(rule.kind) ? 3600s : 60s;
    const std::chrono::duration<double> wanted(rule.timeout.value_or(5));
    return std::chrono::duration_cast<Clock::duration>(wanted < most ? wanted : most);
}

// Whether the script was written for the other set of functions.
bool is_for_other_interface(std::string_view source) {
    const auto has_any = [&](std::initializer_list<std::string_view> names) {
        return std::ranges::any_of(names, [&](auto name) { return source.contains(name); });
    };
    return has_any({"$task.fetch", "$prefs.", "$notify("}) &&
           !has_any({"$httpClient", "$persistentStore", "$notification"});
}

Task<Result<Content>> make_content(std::shared_ptr<const std::string> bytes, Content::Form form) {
    if (!bytes) co_return Content();
    if (bytes->size() <= kLargestAtOnce) co_return Content(*bytes, form);
    co_return co_await run_blocking(
        [bytes = std::move(bytes), form] { return Content::sealed(*bytes, form); });
}

Task<Result<std::string>> take(Content content) {
    if (content.size() <= kLargestAtOnce) co_return content.take();
    co_return co_await run_blocking(
        [content = std::move(content)]() mutable { return content.take(); });
}

Task<Result<std::optional<std::string>>> take_optional(Content content) {
    if (!content) co_return std::nullopt;
    co_return CO_TRY(co_await take(std::move(content)));
}

// Reads a text that a script has written: away from the main loop if it is long.
template <class T>
Task<Result<T>> read(std::string text, Result<T> (*reader)(std::string_view)) {
    if (text.size() <= kLargestAtOnce) co_return reader(text);
    co_return co_await run_blocking([text = std::move(text), reader] { return reader(text); });
}

Message make_message(Message::Kind kind, uint64_t number, auto... contents) {
    Message message{.kind = kind, .number = number};
    (message.contents.push_back(std::move(contents)), ...);
    return message;
}

// Lets a worker do one thing that needs nothing of the core.
Task<Result<Message>> order(Worker* worker, Message what) {
    CO_TRY(co_await worker->send(std::move(what)));
    co_return co_await worker->receive();
}

// The core's side of a running script.
class Conversation {
  public:
    Conversation(const ScriptRunner::State& state, Worker& worker, const Script& rule,
                 const ScriptCall& call)
        : state_(state), worker_(worker), rule_(rule), call_(call) {}

    // Until the script has ended, in whatever way.
    Task<Result<Message>> run(Message order) {
        CO_TRY(co_await worker_.send(std::move(order)));
        size_t lines = 0, questions = 0;
        for (;;) {
            Message message = CO_TRY(co_await next_message());
            message.contents.resize(std::max<size_t>(message.contents.size(), 4));  // missing: none
            if (message.kind == Message::Kind::Done || message.kind == Message::Kind::Failed)
                co_return message;
            const bool is_question =
                message.kind == Message::Kind::Read || message.kind == Message::Kind::Write;
            CO_TRY(co_await serve(std::move(message)));
            size_t& heard = is_question ? questions : lines;
            const size_t per_pause = is_question ? kQuestionsPerPause : kLinesPerPause;
            if (++heard > kFreeMessages && heard % per_pause == 0) co_await sleep(1ms);
        }
    }

  private:
    struct Fetched {
        Message answer;
        std::shared_ptr<const void> share;  // of memory, until the answer has been sent
    };

    // Lets the requests of the script go on meanwhile.
    Task<Result<Message>> next_message() {
        while (requests_.is_owed()) {
            auto next = co_await race(worker_.receive(), requests_.next());
            if (next.index() == 0) co_return std::get<0>(std::move(next));
            Fetched fetched = CO_TRY(std::get<1>(std::move(next)).second);
            CO_TRY(co_await worker_.send(std::move(fetched.answer)));
            --unanswered_;
        }
        co_return co_await worker_.receive();
    }

    Task<Result<>> serve(Message message) {
        auto& contents = message.contents;
        switch (message.kind) {
            case Message::Kind::Log: {
                const std::string level = CO_TRY(co_await take(std::move(contents[0])));
                log(level, CO_TRY(co_await take(std::move(contents[1]))));
                break;
            }
            case Message::Kind::Notify:
                if (!is_short_notification(contents)) break;
                notify(CO_TRY(co_await take(std::move(contents[0]))),
                       CO_TRY(co_await take(std::move(contents[1]))),
                       CO_TRY(co_await take(std::move(contents[2]))),
                       CO_TRY(co_await take(std::move(contents[3]))));
                break;
            case Message::Kind::Read: {
                std::optional<std::string> value;
                if (contents[0].size() <= kLongestKey)
                    value = state_.host->read(CO_TRY(contents[0].take()));
                co_return co_await worker_.send(make_message(
                    Message::Kind::Stored, 0, value ? Content(std::move(*value)) : Content()));
            }
            case Message::Kind::Write: {
                const bool is_kept =
                    contents[0].size() <= kLongestKey &&
                    CO_TRY(co_await write(CO_TRY(contents[0].take()), std::move(contents[1])));
                co_return co_await worker_.send(make_message(Message::Kind::Stored, is_kept));
            }
            case Message::Kind::Fetch:
                // Workers keep to this themselves, as long as they are what they should be.
                if (++unanswered_ > script_worker::kMostRequests)
                    co_return fail(ErrorKind::InvalidData);
                requests_.start(
                    fetch(state_.host, std::move(message), call_.tunnel, state_.longest_body));
                break;
            default:
                co_return fail(ErrorKind::InvalidData);
        }
        co_return Result<>{};
    }

    void log(const std::string& level, const std::string& line) {
        if (level == "debug")
            log_debug("[MITM] {}: {}", rule_.name, line);
        else if (level == "warn")
            log_warning("[MITM] {}: {}", rule_.name, line);
        else if (level == "error")
            log_error("[MITM] {}: {}", rule_.name, line);
        else
            log_info("[MITM] {}: {}", rule_.name, line);
        if (call_.log) call_.log(line);
    }

    // A link that is cut leads elsewhere: so the texts go whole, or not at all.
    bool is_short_notification(const std::vector<Content>& texts) const {
        size_t size = 0;
        for (const Content& text : texts)
            size += text.size();
        if (size > kLongestNotification)
            log_warning("[MITM] {} posted a notification of {} bytes, over the {} KB one may take",
                        rule_.name, size, kLongestNotification >> 10);
        return size <= kLongestNotification;
    }

    void notify(std::string title, std::string subtitle, std::string body, std::string url) {
        log_info("[MITM] {} posted a notification", rule_.name);
        std::string lines;
        for (const std::string* text : {&title, &subtitle, &body})
            if (!text->empty()) lines.append(lines.empty() ? "" : "\n").append(*text);
        if (call_.log) call_.log(lines);
        state_.host->notify({.script = rule_.name,
                             .title = std::move(title),
                             .subtitle = unless_empty(std::move(subtitle)),
                             .body = unless_empty(std::move(body)),
                             .url = unless_empty(std::move(url)),
                             .at = uint64_t(Clock::wall().time_since_epoch() / 1ms),
                             .connection = call_.connection,
                             .exchange = call_.exchange});
    }

    Task<Result<bool>> write(std::string key, Content value) {
        if (value.size() > kLargestValue) {
            log_warning("[MITM] a script stored {} bytes under {}, over the {} MB a value may take",
                        value.size(), key, kLargestValue >> 20);
            co_return false;
        }
        auto text = CO_TRY(co_await take_optional(std::move(value)));
        co_return state_.host->write(key, std::move(text));
    }

    static Task<Result<Fetched>> fetch(std::shared_ptr<ScriptHost> host, Message message,
                                       std::shared_ptr<TunnelDialer> tunnel, uint64_t most) {
        const uint64_t number = message.number;
        std::string text = CO_TRY(co_await take(std::move(message.contents[0])));
        Result<AskedRequest> asked = co_await read(std::move(text), read_request);
        if (!asked)
            co_return Fetched{make_message(Message::Kind::Fetched, number,
                                           Content(describe_answer(fail(asked.error()))),
                                           Content())};
        asked->request.body = CO_TRY(co_await take_optional(std::move(message.contents[1])));
        asked->request.tunnel = std::move(tunnel);
        asked->request.most = most;
        Result<ScriptAnswer> answer = co_await host->fetch(std::move(asked->request));
        Content body;
        if (answer)
            body = CO_TRY(co_await make_content(
                std::make_shared<const std::string>(std::move(answer->body)),
                asked->wants_bytes ? Content::Form::Bytes : Content::Form::Text));
        co_return Fetched{make_message(Message::Kind::Fetched, number,
                                       Content(describe_answer(answer)), std::move(body)),
                          answer ? std::move(answer->share) : nullptr};
    }

    const ScriptRunner::State& state_;
    Worker& worker_;
    const Script& rule_;
    const ScriptCall& call_;
    TaskSet<Result<Fetched>> requests_;
    size_t unanswered_ = 0;  // of them
};

Task<Result<ScriptOutcome>> run_script(const ScriptRunner::State* state, WorkerPool::Lease* lease,
                                       const Script* rule,
                                       std::shared_ptr<const std::string> source,
                                       const ScriptCall* call) {
    const bool is_other = is_for_other_interface(*source);
    const bool shows_bytes = is_other ? call->body && !is_utf8(*call->body) : rule->binary_body;
    Message order =
        make_message(Message::Kind::RunScript, state->longest_body,
                     CO_TRY(co_await make_content(std::move(source), Content::Form::Text)),
                     Content(describe_call(*rule, *call, is_other)),
                     CO_TRY(co_await make_content(
                         call->body, shows_bytes ? Content::Form::Bytes : Content::Form::Text)));
    Worker* const worker = CO_TRY(co_await lease->start());
    Result<Message> end =
        co_await Conversation(*state, *worker, *rule, *call).run(std::move(order));
    if (!end) co_return fail(ErrorKind::Cancelled, "the script was cancelled");
    lease->has_finished();
    std::string text = CO_TRY(co_await take(std::move(end->contents[0])));
    if (end->kind == Message::Kind::Failed) co_return fail(ErrorKind::Other, std::move(text));
    ScriptOutcome outcome = CO_TRY(co_await read(std::move(text), read_outcome));
    outcome.body = CO_TRY(co_await take_optional(std::move(end->contents[1])));
    co_return outcome;
}

}  // namespace

ScriptRunner::ScriptRunner(std::shared_ptr<ScriptHost> host, const Limits& limits)
    : state_(std::make_shared<State>(std::move(host), std::make_shared<WorkerPool>(limits),
                                     uint64_t(limits.max_body_size))) {}

ScriptRunner::~ScriptRunner() = default;

void ScriptRunner::set_limits(const Limits& limits) {
    state_->workers->set_limits(limits);
    state_->longest_body = uint64_t(limits.max_body_size);
}

void ScriptRunner::set_memory_is_short(bool is_short) {
    state_->memory_is_short = is_short;
    if (is_short) state_->workers->end_idle();
}

ipc::ScriptStats ScriptRunner::usage() const {
    uint64_t taken = 0, most = 0;
    for (const Use use : {Use::Scripts, Use::Rules, Use::Dns}) {
        taken += state_->workers->usage(use).taken;
        most += state_->workers->usage(use).most;
    }
    const auto [jq, most_jq, memory] = state_->workers->usage(Use::Jq);
    return {.quick_js_slots = {taken, most},
            .quick_js_bytes = {taken * memory, most * memory},
            .jq_slots = {jq, most_jq},
            .jq_tree_bytes = {jq * memory, most_jq * memory}};
}

Task<Result<ScriptOutcome>> ScriptRunner::run(Script rule,
                                              std::shared_ptr<const std::string> source,
                                              ScriptCall call) {
    const std::shared_ptr<State> state = state_;
    const auto deadline = Clock::now() + time_limit(rule);
    const Use use = rule.kind == Script::Kind::Rule  ? Use::Rules
                    : rule.kind == Script::Kind::Dns ? Use::Dns
                                                     : Use::Scripts;
    auto slot =
        co_await race(WorkerPool::take(state->workers, use), sleep(deadline - Clock::now()));
    if (slot.index() == 1)
        co_return fail(ErrorKind::OutOfResources, "every script slot stayed taken");
    if (state->memory_is_short && use == Use::Scripts)
        co_return fail(ErrorKind::OutOfResources, "scripts are paused, memory is short");
    auto end =
        co_await race(run_script(state.get(), &std::get<0>(slot), &rule, std::move(source), &call),
                      sleep(deadline - Clock::now()));
    if (end.index() == 1) co_return fail(ErrorKind::TimedOut, "the script ran out of time");
    co_return std::get<0>(std::move(end));
}

Task<Result<std::optional<std::string>>> ScriptRunner::jq(std::string program,
                                                          std::shared_ptr<const std::string> text,
                                                          uint64_t most) {
    const std::shared_ptr<State> state = state_;
    auto slot = co_await race(WorkerPool::take(state->workers, Use::Jq), sleep(kJqLimit));
    if (slot.index() == 1) {
        log_warning("[MITM] no room for a jq evaluation within {}, the body passes on as it came",
                    "5s");
        co_return fail(ErrorKind::OutOfResources);
    }
    auto& lease = std::get<0>(slot);
    Message what =
        make_message(Message::Kind::RunJq, most, Content(std::move(program)),
                     CO_TRY(co_await make_content(std::move(text), Content::Form::Text)));
    const Result<Worker*> worker = co_await lease.start();
    if (!worker) {
        log_warning("[MITM] failed to start jq evaluation thread: {}", worker.error().text());
        co_return fail(worker.error());
    }
    auto end = co_await race(order(*worker, std::move(what)), sleep(kJqLimit));
    if (end.index() == 1) {
        log_warning("[MITM] a body rewrite ran past {}, the body passes on as it came", "5s");
        co_return fail(ErrorKind::TimedOut);
    }
    Result<Message>& answer = std::get<0>(end);
    if (!answer) {
        log_warning("[MITM] a jq body rewrite ended unexpectedly");
        co_return fail(answer.error());
    }
    lease.has_finished();
    if (answer->contents.empty()) co_return std::nullopt;
    std::string said = CO_TRY(co_await take(std::move(answer->contents[0])));
    if (answer->kind == Message::Kind::Done) co_return said;
    switch (Message::Failure(answer->number)) {
        case Message::Failure::NotJson:
            log_debug("[MITM] jq rewrite skipped: {}", said);
            co_return std::nullopt;
        case Message::Failure::TooLong:
            log_debug("[MITM] jq rewrite: {}, the body passes on as it came", said);
            co_return fail(ErrorKind::OutOfResources);
        default:
            log_warning("[MITM] jq rewrite failed: {}", said);
            co_return std::nullopt;
    }
}

namespace {

using Source = std::shared_ptr<const std::string>;

// Fails with `Cancelled` where a worker has died over it, or there was none: that says little of
// the source.
Task<Result<>> check(std::shared_ptr<WorkerPool> workers, Message::Kind kind, Source source) {
    const auto no_answer = fail(ErrorKind::Cancelled);
    WorkerPool::Lease lease = co_await WorkerPool::take(workers, Use::Checks);
    auto content = co_await make_content(source, Content::Form::Text);
    const auto worker = co_await lease.start();
    if (!content || !worker) co_return no_answer;
    Message what = make_message(kind, 0, std::move(*content));
    auto end = co_await race(order(*worker, std::move(what)), sleep(kCheckLimit));
    if (end.index() == 1) co_return fail(ErrorKind::TimedOut, "it takes too long to compile");
    Result<Message>& answer = std::get<0>(end);
    if (!answer) co_return no_answer;
    lease.has_finished();
    if (answer->kind == Message::Kind::Done) co_return Result<>{};
    if (answer->contents.empty()) co_return fail(ErrorKind::InvalidData);
    co_return fail(ErrorKind::InvalidInput, CO_TRY(co_await take(std::move(answer->contents[0]))));
}

Task<std::vector<Result<>>> check_all(std::shared_ptr<WorkerPool> workers, Message::Kind kind,
                                      std::vector<Source> sources) {
    const auto is_open = [](const Result<>& result) {
        return !result && result.error().kind == ErrorKind::Cancelled;
    };
    TaskSet<Result<>> checks;
    for (const Source& source : sources)
        checks.start(check(workers, kind, source));
    std::vector<Result<>> results(sources.size());
    while (checks.is_owed()) {
        auto [number, result] = co_await checks.next();
        results[number] = std::move(result);
    }
    // Once more, alone. Only an answer condemns a source.
    for (size_t i = 0; i < sources.size(); ++i) {
        if (is_open(results[i])) results[i] = co_await check(workers, kind, sources[i]);
        if (is_open(results[i])) results[i] = {};
    }
    co_return results;
}

// All programs as one, which compiles if each of them does.
std::string join_jq(const std::vector<std::string>& programs) {
    std::string definitions, calls;
    for (size_t i = 0; i < programs.size(); ++i) {
        definitions += fmt::format("def __{}: (\n{}\n);", i, programs[i]);
        calls += fmt::format("{}__{}", i > 0 ? ", " : "", i);
    }
    return definitions + calls;
}

}  // namespace

Task<std::vector<Result<>>> ScriptRunner::check_jq(std::vector<std::string> programs) {
    if (programs.size() > 1 &&
        co_await check(state_->workers, Message::Kind::CheckJq,
                       std::make_shared<const std::string>(join_jq(programs))))
        co_return std::vector<Result<>>(programs.size());
    std::vector<Source> sources;
    for (std::string& program : programs)
        sources.push_back(std::make_shared<const std::string>(std::move(program)));
    co_return co_await check_all(state_->workers, Message::Kind::CheckJq, std::move(sources));
}

Task<std::vector<Result<>>> ScriptRunner::check_scripts(
    std::vector<std::shared_ptr<const std::string>> sources) {
    return check_all(state_->workers, Message::Kind::CheckScript, std::move(sources));
}

}  // namespace torvale::mitm
