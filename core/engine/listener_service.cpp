#include "engine/listener_service.h"

#include <fmt/format.h>

#include "engine/service_fault.h"
#include "inbound/mixed_listener.h"
#include "log/log.h"

namespace torvale {
namespace {

Task<> run(std::shared_ptr<MixedListener> listener, TaskScope scope) {
    co_await listener->run(scope);
}

}  // namespace

Task<> ListenerService::reconcile(const GeneralSettings* settings) {
    std::optional<SocketAddress> wanted;
    if (settings->mixed_port)
        wanted = SocketAddress{*IpAddress::parse("127.0.0.1"), *settings->mixed_port};
    if (mixed_ && wanted == mixed_->address) co_return;
    co_await stop();
    if (!wanted) co_return;

    auto listener = TcpListener::open(*wanted);
    if (!listener) {
        const Error& error = listener.error();
        faults_ = {
            log_service_fault(ServiceFault::Service::Mixed, "", wanted->text(), error,
                              fmt::format("Start Mixed(http+socks) server error: listen {}: {}",
                                          wanted->text(), error.text()))};
        co_return;
    }
    const Token token = scope_.token().child();
    const auto [scope, tasks] = scope_.nested(token);
    scope.spawn_until_cancelled(
        run(std::make_shared<MixedListener>(std::move(*listener), tunnel_), scope));
    mixed_ = {*wanted, token, tasks};
    log_info("Mixed(http+socks) proxy listening at: {}", wanted->text());
    co_return;
}

Task<> ListenerService::stop() {
    faults_.clear();
    if (!mixed_) co_return;
    const Running stopped = *std::exchange(mixed_, std::nullopt);
    stopped.token.cancel();
    co_await stopped.tasks->close_and_wait();
}

}  // namespace torvale
