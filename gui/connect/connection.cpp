/*
 * Brings one connection up and keeps it up by coroutines in a single slot, so that new work
 * replaces the old. `run` tries the node's addresses by `attempt`, then alternates between `keep`,
 * which waits for troubles and probes, and `reconnect`, which tries again with growing pauses.
 * They publish what they reach through `set`. A second slot follows the account and may replace
 * that work, while `set_online` wakes those who wait for the network and makes `keep` check the
 * tunnel.
 */
#include "connect/connection.h"

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <tuple>
#include <utility>

#include "async/race.h"
#include "connect/rights.h"
#include "log/log.h"
#include "texts/texts.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using enum ConnectionPhase;
using Probe = Tunnel::Probe;

constexpr auto kSecondProbeAfter = 500ms;
constexpr auto kBetweenChecks = 1min;
constexpr auto kAccountLimit = 30s;
constexpr auto kReapplyLimit = 20s;
// The pauses before these tries are 1, 2, 4, 8, 16 and 32 s, which makes 63 s without the tries
// themselves.
constexpr int kReconnects = 6;

// Where nobody said no, as when the core was lost again, the next try may do.
bool is_refusal(const Error& error) {
    return error.find<NoRights>() || error.find<CoreRefusal>() || error.find<DeviceFault>();
}

// A newer version has taken the place of the program that runs, and of its core.
bool is_outdated() {
    // Linux adds this ending to the link's target once the running file has been unlinked. Where
    // the link can't be read, the path is empty and the answer is no.
    std::error_code error;
    return std::filesystem::read_symlink("/proc/self/exe", error).string().ends_with(" (deleted)");
}

// The kind stays Engine unless rights were missing. A fault of the device, a folder that can't be
// used and a replaced program are looked for in this order, and the first that fits is told.
ConnectFailure explain(const Error& error) {
    if (const auto* rights = error.find<NoRights>()) {
        if (rights->reason == NoRights::Reason::Refused) return {FailureKind::TunDenied};
        if (rights->reason == NoRights::Reason::NobodyAsks) return {FailureKind::NobodyAsks};
        return {.kind = FailureKind::NoHelper, .details = rights->details};
    }
    ConnectFailure failure;
    if (const auto* device = error.find<DeviceFault>())
        failure.device = device->fault;
    else if (const auto* folder = error.find<FolderFault>())
        failure.details = texts::core_failed() + "\n" +
                          (folder->error.os_code == ENOSPC
                               ? texts::disk_full()
                               : texts::folder_closed(folder->folder, folder->error.text()));
    else if (is_outdated())
        failure.details = texts::start_anew();
    return failure;
}

}  // namespace

// In every phase but Disconnected, Failed included, the node of `now` goes first, so that a click
// on the button tries the failed node again. If the account no longer lists it, the last choice
// decides.
const NodeInfo* current_node(const std::vector<NodeInfo>& nodes, const ConnectionState& now,
                             const std::optional<std::string>& wanted) {
    const NodeInfo* node = now.phase == Disconnected ? nullptr : find_node(nodes, now.node);
    return node ? node : pick_node(nodes, wanted.value_or(""));
}

Connection::Connection(ConnectAccount* account, Tunnel* tunnel, PreferencesFile* preferences)
    : account_(*account),
      tunnel_(*tunnel),
      preferences_(*preferences),
      watch_(
          [this] {
              // Of credential and routing only the presence is compared, so a new token or other
              // rules in their place wake nobody.
              return std::tuple(*account_.user, *account_.bootstrap,
                                account_.credential->has_value(), account_.routing->has_value());
          },
          [this](const auto&) { account_changed_.wake_all(); }) {
    following_.start(follow_account());
}

void Connection::set(ConnectionState now) {
    now.awaits_network = now.phase == Connected && !*is_online;
    log_info("connection: {} {}{}", word_of(now.phase), now.node,
             now.failure ? fmt::format(" ({})", word_of(now.failure->kind)) : "");
    state = std::move(now);
}

