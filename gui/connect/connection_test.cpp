/*
 * Runs the real connection and tunnel against a fake core, in virtual time, so that hours of
 * waiting cost nothing. `World` holds all of it: the fake reads the profile that was written,
 * remembers its address and answers probes by the sets `dead` and `rejecting`. A test sets these,
 * calls the connection, lets `rest` wait until the phase settles, and compares the text. Troubles
 * are played by log lines that the fake sends, by its death or by `Tunnel::report`. Short sleeps
 * let woken coroutines run before the state is looked at.
 */
#include "connect/connection.h"

#include <gmock/gmock.h>

#include <set>

#include "connect/rights.h"
#include "connect/traffic_meter.h"
#include "ipc/proxies.h"
#include "link/testing.h"

namespace torvale {
namespace {

// The lambdas stand as long as the tests in which they run.
// NOLINTBEGIN(cppcoreguidelines-avoid-capturing-lambda-coroutines)

using namespace std::chrono_literals;
using ::testing::AnyOf;
using ::testing::ElementsAre;
using ::testing::Eq;
using testing::FakeCore;
using testing::run_virtual;
using ::testing::StartsWith;
using enum ConnectionPhase;

// Three addresses let a test see which one is taken, a single one makes a node fail quickly, and
// `poor` is refused by the account.
constexpr std::string_view kBootstrap = R"({"nodes": [
    {"code": "a", "name": "A", "addresses": ["a1", "a2", "a3"], "port": 1, "sni": "s", "rate": "1",
     "usable": true},
    {"code": "b", "name": "B", "addresses": ["b1"], "port": 1, "sni": "s", "rate": "1",
     "usable": true},
    {"code": "poor", "name": "P", "addresses": ["p1"], "port": 1, "sni": "s", "rate": "1",
     "usable": false, "unusable_reason": "DEBT"}]})";

std::shared_ptr<const json::Value> read_bootstrap(std::string_view text) {
    return std::make_shared<const json::Value>(json::read<json::Value>(text).value());
}

// An account with which `connect` succeeds; tests take away one part at a time. Its inherited
// `reload` succeeds and changes nothing.
struct SignedIn : ConnectAccount {
    SignedIn() {
        user = "me";
        credential = "token";
        routing = Routing{.rules = {"MATCH,quillmont"}};
        bootstrap = read_bootstrap(kBootstrap);
    }
};

// A computer with the GUI's mind and a core whose internet does as a test says.
struct World {
    explicit World(TaskScope scope)
        : fake(std::make_shared<FakeCore>(scope)), core(std::make_shared<Core>(scope, fake)) {
        // The core's view is taken from the file itself, so a test checks what was really written.
        // `address` and `last_rule` change after the pause, as the core takes time to apply them.
        fake->answer<ipc::ConfigApply>([this](auto) -> Task<ipc::ApiResult<ipc::WarningList>> {
            const auto profile = json::read<json::Value>(folder.read("config.yaml")).value();
            co_await sleep(core_takes);
            const auto& proxies = std::get<json::Value::Array>(profile.find("proxies")->data);
            last_rule = *profile.find<json::Value::Array>("rules")->back().as<std::string>();
            // A profile without proxies clears the address, which is what `is_idle` looks for.
            address = proxies.empty() ? "" : *proxies[0].find("server")->as<std::string>();
            co_return ipc::WarningList{};
        });
        fake->answer<ipc::EngineStart>([this](auto) { return switch_engine(true); });
        fake->answer<ipc::EngineStop>([this](auto) { return switch_engine(false); });
        fake->answer<ipc::DelayTest>(
            [this](ipc::DelayTestParams) -> Task<ipc::ApiResult<ipc::DelayResult>> {
                // Counted as the probe begins, which lets a test act while one is under way.
                ++probes;
                co_await sleep(core_takes);
                // The refusal shows in the log alone: the probe itself fails like one to a dead
                // node, and the tunnel has to tell them apart.
                if (rejecting.contains(address))
                    fake->send<ipc::LogWatch>({.text = "[Hysteria2] authentication rejected"});
                if (!runs || dead.contains(address) || rejecting.contains(address))
                    co_return std::unexpected(ipc::ApiError(ipc::Timeout{}, "no answer"));
                co_return ipc::DelayResult{.value = 20};
            });
        set_faults({});
    }

