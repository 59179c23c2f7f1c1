#include "engine/dns_service.h"

#include <utility>

#include "dns/listener.h"
#include "engine/service_fault.h"
#include "log/log.h"

namespace torvale {

Task<> DnsService::reconcile(AppliedProfile applied, HostSettings) {
    access_->replace(std::make_shared<AccessPolicy>(applied.settings->general, std::nullopt));
    const DnsConfig& dns = applied.profile->dns;
    std::string listen = dns.enable ? dns.listen : "";
    if (running_ && running_->listen == listen) co_return;
    co_await stop();
    if (listen.empty()) co_return;
    auto listener = DnsListener::open(listen);
    if (!listener) {
        faults_ = {log_service_fault(ServiceFault::Service::Dns, "", listen, listener.error(),
                                     "Start DNS server error: " + listener.error().text())};
        co_return;
    }
    *address_ = (*listener)->address();
    const Token token = scope_.token().child();
    const auto [scope, tasks] = scope_.nested(token);
    const auto admits = [access = access_](const IpAddress& client) {
        return client.is_loopback() || access->get()->admits(client);
    };
    DnsListener::start(std::move(*listener), scope, answers_, admits);
    log_info("DNS server listening at: {}", listen);
    running_ = {std::move(listen), token, tasks};
}

Task<> DnsService::stop() {
    faults_.clear();
    address_->reset();
    if (!running_) co_return;
    const Running stopped = *std::exchange(running_, std::nullopt);
    stopped.token.cancel();
    co_await stopped.tasks->close_and_wait();
}

}  // namespace torvale
