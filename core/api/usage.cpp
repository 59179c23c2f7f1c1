#include "api/usage.h"

#include <libpsl.h>

#include <algorithm>
#include <utility>

#include "api/values.h"
#include "base/address.h"
#include "base/clock.h"

namespace torvale {
namespace {

// The name that somebody registered, which all names below it belong to.
std::string registrable_domain(const std::string& host) {
    if (host.empty() || IpAddress::parse(host)) return host;
    const char* domain = psl_registrable_domain(psl_builtin(), host.c_str());
    return domain ? domain : host;
}

ipc::UsageEntry view(const UsageRecord& record) {
    return {.slot = epoch_millis(record.slot),
            .app = record.app,
            .domain = registrable_domain(record.host),
            .host = record.host,
            .node = record.node,
            .direct = record.direct,
            .up = uint64_t(bounded(record.traffic.upload)),
            .down = uint64_t(bounded(record.traffic.download))};
}

}  // namespace

ipc::ApiResult<ipc::UsageBatch> Usage::take(size_t room) {
    if (pending_) return *pending_;
    ipc::UsageBatch batch{.id = std::max(last_id_ + 1, epoch_millis(Clock::wall()))};
    size_t size = json::size(batch);
    if (size > room) return fail(ipc::ApiError::too_large(room));

    std::vector<UsageRecord> records = table_.take_usage();
    auto next = records.begin();
    for (; next != records.end(); ++next) {
        ipc::UsageEntry entry = view(*next);
        const size_t comma = !batch.entries.empty();
        size_t added = json::size(entry) + comma;
        if (batch.entries.empty() && size + added > room) {
            // One with endless names must not hold up all others.
            entry.app = entry.domain = entry.host = entry.node = "";
            added = json::size(entry);
        }
        if (size + added > room) break;
        size += added;
        batch.entries.push_back(std::move(entry));
    }
    records.erase(records.begin(), next);
    const bool some_are_left = !records.empty();
    table_.put_back_usage(std::move(records));
    if (batch.entries.empty() && some_are_left) return fail(ipc::ApiError::too_large(room));
    if (batch.entries.empty()) return ipc::UsageBatch{};
    last_id_ = batch.id;
    pending_ = batch;
    return batch;
}

void Usage::acknowledge(uint64_t id) {
    if (pending_ && pending_->id == id) pending_.reset();
}

void Usage::stop() {
    pending_.reset();
    table_.stop_usage();
}

}  // namespace torvale