    Task<ipc::ApiResult<>> switch_engine(bool on) {
        co_await sleep(core_takes);
        runs = on;
        co_return ipc::ApiResult<>();
    }

    void set_faults(std::vector<ipc::ServiceFault> faults) {
        fake->set_snapshot<ipc::EngineState>(
            {.state = ipc::EngineStatus::State::Running, .faults = std::move(faults)});
    }

    // Waits until the connection rests: the phase it rests in, with the node's address or the
    // failure.
    Task<std::string> rest() {
        WaitList changed;
        // Wakes the loop below on each change of state, and ends with this coroutine.
        const Watch watch([this] { return *connection.state; },
                          [&](const auto&) { changed.wake_all(); });
        while (connection.state->phase == Connecting || connection.state->phase == Disconnecting)
            co_await changed.wait();
        std::string text(word_of(connection.state->phase));
        if (const auto failure = connection.state->failure) {
            text += " " + std::string(word_of(failure->kind));
            if (!failure->details.empty()) text += ": " + failure->details;
        }
        // The address comes from the core's profile, so the text covers what the core does and not
        // just what the connection says.
        if (connection.state->phase == Connected) text += " " + address;
        co_return text;
    }

    // Being idle takes both: the engine is off, and the last profile applied leads to no node.
    bool is_idle() const { return !runs && address.empty(); }

    // Declared in the order of need, for C++ initializes members in that order and destroys them
    // in reverse: the tunnel takes core, home and preferences, and the connection takes the tunnel
    // and the account.
    testing::TemporaryFolder folder;
    std::shared_ptr<const Home> home = Home::open(folder.path).value();
    std::unique_ptr<PreferencesFile> preferences = PreferencesFile::open(home).value();
    std::shared_ptr<FakeCore> fake;
    std::shared_ptr<Core> core;
    // Carries the `NoRights` that `explain` looks for in an error.
    static Result<> refuse(NoRights::Reason reason, std::string details = "") {
        return torvale::fail(
            {ErrorKind::PermissionDenied, std::make_shared<NoRights>(reason, std::move(details))});
    }
    Result<> rights = refuse(NoRights::Reason::Refused);
    int questions = 0;
    Tunnel tunnel{{.core = core,
                   .home = home,
                   .preferences = preferences.get(),
                   .test_url = "u",
                   .ask_for_rights = [this](bool may_be_asked) {
                       // Without leave to ask, the answer is no, even if `rights` would grant it;
                       // `questions` counts the real questions.
                       if (!may_be_asked) return Task<Result<>>(refuse(NoRights::Reason::Refused));
                       ++questions;
                       // Granted rights also remove the fault, or the device would still be
                       // refused.
                       if (rights) set_faults({});
                       return Task<Result<>>(rights);
                   }}};
    SignedIn account;
    Connection connection{&account, &tunnel, preferences.get()};

    Clock::duration core_takes = 10ms;
    std::string address, last_rule;  // in the profile that was applied last
    bool runs = false;
    int probes = 0;
    std::set<std::string> dead, rejecting;
};

TEST(Connection, TakesTheFirstAddressThatWorks) {
    run_virtual([](TaskScope scope) -> Task<> {
        World world(scope);
        world.dead = {"a1", "a2"};
        world.connection.connect("a");
        EXPECT_EQ(co_await world.rest(), "connected a3");
        EXPECT_EQ(world.probes, 5);  // two for each that is dead
        EXPECT_EQ(world.preferences->current->last_node, "a");
        // The profile must vanish by itself; if it stayed, this loop would not end.
        while (std::filesystem::exists(world.folder.path / "config.yaml"))  // soon no longer
            co_await sleep(1ms);
    });
}

