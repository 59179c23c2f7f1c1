#include "screens/sample.h"

#include <fmt/format.h>

#include <iterator>

#include "json/json.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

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
std::shared_ptr<const json::Value> bootstrap(size_t count) {
    std::string nodes;
    for (size_t i = 0; i < count; ++i)
        nodes += fmt::format(R"({}{{"code": "{}", "sni": "a", "port": 1, "addresses": ["a"], {}}})",
                             i ? "," : "", i, kNodes[i % std::size(kNodes)]);
    const std::string text = fmt::format(R"({{"nodes": [{}]}})", nodes);
    return std::make_shared<const json::Value>(json::read<json::Value>(text).value());
}

Task<Result<int>> no_ping(std::string) {
    co_return -1;
}

}  // namespace

Sample::Sample(size_t nodes) : latency(no_ping), app{connection, account, preferences, latency} {
    const auto nothing = [] {};
    app.toggle = app.refresh_data = app.dismiss_notice = app.refresh_nodes = app.check_for_updates =
        nothing;
    app.download_update = app.log_out = app.measure_missing = app.open_routing = nothing;
    app.retry_account = nothing;
    app.open_web = app.choose = [](std::string) {};
    app.version = "1.4.2";
    app.licenses_folder = "/usr/share/common-licenses";
    app.account_state = [this] { return account_state; };
    app.sells_data = [] { return false; };
    app.email = [] { return "ada.lin@example.com"; };
    app.left = [this] { return left; };
    app.notice = [this] { return notice; };
    app.is_refreshing_data = [] { return false; };
    app.new_version = [this] { return new_version; };
    app.update_check = UpdateCheck::UpToDate;
    app.routing = [] { return "Everything through VPN"; };
    account.bootstrap = bootstrap(nodes);
    latency.results = {{"0", {Latency::Outcome::Measured, 73ms}},
                       {"1", {Latency::Outcome::Measured, 168ms}},
                       {"2", {Latency::Outcome::Measured, 48ms}},
                       {"4", {Latency::Outcome::Measured, 214ms}},
                       {"6", {Latency::Outcome::TimedOut}}};
    latency.testing = {"3"};
    preferences.edit([](Preferences& now) { now.last_node = "2"; });
}

}  // namespace torvale