void Connection::connect(std::string node) {
    if (*account_.needs_update) {
        const ConnectFailure failure{FailureKind::UpdateRequired};
        log_info("connection: blocked, update required");
        if (!state->is_on()) set({Failed, std::move(node), failure});
        return;
    }
    preferences_.current.update([&](Preferences& now) { now.last_node = node; });
    // Set before the work starts, as `attempt` hands it to the tunnel. `run` clears it after the
    // first attempt, so that reconnecting doesn't ask the user.
    is_by_user_ = true;
    work_.start(run(std::move(node)));
}

void Connection::choose(std::string node) {
    preferences_.current.update([&](Preferences& now) { now.last_node = node; });
    if (state->node == node) return;
    if (state->is_on()) return connect(std::move(node));
    if (state->phase != Disconnected) disconnect();  // the failure was another node's
}

void Connection::toggle() {
    if (state->is_on()) return disconnect();
    if (!*account_.user) return;
    const auto nodes = account_.nodes();
    if (auto* node = current_node(*nodes, *state, preferences_.current->last_node))
        connect(node->code);
}

void Connection::resume() {
    if (preferences_.current->settings.app.auto_run) work_.start(run_when_known());
}

Task<> Connection::run_when_known() {
    // The object comes as a parameter, which the coroutine's frame keeps; a capture would live in
    // the lambda object instead.
    auto known = [](Connection* self) -> Task<> {
        while (!*self->account_.bootstrap)
            co_await self->account_changed_.wait();
    };
    if ((co_await race(known(this), sleep(kAccountLimit))).index() == 1) {
        set({Failed, "", ConnectFailure{FailureKind::ResumeFailed}});
        co_await known(this);  // a computer may get its network late
    }
    const auto nodes = account_.nodes();
    if (auto* node = pick_node(*nodes, preferences_.current->last_node.value_or("")))
        co_await run(node->code);
}

// Attempt::Failed has been told by whoever returned it, while Unreachable is left to the caller:
// here it is a failure, in `reconnect` a reason to try again.
Task<> Connection::run(std::string code) {
    set({Connecting, code});
    const Attempt first = co_await attempt(code);
    is_by_user_ = false;
    if (first == Attempt::Unreachable) co_await fail(code, {FailureKind::Unreachable});
    if (first != Attempt::Connected) co_return;
    // True from `keep` asks for a new start, true from `reconnect` means it is up again; false
    // from either has already set the final state.
    while (co_await keep(code) && co_await reconnect(code)) {
    }
}

Task<> Connection::stop(bool has_new_user) {
    const std::string code = state->node;
    set({Disconnecting, code});
    co_await tunnel_.close();
    set({.node = code, .has_new_user = has_new_user});
}

Task<> Connection::fail(std::string code, ConnectFailure failure) {
    co_await tunnel_.close();
    set({Failed, std::move(code), failure});
}

// The node gives no reason, so the account is asked anew. If it now calls the node unusable, its
// reason is shown, otherwise Rejected, as also when the reload fails or takes over 30 s.
Task<> Connection::reject(std::string code) {
    if (state->phase == Connected) set({Disconnecting, code});
    co_await tunnel_.close();
    const auto reloaded = co_await timeout(kAccountLimit, account_.reload());
    if (!reloaded)
        log_info("connection: bootstrap after rejection failed: {}", reloaded.error().text());
    const auto nodes = account_.nodes();
    const NodeInfo* node = reloaded ? find_node(*nodes, code) : nullptr;
    ConnectFailure failure{FailureKind::Rejected};
    if (node && !node->usable) failure = {FailureKind::Unusable, node->unusable_reason};
    set({Failed, std::move(code), failure});
}