TEST(Connection, TellsWhatKeepsItFromConnecting) {
    const struct {
        std::string_view node;
        std::function<void(World&)> change;
        // A prefix of the text that `rest` gives, since details may follow.
        std::string_view end;
    } kCases[] = {
        {"none", [](World&) {}, "failed noNode"},
        {"poor", [](World&) {}, "failed unusable"},
        {"a", [](World& w) { w.account.credential = std::nullopt; }, "failed noDevice"},
        {"a", [](World& w) { w.account.routing = std::nullopt; }, "failed routingMissing"},
        {"a", [](World& w) { w.account.needs_update = true; }, "failed updateRequired"},
        {"b", [](World& w) { w.dead = {"b1"}; }, "failed unreachable"},
        {"b", [](World& w) { w.rejecting = {"b1"}; }, "failed rejected"},
        {"b", [](World& w) { w.core_takes = 1h; }, "failed engine"},
        {"b", [](World& w) { w.set_faults({{.service = ipc::ServiceFault::Service::Tun}}); },
         "failed engine"},
        {"b",
         [](World& w) {
             // `rights` is left at its default, a refusal.
             w.set_faults({{.service = ipc::ServiceFault::Service::Tun,
                            .reason = ipc::ServiceFault::Reason::PermissionDenied}});
         },
         "failed tunDenied"},
        {"b",
         [](World& w) {
             w.set_faults({{.service = ipc::ServiceFault::Service::Tun,
                            .reason = ipc::ServiceFault::Reason::PermissionDenied}});
             w.rights = World::refuse(NoRights::Reason::NobodyAsks);
         },
         "failed nobodyAsks"},
        {"b",
         [](World& w) {
             w.set_faults({{.service = ipc::ServiceFault::Service::Tun,
                            .reason = ipc::ServiceFault::Reason::PermissionDenied}});
             // The details given with the refusal have to reach the user's text as they are.
             w.rights = World::refuse(NoRights::Reason::Other, "The disk is full.");
         },
         "failed noHelper: The disk is full."},
        {"b", [](World& w) { std::filesystem::create_directory(w.folder.path / "config.yaml"); },
         "failed engine: The connection service didn't start. Try again.\nquillmont can't write"},
        {"b",
         [](World& w) {
             w.set_faults({{.service = ipc::ServiceFault::Service::Tun,
                            .reason = ipc::ServiceFault::Reason::PermissionDenied}});
             // Granted: the question clears the fault, and the same start succeeds.
             w.rights = {};
         },
         "connected b1"},
    };
    // Each case gets a world of its own, so nothing carries over.
    for (const auto& test : kCases)
        run_virtual([&test](TaskScope scope) -> Task<> {
            World world(scope);
            test.change(world);
            world.connection.connect(std::string(test.node));
            EXPECT_THAT(co_await world.rest(), StartsWith(test.end));
            // Failed has to leave nothing running, and the one case that connects must not be
            // idle.
            EXPECT_EQ(world.is_idle(), world.connection.state->phase == Failed) << test.end;
        });
}

TEST(Connection, FollowsAChoiceOnlyWhileItIsOn) {
    run_virtual([](TaskScope scope) -> Task<> {
        World world(scope);
        // Saves the choice without connecting; the toggle below then finds `a`.
        world.connection.choose("a");
        EXPECT_EQ(co_await world.rest(), "disconnected");
        world.connection.toggle();
        EXPECT_EQ(co_await world.rest(), "connected a1");
        world.connection.choose("a");
        // Checked without a wait: the same node again must not start anything.
        EXPECT_EQ(world.connection.state->phase, Connected);
        world.connection.choose("b");
        EXPECT_EQ(co_await world.rest(), "connected b1");

        world.dead = {"b1"};
        world.connection.connect("b");
        EXPECT_EQ(co_await world.rest(), "failed unreachable");
        // Another choice clears the failure of `b` but doesn't connect.
        world.connection.choose("a");
        EXPECT_EQ(co_await world.rest(), "disconnected");
    });
}

