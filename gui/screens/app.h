#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "connect/connection.h"
#include "connect/latency.h"
#include "connect/usage.h"
#include "kit/layers/floats.h"
#include "settings/preferences.h"
#include "toolkit/view/view.h"

namespace torvale {

enum class Place : uint8_t { Main, Nodes, About, Routing, Licenses };

// How far a check for updates is that the user has asked for.
enum class UpdateCheck : uint8_t { None, Running, UpToDate, Failed };

struct DataLeft {  // in bytes
    std::optional<int64_t> free, vip;
    int64_t vip_debt = 0;
    std::optional<std::chrono::system_clock::time_point> free_resets;

    bool operator==(const DataLeft&) const = default;
};

// What the screens watch, and what they ask for. They decide nothing themselves.
struct App {
    const Cell<ConnectionState>& connection;
    const ConnectAccount& account;
    Cell<Preferences>& preferences;
    const LatencyTester& latency;

    Cell<std::string> email;  // of the account
    Cell<DataLeft> data;
    Cell<bool> is_refreshing_data;
    Cell<TrafficNotice> notice;
    Cell<std::string> routing;                     // the name of the user's choice
    Cell<std::optional<std::string>> new_version;  // none: this one is the newest
    Cell<UpdateCheck> update_check;
    std::string version;

    std::function<void()> toggle;  // the connection
    std::function<void(std::string node)> choose;
    std::function<void()> refresh_data;
    std::function<void()> dismiss_notice;
    std::function<void()> refresh_nodes;    // and how far each of them is
    std::function<void()> measure_missing;  // those of which that isn't known yet
    std::function<void()> check_for_updates;
    std::function<void()> download_update;
    std::function<void(std::string page)> open_web;  // of the account's site
    std::function<void()> log_out;

    Floats floats;
    Cell<size_t> tab;
    Cell<std::vector<Place>> route = std::vector{Place::Main};  // the last is on top

    void open(Place place) {
        route.edit([&](auto& places) { places.push_back(place); });
    }
    void back() {
        route.edit([](auto& places) { places.pop_back(); });
    }

    // The one that the big button acts on.
    std::optional<NodeInfo> current_node() const;
};

View home(App& app);
View nodes(App& app);
View settings(App& app);
View about(App& app);

// All of them, as far as the user has opened them.
View screens_of(App& app);

}  // namespace torvale