// The first obstacle found is the one told. An empty result also means that credential and routing
// exist, which `profile_for` needs, as it dereferences both.
std::optional<ConnectFailure> Connection::find_obstacle(const NodeInfo* node) const {
    if (!node) return ConnectFailure{FailureKind::NoNode};
    if (!node->usable) return ConnectFailure{FailureKind::Unusable, node->unusable_reason};
    if (!*account_.credential) return ConnectFailure{FailureKind::NoDevice};
    if (!*account_.routing) return ConnectFailure{FailureKind::RoutingMissing};
    return {};
}

std::string Connection::profile_for(const NodeInfo& node, size_t address) const {
    return write_profile({.node = node,
                          .address = address,
                          .credential = **account_.credential,
                          .routing = **account_.routing,
                          .direct_hosts = account_.direct_hosts,
                          .authority = account_.authority});
}

Task<Connection::Attempt> Connection::attempt(std::string code) {
    auto nodes = account_.nodes();
    const NodeInfo* node = find_node(*nodes, code);
    if (!node || !node->usable) {
        (void)co_await timeout(kAccountLimit, account_.reload());  // what was known stays so
        nodes = account_.nodes();
        node = find_node(*nodes, code);
    }
    for (size_t i = 0;; ++i) {
        // Asked again before each address, for the credential or the routing may have gone while
        // the last one was tried. A node without addresses ends as Unreachable at once.
        if (const auto obstacle = find_obstacle(node)) {
            co_await fail(code, *obstacle);
            co_return Attempt::Failed;
        }
        if (i == node->addresses.size()) co_return Attempt::Unreachable;
        const Attempt outcome = co_await attempt(*node, i);
        if (outcome != Attempt::Unreachable) co_return outcome;
        log_info("connection: address #{} of {} unreachable", i, code);
    }
}

Task<Connection::Attempt> Connection::attempt(NodeInfo node, size_t address) {
    routing_ = *account_.routing;
    if (const auto opened = co_await tunnel_.open(profile_for(node, address), is_by_user_);
        !opened) {
        log_warning("connection: {}", opened.error().text());
        // In a reconnect an error such as a lost core may pass, so it counts as one try; a refusal
        // ends the reconnecting.
        if (state->is_reconnecting && !is_refusal(opened.error())) co_return Attempt::Unreachable;
        co_await fail(node.code, explain(opened.error()));
        co_return Attempt::Failed;
    }
    Probe probe = co_await tunnel_.probe();
    if (probe == Probe::Failed) {
        co_await sleep(kSecondProbeAfter);
        probe = co_await tunnel_.probe();
    }
    if (probe == Probe::Failed) co_return Attempt::Unreachable;
    if (probe == Probe::Rejected) {
        co_await reject(node.code);
        co_return Attempt::Failed;
    }
    address_ = address;
    co_return Attempt::Connected;
}

Task<bool> Connection::keep(std::string code) {
    tunnel_.forget_troubles();  // of bringing it up
    // A loss outlasts `forget_troubles`, so one that came during the last probe is still seen
    // here.
    if (tunnel_.is_lost()) co_return true;
    set({Connected, code});
    // The user may have chosen other ways for his traffic while it was being brought up.
    if (routing_ != *account_.routing && !co_await reapply()) co_return true;
    std::optional<Clock::time_point> check_at;
    for (;;) {
        // Without a planned check it sleeps for 24 h; waking with no trouble also leads to a
        // probe.
        const auto rest = check_at ? *check_at - Clock::now() : Clock::duration(24h);
        const auto next = co_await race(tunnel_.next_trouble(), sleep(rest));
        const auto* trouble = std::get_if<TunnelTrouble>(&next);
        if (trouble && *trouble == TunnelTrouble::Rejected) {
            co_await reject(code);
            co_return false;
        }
        if (!*is_online) {
            check_at.reset();  // it's checked when the network is back
            continue;
        }
        // Asked after the network, so a loss while offline waits until reconnecting makes sense.
        if (tunnel_.is_lost()) co_return true;

        const auto now = Clock::now();
        if (trouble && *trouble != TunnelTrouble::ClosedByNode) {
            // With the last check at 0 s, a trouble at 10 s plans the next one for 60 s, and
            // further troubles until then don't move it. When the last check is over a minute old,
            // it is due at once.
            if (!check_at) check_at = last_check_ ? *last_check_ + kBetweenChecks : now;
            if (*check_at > now) continue;
        }
        check_at.reset();
        last_check_ = now;
        switch (co_await tunnel_.probe()) {
            case Probe::Ok:
                break;
            case Probe::Failed:
                co_return true;
            case Probe::Rejected:
                co_await reject(code);
                co_return false;
        }
    }
}