// Nodes can be pinged before anybody connects, and whatever has become of the core.
TEST(Tunnel, HasACoreThatAnswersWheneverItIsNeeded) {
    run_virtual([](TaskScope scope) -> Task<> {
        World world(scope);
        for (size_t cores = 1; cores <= 2; ++cores) {
            // Cleared, so that the second round can't pass on the rule of the first.
            world.last_rule.clear();
            EXPECT_TRUE(co_await world.tunnel.get_ready());
            EXPECT_EQ(world.last_rule, "MATCH,REJECT");
            EXPECT_EQ(world.fake->started, cores);
            // The next round then needs a new core, which makes `started` 2.
            world.fake->die();
            co_await sleep(10ms);
        }
    });
}

TEST(Connection, LeadsTrafficAsWasChosenMeanwhile) {
    run_virtual([](TaskScope scope) -> Task<> {
        World world(scope);
        world.core_takes = 1s;
        world.connection.connect("b");
        // Each answer of the core takes 1 s, and applying, starting and probing need three of
        // them, so at 2.5 s it is still Connecting. `reapply` then returns true at once, and
        // `keep` brings the new routing into force later.
        co_await sleep(2500ms);
        world.account.routing = Routing{.rules = {"MATCH,DIRECT"}};
        EXPECT_TRUE(co_await world.connection.reapply());
        EXPECT_EQ(co_await world.rest(), "connected b1");
        // Connected is set before `keep` applies the new rules, which takes the core another
        // second.
        co_await sleep(3s);
        EXPECT_EQ(world.last_rule, "MATCH,DIRECT");
    });
}

// Whenever it comes, the newest wish decides, for the screen and for the core.
TEST(Connection, EndsInTheStateThatWasChosenLast) {
    // These are 33 moments from 0 to 1184 ms. The dead address takes at least 520 ms, two probes
    // of 10 ms and the 500 ms between them, so the cuts fall into quite different steps.
    for (auto moment = 0ms; moment < 1200ms; moment += 37ms)
        run_virtual([moment](TaskScope scope) -> Task<> {
            World world(scope);
            world.dead = {"a1"};
            world.connection.connect("a");
            co_await sleep(moment);
            world.connection.disconnect();
            EXPECT_EQ(co_await world.rest(), "disconnected");
            EXPECT_TRUE(world.is_idle()) << moment.count();

            world.connection.connect("a");
            co_await sleep(moment);
            world.connection.connect("b");
            // Whole milliseconds, from 0 to 59, so that a wish comes while the one before has
            // barely begun.
            co_await sleep(moment / 20);
            world.connection.disconnect();
            co_await sleep(moment / 20);
            world.connection.connect("b");
            EXPECT_EQ(co_await world.rest(), "connected b1") << moment.count();
            EXPECT_TRUE(world.runs);
        });
}

TEST(Connection, LeavesACoreThatDoesNotListen) {
    run_virtual([](TaskScope scope) -> Task<> {
        World world(scope);
        world.connection.connect("b");
        EXPECT_EQ(co_await world.rest(), "connected b1");
        // From now on the core is as good as deaf, its answers an hour away.
        world.core_takes = 1h;
        const auto before = Clock::now();
        world.connection.disconnect();
        EXPECT_EQ(co_await world.rest(), "disconnected");
        // Closing must give up on the core soon; the second start shows that a new one took its
        // place.
        EXPECT_LT(Clock::now() - before, 9s);
        EXPECT_EQ(world.fake->started, 2);
    });
}

TEST(Connection, EndsAlsoWhereNothingCanBeWritten) {
    run_virtual([](TaskScope scope) -> Task<> {
        World world(scope);
        world.connection.connect("b");
        EXPECT_EQ(co_await world.rest(), "connected b1");
        // A folder of that name keeps the profile from being written.
        std::filesystem::create_directory(world.folder.path / "config.yaml");
        world.connection.disconnect();
        EXPECT_EQ(co_await world.rest(), "disconnected");
        // `is_idle` would ask for an empty address too, which takes a profile that can't be
        // written here.
        EXPECT_FALSE(world.runs);
        EXPECT_EQ(world.fake->started, 1);
    });
}

