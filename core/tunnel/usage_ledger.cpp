#include "tunnel/usage_ledger.h"

#include <utility>

namespace torvale {

void UsageLedger::add(UsageRecord record) {
    Key key{record.slot, std::move(record.app), std::move(record.host), std::move(record.node),
            record.direct};
    auto found = records_.find(key);
    if (found == records_.end() && records_.size() >= kMostRecords)
        key = {record.slot, "", "", "", record.direct};
    if (found == records_.end()) found = records_.try_emplace(std::move(key)).first;
    found->second = found->second + record.traffic;
}

std::vector<UsageRecord> UsageLedger::take() {
    std::vector<UsageRecord> taken;
    taken.reserve(records_.size());
    while (!records_.empty()) {
        auto node = records_.extract(records_.begin());
        auto& [slot, app, host, name, direct] = node.key();
        taken.push_back(
            {slot, std::move(app), std::move(host), std::move(name), direct, node.mapped()});
    }
    return taken;
}

}  // namespace torvale
