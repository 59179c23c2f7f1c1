/*
 * Keeps a core session prepared and switches the leading of traffic through it on and off. Opening
 * and preparing take turns on one lock, as does the stopping that closing asks for, and a session
 * that differs from the prepared one is first initialized if need be and brought to rest. Three
 * tasks then follow its log, state and traffic, and what they notice goes into one channel of
 * troubles, but only while the tunnel is open. The probe depends on the log follower as well,
 * which notes when the node last rejected something.
 */
#include "connect/tunnel.h"

#include <algorithm>
#include <utility>

#include "async/race.h"
#include "connect/core_profile.h"
#include "ipc/config.h"
#include "ipc/proxies.h"
#include "link/core_stream.h"
#include "log/log.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

// The idle profile may take up kIdleLimit, so about 2 of these 5 seconds remain for EngineStop,
// less the time spent waiting for the turn.
constexpr auto kCloseLimit = 5s;
constexpr auto kTidyLimit = 3s;
constexpr auto kSaveLimit = 20s;  // for a disk that has much to do
constexpr auto kIdleLimit = 3s;   // the engine can stop without it
constexpr auto kProbeLimit = 10s;
constexpr auto kLogDelay = 100ms;  // its lines come a little later than answers

ipc::HostSettings host_settings(const Preferences& preferences) {
    const CoreSettings& core = preferences.settings.core;
    const bool for_all = core.external_controller_cors;
    ipc::HostSettings host;
    // Without a secret no controller address is handed on, whatever the settings name.
    host.external_controller = core.secret.empty() ? "" : word_of(core.external_controller);
    host.secret = core.secret;
    host.external_controller_cors = ipc::ControllerCorsPatch{
        .allow_origins = for_all ? std::vector<std::string>{"*"} : std::vector<std::string>(),
        .allow_private_network = for_all,
    };
    host.host_credential = preferences.host_credential;
    return host;
}

// What the settings say once all of the computer's traffic is led through the network device.
void note_capture(Settings& settings) {
    settings.core.tun.enable = true;
    settings.network.system_proxy = settings.network.bypass_private_route = false;
    // The whole struct is replaced, so a field that isn't listed falls back to its default. Only
    // the access control is carried over: it is moved into the new value before that is assigned.
    settings.vpn = {.enable = true,
                    .system_proxy = false,
                    .ipv6 = true,
                    .allow_bypass = false,
                    .dns_hijacking = true,
                    .access_control = std::move(settings.vpn.access_control)};
}

std::optional<ipc::ServiceFault> device_fault(const ipc::EngineStatus& status) {
    const auto fault = std::ranges::find(status.faults, ipc::ServiceFault::Service::Tun,
                                         &ipc::ServiceFault::service);
    if (fault == status.faults.end()) return {};
    return *fault;
}

}  // namespace

// note_capture() turns tun.enable on after a successful open, so a tunnel that finds it on in the
// preferences demands the rights from its first core start and needs no second round in open().
Tunnel::Tunnel(Parts parts) : parts_(std::move(parts)), profile_file_(parts_.home) {
    // Who has connected before has let the helper give the rights.
    if (parts_.preferences->current->settings.core.tun.enable)
        demand_ = std::make_shared<std::monostate>();
    following_losses_.start(follow_losses());
}

Task<Result<>> Tunnel::get_ready() {
    // Two null sessions would compare equal, so without the first check a tunnel that never had a
    // core would count as ready.
    if (prepared_ && prepared_ == parts_.core->session()) co_return Result<>();
    const auto turn = co_await turn_.lock();
    CO_TRY(co_await start_core());
    co_return Result<>();
}

Task<Result<>> Tunnel::open(std::string profile, bool by_user) {
    const auto turn = co_await turn_.lock();
    // Runs twice at most. If the first round ends in PermissionDenied, the rights are asked for
    // and the core is restarted; the second round then prepares the new session and applies the
    // profile afresh. Any device fault in that round is final, even another PermissionDenied.
    for (bool asked = false;; asked = true) {
        const Session session = CO_TRY(co_await start_core());
        // The profile is copied, not moved, because a second round needs it again.
        CO_TRY(co_await apply(session, profile));
        const auto fault = CO_TRY(co_await start_engine(session));
        if (!fault) break;
        if (asked || fault->reason != ipc::ServiceFault::Reason::PermissionDenied)
            co_return fail({ErrorKind::Other, std::make_shared<DeviceFault>(*fault)});
        if (auto given = co_await parts_.ask_for_rights(by_user); !given)
            co_return fail(std::move(given).error());
        demand_ = std::make_shared<std::monostate>();
        CO_TRY(co_await parts_.core->restart(demand_));
    }
    // Set only here, so an attempt that fails leaves both flags as they were.
    is_open_ = true;
    is_lost_ = false;
    parts_.preferences->current.update(
        [](Preferences& preferences) { note_capture(preferences.settings); });
    co_return Result<>();
}