TEST(Connection, LeavesNothingOfACoreThatDied) {
    run_virtual([](TaskScope scope) -> Task<> {
        World world(scope);
        world.connection.connect("b");
        EXPECT_EQ(co_await world.rest(), "connected b1");
        world.fake->die();
        co_await sleep(10ms);
        world.connection.disconnect();
        EXPECT_EQ(co_await world.rest(), "disconnected");
        // Long enough for the pending reconnect, due 1 s after the loss, to show if it had
        // survived.
        co_await sleep(1s);
        EXPECT_TRUE(world.is_idle());
    });
}

TEST(Connection, ComesBackWhenNodeOrCoreDie) {
    run_virtual([](TaskScope scope) -> Task<> {
        World world(scope);
        world.connection.connect("a");
        EXPECT_EQ(co_await world.rest(), "connected a1");

        world.dead = {"a1"};
        world.fake->send<ipc::LogWatch>({.text = "[Hysteria2] connection closed by the node"});
        // A close by the node is checked at once: one failed probe of 10 ms ends `keep`, and the 1
        // s pause of `reconnect` has begun.
        co_await sleep(200ms);
        EXPECT_TRUE(world.connection.state->is_reconnecting);
        EXPECT_EQ(co_await world.rest(), "connected a2");

        world.fake->die();
        co_await sleep(10ms);
        EXPECT_TRUE(world.connection.state->is_reconnecting);
        // `a1` is still dead, so the new attempt goes through it first.
        EXPECT_EQ(co_await world.rest(), "connected a2");
        EXPECT_EQ(world.fake->started, 2);

        world.fake->die();
        // 1 s of pause and 15 ms of the new attempt: the third core dies in the middle of it,
        // which makes a fourth necessary.
        co_await sleep(1015ms);
        world.fake->die();  // the next one, too, before it leads any traffic
        EXPECT_THAT(co_await world.rest(), StartsWith("connected a"));
        EXPECT_EQ(world.fake->started, 4);

        world.dead = {"a1", "a2", "a3"};
        world.fake->die();
        co_await sleep(10ms);
        const auto before = Clock::now();
        EXPECT_EQ(co_await world.rest(), "failed unreachable");
        // Six pauses, 1 + 2 + 4 + 8 + 16 + 32 s, make 63 s; the probes come on top.
        EXPECT_GT(Clock::now() - before, 63s);
        EXPECT_TRUE(world.is_idle());
    });
}

// What was lost while the network was away, or while the node was tried, leads nothing any more.
TEST(Connection, ForgetsNoLoss) {
    run_virtual([](TaskScope scope) -> Task<> {
        World world(scope);
        world.connection.connect("b");
        EXPECT_EQ(co_await world.rest(), "connected b1");
        world.connection.set_online(false);
        // `keep` doesn't act on this while offline, but the tunnel still knows of it when the
        // network is back.
        world.tunnel.report(TunnelTrouble::Lost);
        co_await sleep(1h);
        EXPECT_TRUE(world.connection.state->awaits_network);
        world.connection.set_online(true);
        co_await sleep(1ms);
        EXPECT_TRUE(world.connection.state->is_reconnecting);
        EXPECT_EQ(co_await world.rest(), "connected b1");

        world.core_takes = 1s;
        world.connection.connect("b");
        // Waits until a probe has begun, as it is counted before the core's pause.
        for (const int before = world.probes; world.probes == before;)
            co_await sleep(10ms);
        world.tunnel.report(TunnelTrouble::Lost);
        // The probe ends within this second, yet `keep` sees the loss and doesn't set Connected.
        co_await sleep(1s);
        EXPECT_TRUE(world.connection.state->is_reconnecting);
        EXPECT_EQ(co_await world.rest(), "connected b1");
        // The loss is used up by the new start and must not end it again.
        co_await sleep(1h);
        EXPECT_EQ(world.connection.state->phase, Connected);
    });
}

