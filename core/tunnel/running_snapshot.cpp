#include "tunnel/running_snapshot.h"

#include <utility>

#include "dns/engine.h"

namespace torvale {

Error not_running() {
    return {ErrorKind::Other, "the core is not running"};
}

struct RunningSnapshot::CurrentDns final : DnsWireHandler {
    std::weak_ptr<const RuntimeSnapshot> snapshot;

    Task<Result<std::vector<uint8_t>>> answer(std::vector<uint8_t> query, Network transport,
                                              Asker asker) override {
        const auto current = snapshot.lock();
        if (!current) co_return fail(not_running());
        co_return co_await current->dns->answer(std::move(query), transport, std::move(asker));
    }
};

RunningSnapshot::RunningSnapshot() : dns_messages_(std::make_shared<CurrentDns>()) {}

void RunningSnapshot::replace(std::shared_ptr<const RuntimeSnapshot> next) {
    current_ = std::move(next);
    dns_messages_->snapshot = current_;
}

std::shared_ptr<DnsWireHandler> RunningSnapshot::dns_messages() const {
    return dns_messages_;
}

}  // namespace torvale
