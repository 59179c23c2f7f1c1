/*
 * Builds an account out of made-up state and lists the scenes in which the screens can be shown
 * with it. The constructor fills the nodes, the latencies and the callbacks of App, and a scene's
 * arrange then changes a finished Sample before its screens are drawn. Several callbacks read
 * fields of the Sample when they're called, so a scene only has to assign a field. They hold its
 * address, so a Sample has to stay where it was made.
 */
#include "screens/sample.h"

#include <fmt/format.h>

#include <array>
#include <span>
#include <string_view>

#include "json/json.h"
#include "texts/routing.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

// Members of JSON objects without their braces, because bootstrap() puts a code in front of them.
// The place in this list becomes the code: Tokyo 01 is "2", Seoul 01 is "3". A new node belongs at
// the end, or the codes in the latencies, the scenes and the tests point to other nodes.
constexpr std::string_view kNodes[] = {
    R"("name": "Singapore 01", "region": "SG", "rate": "1", "tier": "FREE", "load": "BUSY",
       "bandwidth_mbps": 100, "exit_ip": "198.51.100.7", "usable": true)",
    R"("name": "Los Angeles 02", "region": "US", "rate": "1.0", "tier": "FREE", "load": "FULL",
       "bandwidth_mbps": 100, "exit_ip": "198.51.100.62", "usable": true)",
    R"("name": "Tokyo 01", "region": "jp", "rate": "1.50", "load": "IDLE",
       "bandwidth_mbps": 500, "exit_ip": "203.0.113.24", "usable": true)",
    R"("name": "Seoul 01", "region": "KR", "rate": "1.5", "load": "IDLE",
       "bandwidth_mbps": 500, "exit_ip": "203.0.113.41", "usable": true)",
    R"("name": "Frankfurt 01", "region": "DE", "rate": "1", "load": "IDLE",
       "bandwidth_mbps": 1000, "exit_ip": "192.0.2.18", "usable": true)",
    R"("name": "London 02", "region": "GB", "rate": "1", "load": "BUSY",
       "bandwidth_mbps": 1000, "exit_ip": "192.0.2.77", "usable": false)",
    R"("name": "Global 01", "region": "", "rate": "2", "load": "IDLE",
       "bandwidth_mbps": 200, "usable": true)"};

// Their codes are "0", "1" and so on.
std::shared_ptr<const json::Value> bootstrap(std::span<const std::string_view> all,
                                             size_t count = 1) {
    std::string nodes;
    // A count above the number of entries starts over: with seven entries, i = 7 gives Singapore
    // 01 again, under the code "7". The list mustn't be empty unless count is 0, as the remainder
    // is taken by its size.
    for (size_t i = 0; i < count; ++i)
        nodes += fmt::format(R"({}{{"code": "{}", "sni": "a", "port": 1, "addresses": ["a"], {}}})",
                             i ? "," : "", i, all[i % all.size()]);
    const std::string text = fmt::format(R"({{"nodes": [{}]}})", nodes);
    return std::make_shared<const json::Value>(json::read<json::Value>(text).value());
}

// Ends at once without asking any network, so the latencies on the screens come from what is
// written into the results.
Task<Result<int>> no_ping(std::string) {
    co_return -1;
}

}  // namespace

// The cells and the tester are declared before app in Sample, so they exist by the time app is
// given them.
Sample::Sample(size_t nodes) : latency(no_ping), app{connection, account, preferences, latency} {
    const auto nothing = [] {};
    app.toggle = app.refresh_data = app.dismiss_notice = app.refresh_nodes = app.check_for_updates =
        nothing;
    app.download_update = app.log_out = app.measure_missing = app.open_routing = nothing;
    app.retry_account = nothing;
    app.open_web = app.choose = [](std::string) {};
    app.version = "1.4.2";
    app.licenses_folder = "/usr/share/common-licenses";
    // Reads the field at the time of the call, so what a scene assigns later is what the screens
    // get.
    app.account_state = [this] { return account_state; };
    app.sells_data = [] { return false; };
    app.email = [] { return "ada.lin@example.com"; };
    app.left = [this] { return left; };
    app.notice = [this] { return notice; };
    app.is_refreshing_data = [] { return false; };
    app.new_version = [this] { return new_version; };
    app.update_check = UpdateCheck::UpToDate;
    app.routing = [] { return texts::all_through_vpn(); };
    app.question = [] { return ""; };
    account.bootstrap = bootstrap(kNodes, nodes);
    // Leaves "3" under test and "5" with neither a result nor a test, so the list of nodes has
    // measured, timed out, running and unmeasured ones at once.
    latency.results = {{"0", {Latency::Outcome::Measured, 73ms}},
                       {"1", {Latency::Outcome::Measured, 168ms}},
                       {"2", {Latency::Outcome::Measured, 48ms}},
                       {"4", {Latency::Outcome::Measured, 214ms}},
                       {"6", {Latency::Outcome::TimedOut}}};
    latency.testing = {"3"};
    // Makes Tokyo 01 the node that was chosen last, the one whose 48 ms stand above.
    preferences.edit([](Preferences& now) { now.last_node = "2"; });
}