TEST(Connection, CountsNoTriesWithoutANetwork) {
    run_virtual([](TaskScope scope) -> Task<> {
        World world(scope);
        world.connection.connect("b");
        EXPECT_EQ(co_await world.rest(), "connected b1");
        world.dead = {"b1"};
        world.fake->die();
        // Five pauses make 31 s, and the five failed tries add about half a second each; the sixth
        // pause, of 32 s, is running.
        co_await sleep(40s);  // the next try would be the last one
        world.connection.set_online(false);
        co_await sleep(1h);
        const int before = world.probes;
        world.connection.set_online(true);
        co_await sleep(10s);
        // One try at a dead address makes two probes; more than two show that the count began anew
        // with short pauses.
        EXPECT_GT(world.probes, before + 2);
        world.dead.clear();
        EXPECT_EQ(co_await world.rest(), "connected b1");
    });
}

TEST(Connection, IsntToldToLastWhileTheServiceIsAskedWhyItEnded) {
    run_virtual([](TaskScope scope) -> Task<> {
        World world(scope);
        world.connection.connect("b");
        EXPECT_EQ(co_await world.rest(), "connected b1");
        world.account.reload = []() -> Task<Result<>> {
            // Less than the 30 s that `reject` allows, so the answer still counts.
            co_await sleep(25s);
            co_return Result<>();
        };
        world.fake->send<ipc::LogWatch>({.text = "[Hysteria2] authentication rejected"});
        co_await sleep(1s);
        EXPECT_EQ(world.connection.state->phase, Disconnecting);
        EXPECT_EQ(co_await world.rest(), "failed rejected");
    });
}

// Another user may have taken them, or an administrator.
TEST(Connection, AsksForLostRightsOnlyAfterAClick) {
    run_virtual([](TaskScope scope) -> Task<> {
        World world(scope);
        // A question would be answered with yes, so tunDenied below shows that none was put.
        world.rights = {};
        world.connection.connect("b");
        EXPECT_EQ(co_await world.rest(), "connected b1");
        world.set_faults({{.service = ipc::ServiceFault::Service::Tun,
                           .reason = ipc::ServiceFault::Reason::PermissionDenied}});
        world.fake->die();
        co_await sleep(10ms);
        EXPECT_EQ(co_await world.rest(), "failed tunDenied");
        EXPECT_EQ(world.questions, 0);
        // The click tries the failed node again, this time with leave to ask.
        world.connection.toggle();
        EXPECT_EQ(co_await world.rest(), "connected b1");
        EXPECT_EQ(world.questions, 1);
    });
}

TEST(Connection, NoticesANodeThatVanishes) {
    run_virtual([](TaskScope scope) -> Task<> {
        World world(scope);
        world.connection.connect("a");
        EXPECT_EQ(co_await world.rest(), "connected a1");
        auto fail_to_dial = [&](std::string_view target) {
            world.fake->send<ipc::LogWatch>(
                {.text = fmt::format("[TCP] dial {} (match Match/) 198.18.0.1:60328 --> "
                                     "203.0.113.7:80 error: timed out",
                                     target)});
            return sleep(200ms);
        };

        world.dead = {"a1"};
        co_await fail_to_dial("DIRECT");
        // `a1` is dead already, so a probe would have ended the connection: a failed direct dial
        // must not lead to one.
        EXPECT_EQ(world.connection.state->phase, Connected);
        co_await fail_to_dial(kNodeName);
        EXPECT_TRUE(world.connection.state->is_reconnecting);
        EXPECT_EQ(co_await world.rest(), "connected a2");
    });
}

