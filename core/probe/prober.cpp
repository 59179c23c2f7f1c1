#include "probe/prober.h"

#include <algorithm>
#include <chrono>
#include <exception>
#include <utility>
#include <vector>

#include "async/race.h"
#include "async/task_set.h"
#include "log/log.h"
#include "probe/outbound_address.h"

namespace torvale {
namespace {

using Millis = std::chrono::milliseconds;

Millis limit_of(std::optional<uint64_t> wanted) {
    constexpr uint64_t kLongest = Millis(std::chrono::hours(24)).count();
    return Millis(wanted.value_or(0) == 0 ? 10'000 : std::min(*wanted, kLongest));
}

// At the start of the program, the first profile may still be on its way.
Task<Result<AddressPage>> find_once(std::function<bool()> is_time, std::vector<std::string> urls,
                                    AskWeb ask) {
    while (is_time && !is_time())
        co_await sleep(Millis(100));
    co_return co_await find_outbound_address(std::move(urls), std::move(ask));
}

}  // namespace

struct Prober::Check {
    const ProbedService* service;
    std::string through;
    Millis limit;  // for each question
    Clock::time_point deadline;
    Token token;
};

Task<ipc::OutboundIp> Prober::find_address(ipc::OutboundIpParams params) {
    const RouteStamp stamp = parts_.stamp();
    ipc::OutboundIp result{.error = "failed", .epoch = stamp.epoch, .version = stamp.version};
    while (!searches_.empty() && searches_.begin()->first < stamp.epoch) {
        searches_.begin()->second.cancel();
        searches_.erase(searches_.begin());
    }
    const Token token = searches_[stamp.epoch];
    const Millis limit = limit_of(params.timeout);
    const auto deadline = Clock::now() + limit;
    const auto ask = [this, limit, through = params.proxy](WebQuestion question) {
        return web_.ask(std::move(question), through, limit);
    };
    const auto has_profile = params.proxy.empty() ? parts_.has_profile : nullptr;
    auto search = timeout(limit, find_once(has_profile, std::move(params.urls), ask));
    auto outcome = co_await race(token.wait(), std::move(search));
    if (outcome.index() == 0) co_return result;
    auto& page = std::get<1>(outcome);
    if (page) {
        result.error.reset();
        result.url = std::move(page->url);
        result.body = std::move(page->answer.body);
        result.delay = page->answer.time.count();
        result.chains = std::move(page->answer.chain);
    } else if (Clock::now() >= deadline) {
        result.error = "timeout";
    }
    co_return result;
}

Task<ipc::ServiceList> Prober::check_services(ipc::ServicesParams params) {
    std::vector<const ProbedService*> chosen;
    for (const ProbedService& service : parts_.services)
        if (params.names.empty()) chosen.push_back(&service);
    for (const std::string& name : params.names) {
        const auto service = std::ranges::find(parts_.services, name, &ProbedService::name);
        if (service != parts_.services.end()) chosen.push_back(&*service);
    }

    const Millis limit = limit_of(params.timeout);
    const auto deadline = Clock::now() + 6 * limit;
    std::map<const ProbedService*, Token> tokens;
    TaskSet<ipc::ServiceItem> checks;
    for (const ProbedService* service : chosen) {
        if (!tokens.contains(service)) {
            checks_[service->name].cancel();
            checks_[service->name] = tokens[service];
        }
        checks.start(run({service, params.proxy, limit, deadline, tokens[service]}));
    }
    ipc::ServiceList list;
    list.items.resize(chosen.size());
    while (checks.is_owed()) {
        auto [number, item] = co_await checks.next();
        list.items[number] = std::move(item);
    }
    co_return list;
}

Task<ipc::ServiceItem> Prober::run(Check check) {
    const RouteStamp stamp = parts_.stamp();
    const auto outcome = co_await race(check.token.wait(), run_in_turn(&check));
    const ServiceResult result = outcome.index() == 0 ? ServiceResult() : std::get<1>(outcome);
    const auto now = std::chrono::floor<Millis>(Clock::wall()).time_since_epoch();
    co_return ipc::ServiceItem{.name = std::string(check.service->name),
                               .status = std::string(word_of(result.status)),
                               .region = result.region,
                               .ip = result.ip,
                               .delay = result.time.count(),
                               .chains = result.chain,
                               .checked_at = uint64_t(std::max<int64_t>(now.count(), 0)),
                               .epoch = stamp.epoch,
                               .version = stamp.version};
}

Task<ServiceResult> Prober::run_in_turn(const Check* check) {
    const auto permit = co_await race(sleep(check->deadline - Clock::now()), permits_.take());
    if (permit.index() == 0) co_return ServiceResult();
    const AskWeb ask = [this, check](WebQuestion question) {
        const Clock::duration left = check->deadline - Clock::now();
        return web_.ask(std::move(question), check->through,
                        std::min<Clock::duration>(left, check->limit));
    };
    try {
        const ServiceResult result = co_await check->service->probe(&ask);
        const bool is_worth_another = result.status == ServiceStatus::TimedOut &&
                                      check->deadline - Clock::now() >= check->limit;
        co_return is_worth_another ? co_await check->service->probe(&ask) : result;
    } catch (const std::exception& fault) {  // a mistake in one of them costs the others nothing
        log_error("probe of {}: {}", check->service->name, fault.what());
        co_return ServiceResult();
    }
}

}  // namespace torvale
