#include "api/traffic_watch.h"

#include <algorithm>
#include <utility>

#include "api/values.h"
#include "async/loop.h"
#include "json/json.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

uint64_t rate(uint64_t before, uint64_t now, std::chrono::milliseconds elapsed) {
    if (now < before) return 0;  // the totals were reset
    return uint64_t(__uint128_t(now - before) * 1000 / uint64_t(elapsed.count()));
}

class Samples final : public rpc::ItemStream {
  public:
    Samples(std::shared_ptr<TrafficRates> rates, TrafficScope scope, Clock::duration interval,
            std::optional<std::string> unchanged)
        : rates_(std::move(rates)),
          scope_(scope),
          interval_(interval),
          next_(Clock::now() + interval),
          unchanged_(std::move(unchanged)) {}

    std::optional<Next> take() override {
        if (Clock::now() < next_) return {};
        std::string sample = ipc::write_item<ipc::TrafficWatch>(rates_->sample(scope_));
        next_ = Clock::now() + interval_;  // who comes too early gets the last rates again
        if (unchanged_) {
            if (sample == *unchanged_) return {};
            unchanged_ = sample;
        }
        return rpc::Item{std::move(sample)};
    }

    Task<> wait() override { return sleep(next_ - Clock::now()); }

  private:
    std::shared_ptr<TrafficRates> rates_;
    const TrafficScope scope_;
    const Clock::duration interval_;
    Clock::time_point next_;
    std::optional<std::string> unchanged_;  // the last sample, where only changes count
};

}  // namespace

ipc::Traffic TrafficRates::sample(TrafficScope scope) {
    Measured& measured = measured_[size_t(scope)];
    const TrafficTotals totals = table_.totals(scope);
    const auto now = Clock::now();
    if (!measured.at || now - *measured.at >= 1s) {
        if (measured.at) {
            const auto elapsed =
                std::chrono::duration_cast<std::chrono::milliseconds>(now - *measured.at);
            measured.rates = {rate(measured.totals.upload, totals.upload, elapsed),
                              rate(measured.totals.download, totals.download, elapsed)};
        }
        measured.at = now;
        measured.totals = totals;
    }
    return {bounded(measured.rates.upload), bounded(measured.rates.download),
            bounded(totals.upload), bounded(totals.download)};
}

void TrafficRates::reset() {
    table_.reset_totals();
    for (Measured& measured : measured_)
        measured = {};
}

rpc::Subscription watch_traffic(std::shared_ptr<TrafficRates> rates,
                                const ipc::TrafficWatchParams& params) {
    const auto scope = params.only_proxy ? TrafficScope::Proxied : TrafficScope::All;
    const uint32_t given = params.interval_ms.value_or(0);
    const auto interval = std::chrono::milliseconds(given ? given : 1000);
    std::string first = ipc::write_snapshot<ipc::TrafficWatch>(rates->sample(scope));
    auto samples =
        std::make_unique<Samples>(std::move(rates), scope, interval,
                                  params.changes_only ? std::optional(first) : std::nullopt);
    return {std::move(samples), std::move(first)};
}

}  // namespace torvale