Task<> Connection::wait_for_network(bool online) {
    while (*is_online != online)
        co_await network_changed_.wait();
}

Task<bool> Connection::reconnect(std::string code) {
    for (int i = 0; i < kReconnects; ++i) {
        set({Connecting, code, {}, /* is_reconnecting = */ true});
        const int outages = outages_;
        (void)co_await race(sleep(1s * (1 << i)), wait_for_network(false));
        co_await wait_for_network(true);
        const Attempt outcome = co_await attempt(code);
        if (outcome != Attempt::Unreachable) co_return outcome == Attempt::Connected;
        // The loop's ++i makes it 0, so the pauses start again at 1 s with all tries left.
        if (outages != outages_) i = -1;  // the node had no chance
    }
    co_await fail(code, {FailureKind::Unreachable});
    co_return false;
}

Task<bool> Connection::reapply() {
    // While it is being brought up nothing is done here: `keep` compares the routing once it is
    // up.
    if (state->phase != Connected) co_return true;
    const auto nodes = account_.nodes();
    const NodeInfo* node = find_node(*nodes, state->node);
    if (!node || !*account_.credential || !*account_.routing) co_return false;
    // A newer list may be shorter than the one in which the address was counted; the first address
    // then has to do.
    const size_t address = address_ < node->addresses.size() ? address_ : 0;
    const auto opened = co_await timeout(kReapplyLimit, tunnel_.open(profile_for(*node, address)));
    if (!opened) log_info("connection: reapply failed: {}", opened.error().text());
    co_return opened.has_value();
}

void Connection::set_online(bool online) {
    if (*is_online == online) return;
    is_online = online;
    outages_ += !online;
    network_changed_.wake_all();
    log_info("connection: network {}", online ? "available" : "lost");
    if (state->phase != Connected) return;
    set({Connected, state->node});
    // Sent when `is_online` is true already, since `keep` drops such troubles while offline.
    if (online) tunnel_.report(TunnelTrouble::NetworkChanged);
}

// On its own, for a change may come from within the work that it ends.
Task<> Connection::follow_account() {
    auto user = *account_.user, last_user = user;
    for (;;) {
        co_await account_changed_.wait();
        // `last_user` outlasts a sign-out: after "you", nobody and "you" again this is true, and
        // `has_new_user` is cleared.
        const bool is_back = *account_.user && *account_.user == last_user;
        if (std::exchange(user, *account_.user) == *account_.user) {
            account_changed();
        } else if (state->is_on() || state->phase == Disconnecting) {
            work_.start(stop(!is_back));
        } else if (state->phase == Failed || is_back) {
            set({.node = state->node});
        }
        if (user) last_user = user;
    }
}

// What was in the way may be gone, or something else is there.
void Connection::account_changed() {
    using enum FailureKind;
    const auto failure = state->failure;
    const auto nodes = account_.nodes();
    const NodeInfo* node = find_node(*nodes, state->node);
    if (!failure || !node) return;
    // These three are what `find_obstacle` can tell of a node that is listed; other failures stay
    // as they are.
    if (failure->kind != Unusable && failure->kind != NoDevice && failure->kind != RoutingMissing)
        return;
    const auto obstacle = find_obstacle(node);
    if (!obstacle)
        set({.node = state->node});
    else if (*obstacle != *failure)
        set({Failed, state->node, *obstacle});
}

}  // namespace torvale
