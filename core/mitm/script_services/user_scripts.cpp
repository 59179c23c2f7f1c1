#include "mitm/script_services/user_scripts.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <utility>
#include <vector>

#include "base/utf8.h"
#include "log/log.h"
#include "mitm/rules/cron.h"
#include "mitm/script_services/answers.h"
#include "platform/machine.h"
#include "tunnel/tunnel.h"

namespace torvale::mitm {
namespace {

using namespace std::chrono_literals;
using Kind = Script::Kind;

Result<const ActiveScript*> find_by_name(const Running& running, const std::string& name) {
    const ActiveScript* found = nullptr;
    for (const ActiveScript& script : running.engine->rules.rules().scripts) {
        const bool runs_by_itself =
            script.kind == Kind::Cron || script.kind == Kind::Event || script.kind == Kind::Generic;
        if (!runs_by_itself || script.name != name) continue;
        if (found)
            return fail(ErrorKind::Other,
                        "more than one cron, event or generic script is named " + name);
        found = &script;
    }
    if (!found)
        return fail(ErrorKind::NotFound, "no cron, event or generic script is named " + name);
    return found;
}

struct Appointment {
    const ActiveScript* script;
    CronSchedule schedule;
    std::optional<CronSchedule::Time> next;

    void make(CronSchedule::Time now) { next = schedule.next_after(now, local_utc_offset); }
};

}  // namespace

void UserScripts::replace(std::shared_ptr<const Running> running) {
    const bool is_reload = running_ != nullptr;
    running_ = std::move(running);
    if (running_) ++generation_;
    begin(is_reload ? "profile-reloaded" : "engine-started");
}

void UserScripts::follow_engine(bool is_started) {
    if (std::exchange(is_started_, is_started) != is_started) begin("engine-started");
}

void UserScripts::begin(std::string_view event) {
    std::exchange(schedule_, Token()).cancel();
    if (!running_ || !is_started_) return;
    running_->scope.with_token(schedule_).spawn_until_cancelled(
        keep_schedule(shared_from_this(), running_));
    fire(event);
}

void UserScripts::fire(std::string_view event) {
    if (!running_ || !is_started_) return;
    for (const ActiveScript& script : running_->engine->rules.rules().scripts)
        if (script.kind == Kind::Event && script.event == event)
            start(running_, script, script.event);
}

void UserScripts::start(const RunningPtr& running, const ActiveScript& script, std::string event) {
    running->scope.spawn_until_cancelled([](std::shared_ptr<UserScripts> self, RunningPtr running,
                                            const ActiveScript* script,
                                            std::string event) -> Task<> {
        (void)co_await self->run_once(std::move(running), script, {.event = std::move(event)});
    }(shared_from_this(), running, &script, std::move(event)));
}

Task<> UserScripts::keep_schedule(std::shared_ptr<UserScripts> self, RunningPtr running) {
    using std::chrono::floor;
    std::vector<Appointment> appointments;
    for (const ActiveScript& script : running->engine->rules.rules().scripts) {
        if (script.kind != Kind::Cron) continue;
        if (auto schedule = CronSchedule::parse(script.cron))
            appointments.push_back({&script, std::move(*schedule)});
    }
    auto before = std::chrono::system_clock::time_point::max();
    auto asked = Clock::wall();
    auto offset = local_utc_offset(asked);

    // The clock may be set while this sleeps, or the machine sleep longer than this.
    constexpr Clock::duration kLongestSleep = 1min;
    while (!appointments.empty()) {
        const auto now = Clock::wall();
        // A clock that was only corrected isn't to bring back what has just been done.
        if (now < before - kLongestSleep)
            for (Appointment& appointment : appointments)
                appointment.make(floor<std::chrono::seconds>(now));
        before = now;
        Clock::duration pause = kLongestSleep;
        for (Appointment& appointment : appointments) {
            if (appointment.next && *appointment.next <= now) {
                self->start(running, *appointment.script);
                appointment.make(floor<std::chrono::seconds>(now));
            }
        }
        // Another offset for the same instant tells of a journey. What was due before it is done.
        const bool has_moved = local_utc_offset(asked) != offset;
        asked = now;
        offset = local_utc_offset(asked);
        for (Appointment& appointment : appointments) {
            if (has_moved) appointment.make(floor<std::chrono::seconds>(now));
            if (appointment.next) pause = std::min<Clock::duration>(pause, *appointment.next - now);
        }
        co_await sleep(pause);
    }
}

// One run of a script at a time.
Task<Result<std::string>> UserScripts::run_once(RunningPtr running, const ActiveScript* script,
                                                ScriptCall call) {
    if (!in_progress_.insert(script).second) {
        log_info("[MITM] script {} is still running and skips this run", script->name);
        co_return fail(ErrorKind::Other, "the script is still running");
    }
    struct Ended {
        UserScripts& scripts;
        const ActiveScript* script;
        ~Ended() { scripts.in_progress_.erase(script); }
    } ended{*this, script};

    log_info("[MITM] running script {}", script->name);
    call.tunnel = running->tunnel;
    auto outcome = co_await running->scripts->run(*script, script->source, std::move(call));
    if (outcome) co_return repair_utf8(std::move(outcome->value));
    log_warning("[MITM] script {}: {}", script->name, outcome.error().text());
    co_return fail(std::move(outcome).error());
}

Task<Result<ipc::MitmScriptOutput>> UserScripts::run_now(std::string name) {
    constexpr size_t kMostLines = 200;
    constexpr size_t kMostText = 1 << 20;  // bytes of all of them
    const RunningPtr running = running_;
    if (!running) co_return fail(ErrorKind::NotConnected, "decryption is off");
    const ActiveScript* script = CO_TRY(find_by_name(*running, name));

    const auto lines = std::make_shared<std::vector<std::string>>();
    ScriptCall call{.trigger = "button", .log = [lines, room = kMostText](auto line) mutable {
                        if (lines->size() == kMostLines || line.size() > room) return;
                        room -= line.size();
                        lines->emplace_back(line);
                    }};
    if (script->kind == Kind::Event) call.event = "manually";
    auto result = co_await run_once(running, script, std::move(call));
    ipc::MitmScriptOutput output{.logs = std::move(*lines)};
    (result ? output.result : output.error) = result ? *std::move(result) : result.error().text();
    co_return output;
}

// Any number of these may run at once.
Task<Result<std::string>> UserScripts::run_hook(Kind kind, std::string name, ScriptCall call) {
    const RunningPtr running = running_;
    if (!running) co_return fail(ErrorKind::NotConnected, "MITM is off");
    const ActiveScript* script = running->engine->rules.find_script(kind, name);
    if (!script) co_return fail(ErrorKind::NotFound, "no such script");
    call.tunnel = running->tunnel;
    Script rule = *script;
    // Whoever asks for a name waits for 5 s, and is to hear from the servers if not from a script.
    if (kind == Kind::Dns && !rule.timeout) rule.timeout = 4;
    co_return CO_TRY(
        co_await running->scripts->run(std::move(rule), script->source, std::move(call)))
        .value;
}

Task<bool> UserScripts::rule_script_matches(std::string script, RuleScriptQuery query) {
    const auto value = co_await run_hook(Kind::Rule, script, {.rule = to_script(query)});
    const Result<bool> matches = value ? read_rule_answer(*value) : fail(value.error());
    if (!matches)
        log_warning("[MITM] rule script {}: {}; the rule does not match", script,
                    matches.error().text());
    co_return matches.value_or(false);
}

Task<DnsScriptAnswer> UserScripts::dns_script_answer(std::string script, std::string host) {
    const auto value = co_await run_hook(Kind::Dns, script, {.domain = host});
    auto answer = value ? read_dns_answer(*value) : fail(value.error());
    if (answer) co_return std::move(*answer);
    log_warning("[MITM] dns script {} for {}: {}; it is resolved as usual", script, host,
                answer.error().text());
    co_return ScriptPass();
}

}  // namespace torvale::mitm
