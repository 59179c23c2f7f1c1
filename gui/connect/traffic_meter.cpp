#include "connect/traffic_meter.h"

#include <fmt/format.h>

#include <algorithm>
#include <ctime>
#include <utility>

#include "log/log.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using enum ConnectionPhase;

constexpr auto kBetweenRefreshes = 30s;
constexpr auto kBetweenWishes = 5s;  // of the user
constexpr auto kServiceDelay = 40s;  // until it has counted what a connection used
constexpr size_t kMostDismissed = 20;

std::string notice_of_today() {
    const std::time_t now = std::chrono::system_clock::to_time_t(Clock::wall());
    std::tm day{};
    gmtime_r(&now, &day);
    return fmt::format("using-vip:{}-{}-{}", day.tm_year + 1900, day.tm_mon + 1, day.tm_mday);
}

}  // namespace

TrafficMeter::TrafficMeter(ConnectAccount* account, Connection* connection, Tunnel* tunnel,
                           PreferencesFile* preferences)
    : account_(*account),
      connection_(*connection),
      tunnel_(*tunnel),
      preferences_(*preferences),
      counted_(*tunnel_.proxied_bytes),
      phase_(connection_.state->phase),
      told_(Clock::now() - (*account_.bootstrap ? 0s : 1h)),
      bootstrap_([this] { return *account_.bootstrap; },
                 [this](const auto&) {
                     usage_ = Usage();
                     told_ = Clock::now();
                 }),
      bytes_([this] { return *tunnel_.proxied_bytes; },
             [this](uint64_t total) {
                 const uint64_t grown = total - std::exchange(counted_, total);
                 const auto through = node();
                 const auto known = allowance();
                 if (!through || !known) return;
                 usage_.update([&](Usage& usage) { usage.charge(grown, *through, *known); });
             }),
      state_([this] { return connection_.state->phase; },
             [this](ConnectionPhase now) { connection_changed(now); }) {}

std::optional<NodeInfo> TrafficMeter::node() const {
    if (connection_.state->phase != Connected) return {};
    const auto nodes = account_.nodes();
    const NodeInfo* found = find_node(*nodes, connection_.state->node);
    if (!found) return {};
    return *found;
}

std::optional<Allowance> TrafficMeter::allowance() const {
    return *account_.bootstrap ? Allowance::read(**account_.bootstrap) : std::nullopt;
}

std::optional<Allowance> TrafficMeter::left() const {
    const auto known = allowance();
    if (!known) return {};
    return usage_->left_of(*known);
}

TrafficNotice TrafficMeter::notice() const {
    const auto known = allowance();
    if (!known) return TrafficNotice::None;
    const auto through = node();
    const auto notice = find_notice(through ? &*through : nullptr, *usage_, *known);
    const auto& dismissed = preferences_.current->dismissed_reminders;
    const bool is_dismissed = std::ranges::find(dismissed, notice_of_today()) != dismissed.end();
    return notice == TrafficNotice::UsingVip && is_dismissed ? TrafficNotice::None : notice;
}

void TrafficMeter::dismiss_notice() {
    preferences_.current.update([](Preferences& now) {
        auto& dismissed = now.dismissed_reminders;
        std::erase(dismissed, notice_of_today());
        dismissed.push_back(notice_of_today());
        if (dismissed.size() > kMostDismissed) dismissed.erase(dismissed.begin());
    });
}

void TrafficMeter::connection_changed(ConnectionPhase now) {
    const ConnectionPhase before = std::exchange(phase_, now);
    if (connection_.state->is_on()) refreshing_later_.drop();
    if (now != Disconnected && now != Failed) return;
    const bool was_up = before == Connected || before == Disconnecting;
    refreshing_later_.start(refresh_after(was_up ? kServiceDelay : 0s));
}

void TrafficMeter::user_returned() {
    const bool is_wanted = has_opened_page_ || !connection_.state->is_on();
    if (!is_wanted || *is_refreshing || !*connection_.is_online) return;
    refreshing_.start([](TrafficMeter* self) -> Task<> {
        co_await sleep(0s);  // he may return in several steps
        if (co_await self->refresh(self->has_opened_page_) != Refresh::Throttled)
            self->has_opened_page_ = false;
    }(this));
}

Task<> TrafficMeter::refresh_after(Clock::duration wait) {
    co_await sleep(wait);
    (void)co_await refresh(/*by_user=*/false);
}

Task<TrafficMeter::Refresh> TrafficMeter::refresh(bool by_user) {
    const auto now = Clock::now();
    if (now - told_ < (by_user ? kBetweenWishes : kBetweenRefreshes)) co_return Refresh::Throttled;
    told_ = now;
    struct Busy {
        Cell<bool>& flag;
        explicit Busy(Cell<bool>& f) : flag(f) { flag = true; }
        ~Busy() { flag = false; }
    } busy(is_refreshing);
    const auto reloaded = co_await account_.reload();
    if (reloaded) co_return Refresh::Updated;
    log_info("traffic: refresh failed: {}", reloaded.error().text());
    co_return Refresh::Failed;
}

}  // namespace torvale