TEST(Connection, LooksAfterItselfOnceAMinuteAtMost) {
    run_virtual([](TaskScope scope) -> Task<> {
        World world(scope);
        world.connection.connect("b");
        (void)co_await world.rest();
        const int before = world.probes;
        auto checks = [&] { return world.probes - before; };

        world.tunnel.report(TunnelTrouble::Stalled);
        co_await sleep(10s);
        // The first trouble is checked at once, as no check came before it.
        EXPECT_EQ(checks(), 1);
        world.tunnel.report(TunnelTrouble::Stalled);
        world.tunnel.report(TunnelTrouble::NetworkChanged);
        // 59 s after the check nothing has happened yet; at 61 s the one check for both reports
        // has.
        co_await sleep(49s);
        EXPECT_EQ(checks(), 1);
        co_await sleep(2s);
        EXPECT_EQ(checks(), 2);
        // Without a new trouble no check is due for the next 24 h.
        co_await sleep(1h);
        EXPECT_EQ(checks(), 2);

        world.connection.set_online(false);
        EXPECT_TRUE(world.connection.state->awaits_network);
        // Dropped while offline. The return of the network brings a check of its own, at once,
        // since the last is over an hour old.
        world.tunnel.report(TunnelTrouble::Stalled);
        co_await sleep(1h);
        EXPECT_EQ(checks(), 2);
        world.connection.set_online(true);
        co_await sleep(1s);
        EXPECT_EQ(checks(), 3);
        EXPECT_EQ(world.connection.state->phase, Connected);

        world.fake->send<ipc::LogWatch>({.text = "[Hysteria2] authentication rejected"});
        co_await sleep(1s);
        EXPECT_EQ(co_await world.rest(), "failed rejected");
    });
}

TEST(Connection, FollowsTheAccount) {
    run_virtual([](TaskScope scope) -> Task<> {
        World world(scope);
        world.connection.connect("b");
        (void)co_await world.rest();
        world.account.user = "you";
        // `follow_account` is woken, not called; without the pause `rest` would still find it
        // connected.
        co_await sleep(1ms);
        EXPECT_EQ(co_await world.rest(), "disconnected");
        EXPECT_TRUE(world.connection.state->has_new_user);

        world.connection.connect("b");
        (void)co_await world.rest();
        // Signing out ends the connection as if for somebody new; the flag is cleared when `you`
        // is back.
        for (const std::optional<std::string>& user : {std::optional<std::string>(), {"you"}}) {
            world.account.user = user;
            co_await sleep(1ms);
            EXPECT_EQ(co_await world.rest(), "disconnected");
        }
        EXPECT_FALSE(world.connection.state->has_new_user);  // the same is back

        // Signing out while the account is being asked ends that very work.
        world.account.reload = [&world]() -> Task<Result<>> {
            world.account.user = std::nullopt;
            co_await sleep(1s);
            co_return Result<>();
        };
        world.connection.connect("none");
        co_await sleep(10ms);
        EXPECT_EQ(co_await world.rest(), "disconnected");

        world.account.reload = [] { return Task<Result<>>(Result<>()); };
        world.connection.connect("poor");
        EXPECT_EQ(co_await world.rest(), "failed unusable");
        std::string paid(kBootstrap);
        // The first `false` in the text is `usable` of `poor`.
        paid.replace(paid.find("false"), 5, "true");
        world.account.bootstrap = read_bootstrap(paid);
        co_await sleep(1ms);
        // The way is free again, but it doesn't connect by itself.
        EXPECT_EQ(co_await world.rest(), "disconnected");

        // This computer can be registered once another one isn't any more.
        world.account.credential = std::nullopt;
        world.connection.connect("b");
        EXPECT_EQ(co_await world.rest(), "failed noDevice");
        world.account.credential = "token";
        co_await sleep(1ms);
        EXPECT_EQ(co_await world.rest(), "disconnected");
    });
}

