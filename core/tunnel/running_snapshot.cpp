#include "tunnel/running_snapshot.h"

#include <utility>

#include "dns/engine.h"

namespace torvale {

Error not_running() {
    return {ErrorKind::Other, "the core is not running"};
}

struct RunningSnapshot::CurrentDns final : DnsWireHandler, HostResolver {
    std::weak_ptr<const RuntimeSnapshot> snapshot;

    Task<Result<std::vector<uint8_t>>> answer(std::vector<uint8_t> query, Network transport,
                                              Asker asker) override {
        const auto current = snapshot.lock();
        if (!current) co_return fail(not_running());
        co_return co_await current->dns->answer(std::move(query), transport, std::move(asker));
    }
    Task<Result<ResolvedAddresses>> resolve_host(std::string host, IpStrategy strategy,
                                                 Asker asker) override {
        const auto current = snapshot.lock();
        if (!current) co_return fail(not_running());
        co_return co_await current->resolver->resolve_host(std::move(host), strategy,
                                                           std::move(asker));
    }
    Task<Result<std::vector<uint8_t>>> lookup_ech_config(std::string host, Asker asker) override {
        const auto current = snapshot.lock();
        if (!current) co_return fail(not_running());
        co_return co_await current->resolver->lookup_ech_config(std::move(host), std::move(asker));
    }
};

RunningSnapshot::RunningSnapshot() : dns_(std::make_shared<CurrentDns>()) {}

void RunningSnapshot::replace(std::shared_ptr<const RuntimeSnapshot> next) {
    current_ = std::move(next);
    dns_->snapshot = current_;
}

std::shared_ptr<DnsWireHandler> RunningSnapshot::dns_messages() const {
    return dns_;
}

std::shared_ptr<HostResolver> RunningSnapshot::resolver() const {
    return dns_;
}

}  // namespace torvale
