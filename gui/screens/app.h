#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "account/account.h"
#include "connect/connection.h"
#include "connect/latency.h"
#include "connect/traffic_meter.h"
#include "kit/floating/banners.h"
#include "kit/layers/floats.h"
#include "settings/preferences.h"
#include "toolkit/view/view.h"

namespace torvale {

// How far a check for updates is that the user has asked for.
enum class UpdateCheck : uint8_t { None, Running, UpToDate, Failed };

// What the screens watch, and what they ask for. They decide nothing themselves.
struct App {
    const Cell<ConnectionState>& connection;
    const ConnectAccount& account;
    Cell<Preferences>& preferences;
    const LatencyTester& latency;

    // Made of cells, so that views which call them follow what they say.
    std::function<AccountState()> account_state;
    std::function<bool()> sells_data;                // the service
    std::function<std::string()> email;              // of the account
    std::function<std::optional<Allowance>()> left;  // of its data
    std::function<TrafficNotice()> notice;
    std::function<std::string()> routing;      // the name of the user's choice
    std::function<std::string()> question;     // what the system asks the user while connecting
    std::function<std::string()> new_version;  // empty: this one is the newest
    std::function<bool()> is_refreshing_data;

    Cell<std::optional<TrafficMeter::Refresh>> refreshed;  // the data, a moment ago
    Cell<bool> is_refreshing_nodes;
    Cell<UpdateCheck> update_check;
    std::string version;
    std::string licenses_folder;  // with a text for each part of the program

    std::function<void()> toggle;  // the connection
    std::function<void(std::string node)> choose;
    std::function<void()> refresh_data;
    std::function<void()> dismiss_notice;
    std::function<void()> refresh_nodes;    // and how far each of them is
    std::function<void()> measure_missing;  // those of which that isn't known yet
    std::function<void()> open_routing;
    std::function<void()> check_for_updates;
    std::function<void()> download_update;
    std::function<void(std::string page)> open_web;  // of the account's site
    std::function<void()> log_out;
    std::function<void()> retry_account;  // to load its data

    Floats floats;
    Banners banners;
    Cell<size_t> tab;

    struct Opened {
        size_t key;
        size_t tab;  // from which it was opened
        View page;
    };
    Cell<std::vector<Opened>> opened;  // over the main places; the last is on top

    size_t open(View page) {  // gives its key
        opened.edit([&](auto& pages) { pages.push_back({++last_key, *tab, std::move(page)}); });
        return last_key;
    }
    void back() {
        opened.edit([&](auto& pages) {
            const auto last = std::ranges::find(pages.rbegin(), pages.rend(), *tab, &Opened::tab);
            if (last != pages.rend()) pages.erase(std::next(last).base());
        });
    }
    void close(size_t key) {  // unless the user has left that page
        opened.edit([&](auto& pages) {
            std::erase_if(pages, [&](const Opened& page) { return page.key == key; });
        });
    }

    // The one that the big button acts on.
    std::optional<NodeInfo> current_node() const;

    size_t last_key = 0;  // of those that were opened
};

View home(App& app);
View nodes(App& app);
View settings(App& app);
View about(App& app);
View licenses(App& app);

// All of them, as far as the user has opened them.
View screens_of(App& app);

}  // namespace torvale