TEST(TrafficMeter, CountsWhatTheConnectionUses) {
    run_virtual([](TaskScope scope) -> Task<> {
        World world(scope);
        std::string bootstrap(kBootstrap);
        bootstrap.insert(1, R"("traffic": {"free": {"daily_bytes": 100, "used_bytes": 0},
                                           "vip": {"available_bytes": 1000, "debt_bytes": 0}},)");
        world.account.bootstrap = read_bootstrap(bootstrap);
        int reloads = 0;
        world.account.reload = [&] {
            ++reloads;
            world.account.bootstrap = read_bootstrap(bootstrap);
            return Task<Result<>>(Result<>());
        };
        TrafficMeter meter(&world.account, &world.connection, &world.tunnel,
                           world.preferences.get());
        world.tunnel.proxied_bytes = 70;  // nobody's
        world.connection.connect("b");
        (void)co_await world.rest();
        world.fake->send<ipc::TrafficWatch>({.total_up = 100, .total_down = 200});
        co_await sleep(10ms);
        // 1000 available less 100 up and 200 down; the 70 bytes from before don't count.
        EXPECT_EQ(meter.left()->vip, 700);

        co_await sleep(1min);
        world.connection.disconnect();
        (void)co_await world.rest();
        // The reload has to come between 39 and 41 s after the end of the connection.
        co_await sleep(39s);
        EXPECT_EQ(reloads, 0);
        co_await sleep(2s);
        EXPECT_EQ(reloads, 1);
        // The service still says 1000, and its answer replaces what was counted here.
        EXPECT_EQ(meter.left()->vip, 1000);
        EXPECT_EQ(co_await meter.refresh(true), TrafficMeter::Refresh::Throttled);
        co_await sleep(5s);
        // With an answer of this age, true gets a new one and false doesn't.
        EXPECT_EQ(co_await meter.refresh(false), TrafficMeter::Refresh::Throttled);
        EXPECT_EQ(co_await meter.refresh(true), TrafficMeter::Refresh::Updated);

        world.connection.connect("b");
        (void)co_await world.rest();
        world.connection.disconnect();
        (void)co_await world.rest();
        meter.user_returned();  // it's too early to ask now, but not later
        co_await sleep(41s);
        // The first one, that of `refresh`, and a single one for the disconnect and the return
        // together.
        EXPECT_EQ(reloads, 3);

        co_await sleep(1min);
        world.connection.connect("b");
        (void)co_await world.rest();
        const auto return_after = [&](Clock::duration wait) -> Task<int> {
            co_await sleep(wait);
            meter.user_returned();
            co_await sleep(1s);
            co_return reloads;
        };
        // Coming back alone brings no reload here. After `page_opened` it does, though not when
        // the last reload was just 1 s ago.
        EXPECT_EQ(co_await return_after(0s), 3);
        meter.page_opened();  // where he may have bought some
        EXPECT_EQ(co_await return_after(0s), 4);
        meter.page_opened();
        EXPECT_EQ(co_await return_after(0s), 4);  // too early
        EXPECT_EQ(co_await return_after(5s), 5);
        // The opened page has been used up by the reload before.
        EXPECT_EQ(co_await return_after(1min), 5);
    });
}

TEST(Connection, ResumesWhenTheUserWantsThat) {
    run_virtual([](TaskScope scope) -> Task<> {
        World world(scope);
        world.connection.resume();
        EXPECT_EQ(co_await world.rest(), "disconnected");
        world.preferences->current.update([](Preferences& now) {
            now.settings.app.auto_run = true;
            now.last_node = "b";
        });
        const auto known = *world.account.bootstrap;
        // Without an answer of the service there are no nodes to choose from, so `resume` has to
        // wait.
        world.account.bootstrap = nullptr;
        world.connection.resume();
        co_await sleep(5s);
        world.account.bootstrap = known;
        co_await sleep(1ms);
        EXPECT_EQ(co_await world.rest(), "connected b1");

        world.connection.disconnect();
        (void)co_await world.rest();
        world.account.bootstrap = nullptr;
        world.connection.resume();
        // Past the 30 s limit the failure shows, yet the work goes on waiting and connects an hour
        // later.
        co_await sleep(31s);
        EXPECT_EQ(co_await world.rest(), "failed resumeFailed");
        co_await sleep(1h);
        world.account.bootstrap = known;
        co_await sleep(1ms);
        EXPECT_EQ(co_await world.rest(), "connected b1");
    });
}

// NOLINTEND(cppcoreguidelines-avoid-capturing-lambda-coroutines)

}  // namespace
}  // namespace torvale