Task<> Tunnel::close() {
    // Cleared before anything is awaited, so that report() ignores whatever the stopping core sets
    // off.
    const bool was_open = std::exchange(is_open_, false);
    if (const Session session = parts_.core->session()) {
        // Whichever comes first decides: the stop, with its time limit, or the finding that the
        // connection is silent. Only a stop that succeeded ends the closing here; an error, a
        // timeout or silence all lead to giving the core up.
        const auto rests =
            co_await race(timeout(kCloseLimit, rest()), session->connection->silent(250ms, 1500ms));
        if (const auto* done = std::get_if<0>(&rests); done && *done) co_return;
        log_warning("engine: the core is given up, as it didn't stop");
        co_await parts_.core->give_up();
    } else if (!was_open) {
        // With no core and nothing open there is nothing to undo. If the tunnel was open but its
        // core is gone, the tidying below is still due.
        co_return;
    }
    // What the last core has left behind, the next one removes.
    if (co_await timeout(kTidyLimit, get_ready())) co_return;
    // The tunnel is passed as a parameter, which the coroutine's frame keeps. A capture would live
    // in the lambda object, which is gone once this function returns, while the task may still
    // run.
    auto tidy_up = [](Tunnel* self) -> Task<> { (void)co_await self->get_ready(); };
    tidying_up_.start(tidy_up(this));
}

Task<Result<>> Tunnel::rest() {
    const auto turn = co_await turn_.lock();
    if (const Session session = parts_.core->session()) co_return co_await rest(session);
    co_return Result<>();
}

Task<Result<Tunnel::Session>> Tunnel::start_core() {
    const Session session = CO_TRY(co_await parts_.core->start(demand_)).session;
    if (!session) co_return fail(ErrorKind::NotConnected, "the core is closed");
    // A session that is already prepared isn't brought to rest again, which would cut off an open
    // tunnel.
    if (session != prepared_) CO_TRY(co_await prepare(session));
    co_return session;
}

Task<Result<>> Tunnel::prepare(Session session) {
    // Only an engine that is still in its first state is initialized; a core met in a later state
    // skips this.
    if (session->connection->hello().engine.state == ipc::EngineStatus::State::Created)
        CO_TRY(co_await session->connection->call<ipc::CoreInit>({.home = parts_.home->path()}));
    // The session is recorded as prepared only after the engine has been stopped. If a step fails
    // or the task is dropped before that, the next start_core() goes through all of this again.
    CO_TRY(co_await rest(session));
    following_.start(follow(session));
    prepared_ = session;
    is_ready = true;
    co_return Result<>();
}

Task<Result<>> Tunnel::apply(Session session, std::string profile) {
    // Removes the profile on every way out, also when saving fails or the coroutine is destroyed
    // while it waits. It stands before the save so that a half-finished one is covered.
    struct Removal {
        const ProfileFile& file;
        ~Removal() { file.remove(); }
    } const removal{profile_file_};
    // In the braces below, the kind is read before the error is moved from, since a braced list is
    // evaluated from left to right.
    if (auto saved = co_await timeout(kSaveLimit, profile_file_.save(std::move(profile))); !saved)
        co_return fail({saved.error().kind, std::make_shared<FolderFault>(
                                                parts_.home->path(), std::move(saved).error())});
    const Preferences& preferences = *parts_.preferences->current;
    ipc::ConfigApplyParams params;
    params.options.test_url = parts_.test_url;
    params.options.delay_test_timeout = preferences.settings.app.delay_test_timeout;
    params.host = host_settings(preferences);
    CO_TRY(co_await session->connection->call<ipc::ConfigApply>(std::move(params)));
    co_return Result<>();
}

// Leads no traffic, and removes what a core that was killed has left of its doing that.
Task<Result<>> Tunnel::rest(Session session) {
    // A failure here is only logged, because the stop that follows matters more.
    const auto idle = co_await timeout(kIdleLimit, apply(session, write_idle_profile()));
    if (!idle) log_warning("engine: it stops with the last profile: {}", idle.error().text());
    co_return co_await session->connection->call<ipc::EngineStop>();
}

