#include "server/quic_server.h"

#include <utility>

namespace torvale {

Task<> QuicServer::serve(std::unique_ptr<UdpSocket> socket,
                         std::shared_ptr<const ServerContext> context) {
    context_ = std::move(context);
    const TaskScope scope = context_->scope;
    auto disguise = quic::make_disguise(options_.disguise);
    if (!disguise) co_return;
    if (options_.guest) socket->pass_capture();  // he speaks first
    listener_.emplace(std::move(socket), options_.quic, scope, std::move(*disguise));
    set_guard();
    if (options_.guest) options_.guest->start(listener_->port(), context_);
    for (;;) {
        auto connection = co_await listener_->accept();
        if (!connection) co_return;
        scope.spawn_until_cancelled(serve_(std::move(*connection), context_));
    }
}

bool QuicServer::update(const SocketServer& next, std::shared_ptr<const ServerContext> context) {
    const auto& fresh = static_cast<const QuicServer&>(next);
    if (fresh.options_.disguise != options_.disguise || !keeps_guest(fresh.options_)) return false;
    auto guest = std::move(options_.guest);
    options_ = fresh.options_;
    options_.guest = std::move(guest);
    serve_ = fresh.serve_;
    context_ = std::move(context);
    if (!listener_) return true;
    listener_->use(options_.quic);
    set_guard();
    return true;
}

bool QuicServer::keeps_guest(const Options& fresh) const {
    if (!options_.guest || !fresh.guest) return options_.guest == fresh.guest;
    return options_.guest->does_for(*fresh.guest);
}

void QuicServer::set_guard() {
    listener_->set_guard(options_.make_guard ? options_.make_guard(listener_->port(), context_)
                                             : nullptr);
}

}  // namespace torvale