// The list is made at the first call and lives until the program ends, so references to its scenes
// stay valid.
const std::vector<Scene>& scenes() {
    using enum ConnectionPhase;
    const auto phase = [](ConnectionPhase phase) {
        return [phase](Sample& sample) { sample.connection = {phase, "2"}; };
    };
    // Turns a function that builds a page into an arrangement that opens it. The opened page
    // refers to the sample, which therefore has to outlive its use.
    const auto page = [](View (*page)(App&)) {
        return [page](Sample& sample) {
            sample.app.open([page, &sample] { return page(sample.app); });
        };
    };
    const auto settings = [](Sample& sample) { sample.app.tab = 1; };
    // After the arrangement come the height and then the width, where they differ from 688 and
    // 420: "wide-collapsed" is 688 high and 720 wide.
    static const std::vector<Scene> all{
        {"home-disconnected", phase(Disconnected)},
        {"home-connecting", phase(Connecting)},
        {"home-connected", phase(Connected)},
        {"home-failure",
         [](Sample& sample) {
             const ConnectFailure failure{FailureKind::Unusable, UnusableReason::FreeQuota};
             // Replaces the whole allowance, so the amounts that Sample starts with are gone too.
             sample.left = Allowance{.free_resets_at = "2026-12-24T08:00:00Z"};
             sample.connection = {Failed, "0", failure};
         },
         779},
        {"home-notice",
         [](Sample& sample) {
             sample.left = Allowance{.vip_debt = 12'582'912};
             sample.notice = TrafficNotice::Debt;
         },
         860},
        {"home-without-account", [](Sample& sample) { sample.account.bootstrap = nullptr; }},
        {"nodes", page(nodes)},
        {"settings", settings, 741},
        {"about",
         [page](Sample& sample) {
             sample.new_version = "1.5.0";
             // page(about) only makes the arrangement; it still has to be run on this sample.
             page(about)(sample);
         }},
        {"licenses", page(licenses)},
        {"home-offline",
         [](Sample& sample) {
             const auto why = std::make_shared<const Error>(ErrorKind::NotConnected,
                                                            std::make_shared<NoAnswer>());
             sample.account_state = {.phase = AccountPhase::Failed, .problem = why};
             sample.app.refreshed = TrafficMeter::Refresh::Throttled;
         },
         860},
        {"settings-device-limit",
         [](Sample& sample) {
             sample.app.tab = 1;
             // The row with the address asks app.email, which still gives its own answer, whatever
             // this state holds.
             sample.account_state = {.phase = AccountPhase::Ready, .email = "", .device_limit = 3};
         },
         930},
        {"home-long-names",
         [](Sample& sample) {
             // The single node gets the code "0", so the connection and the running test below
             // have to name "0". The array lives only for this statement, which is enough because
             // bootstrap() copies its text.
             sample.account.bootstrap = bootstrap(std::array<std::string_view, 1>{
                 R"("name": "Frankfurt am Main, for films and television", "region": "DE",
                     "rate": "2.5", "load": "IDLE", "bandwidth_mbps": 1000,
                     "exit_ip": "2001:db8:85a3:8d3:1319:8a2e:370:7348", "usable": true)"});
             sample.connection = {Connecting, "0"};
             sample.latency.testing = {"0"};
             sample.app.routing = [] { return "Only what the company has in its own network"; };
         }},
        {"settings-long-names",
         [](Sample& sample) {
             sample.app.tab = 1;
             sample.app.email = [] { return "augusta.ada.king.of.lovelace@mail.example.com"; };
         },
         741},
        {"wide-home", phase(Connected), 688, 960},
        {"wide-settings", settings, 688, 960},
        {"wide-nodes", page(nodes), 688, 960},
        {"wide-collapsed", phase(Disconnected), 688, 720},
    };
    return all;
}

}  // namespace torvale