// Without the device the engine runs all the same, and traffic leaves as if there were no tunnel.
Task<Result<std::optional<ipc::ServiceFault>>> Tunnel::start_engine(Session session) {
    CO_TRY(co_await session->connection->call<ipc::EngineStart>());
    CoreStream<ipc::EngineState> state(session->connection);
    const auto first = CO_TRY(co_await state.next());
    co_return device_fault(*first.snapshot);
}

Task<Tunnel::Probe> Tunnel::probe() {
    const auto start = Clock::now();
    ipc::DelayTestParams params{.proxy = kNodeName, .url = parts_.test_url};
    // The core is told to give up after 10000 ms, while the call itself may take 30 s, so a slow
    // test normally ends with the core's own answer.
    params.timeout = std::chrono::milliseconds(kProbeLimit).count();
    const auto delay =
        co_await parts_.core->call<ipc::DelayTest>(std::move(params), 3 * kProbeLimit);
    if (delay && delay->value >= 1) co_return Probe::Ok;
    co_await sleep(kLogDelay);
    // An empty optional compares less than any time, so without a rejection so far this is Failed.
    // One from before the probe doesn't count either.
    co_return rejected_ >= start ? Probe::Rejected : Probe::Failed;
}

Task<TunnelTrouble> Tunnel::next_trouble() {
    co_return *co_await troubles_.receive();
}

void Tunnel::forget_troubles() {
    while (troubles_.try_receive()) {
    }
}

void Tunnel::report(TunnelTrouble trouble) {
    if (!is_open_) return;
    if (trouble == TunnelTrouble::Lost) is_lost_ = true;
    troubles_.try_send(std::move(trouble));
}

// For as long as the core runs.
Task<> Tunnel::follow(Session session) {
    // The slots are locals of this coroutine, so they last until the connection ends or the task
    // is dropped for the next session's.
    TaskSlot log, state, traffic;
    log.start(follow_log(session));
    state.start(follow_state(session));
    traffic.start(follow_traffic(session));
    (void)co_await session->connection->ended();
}

Task<> Tunnel::follow_losses() {
    while (const auto loss = co_await parts_.core->next_loss()) {
        log_warning("Core session lost: {}", loss->text());
        // By the time the loss is heard, a new session may already be prepared; then the tunnel
        // stays ready.
        if (prepared_ != parts_.core->session()) is_ready = false;
        parts_.tell_loss();
        report(TunnelTrouble::Lost);
    }
}

Task<> Tunnel::follow_log(Session session) {
    CoreStream<ipc::LogWatch> log(session->connection,
                                  {.level = LogLevel::Warning, .ignore_log_level = true});
    while (const auto frame = co_await log.next()) {
        const auto trouble = read_log(frame->items);
        // Noted even while the tunnel is closed, when report() drops the trouble, because probe()
        // reads it.
        if (trouble == TunnelTrouble::Rejected) rejected_ = Clock::now();
        if (trouble) report(*trouble);
    }
}

Task<> Tunnel::follow_state(Session session) {
    CoreStream<ipc::EngineState> state(session->connection);
    while (auto frame = co_await state.next()) {
        // Taking the last element of an empty list would be undefined. Of several states in a
        // frame only the newest counts.
        if (frame->items.empty()) continue;
        const ipc::EngineStatus& now = frame->items.back();
        if (device_fault(now) || now.state == ipc::EngineStatus::State::Failed)
            report(TunnelTrouble::Lost);
    }
}

Task<> Tunnel::follow_traffic(Session session) {
    CoreStream<ipc::TrafficWatch> traffic(session->connection,
                                          {.interval_ms = 1000, .only_proxy = true});
    StallDetector stall;
    uint64_t last = 0;
    while (const auto frame = co_await traffic.next())
        for (const ipc::Traffic& sample : frame->items) {
            const uint64_t total = sample.total_up + sample.total_down;
            // A total below the last one means that the count began anew, so all of it is added:
            // after 900, a total of 1000 adds 100, and a following 40 adds 40.
            proxied_bytes = *proxied_bytes + (total < last ? total : total - last);
            last = total;
            if (stall.add(sample)) report(TunnelTrouble::Stalled);
        }
}

}  // namespace torvale
