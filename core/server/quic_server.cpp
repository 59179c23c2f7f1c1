#include "server/quic_server.h"

#include <utility>

namespace torvale {

std::shared_ptr<SocketServer> QuicServer::at_another_port() const {
    auto other = std::make_shared<QuicServer>(options_, serve_);
    other->table_ = table_;
    return other;
}

Task<> QuicServer::serve(std::unique_ptr<UdpSocket> socket,
                         std::shared_ptr<const ServerContext> context) {
    context_ = std::move(context);
    const TaskScope scope = context_->scope;
    auto disguise = quic::make_disguise(options_.disguise);
    if (!disguise) co_return;
    if (options_.guest) socket->pass_capture();  // he speaks first
    listener_.emplace(std::move(socket), options_.quic, scope, std::move(*disguise), table_);
    set_guard();
    if (options_.guest) options_.guest->start(listener_->port(), context_);
    for (;;) {
        auto connection = co_await listener_->accept();
        if (!connection) co_return;
        scope.spawn_until_cancelled(serve_(std::move(*connection), context_));
    }
}

bool QuicServer::update(SocketServer& next, std::shared_ptr<const ServerContext> context) {
    auto& fresh = static_cast<QuicServer&>(next);
    if (fresh.options_.disguise != options_.disguise || !keeps_guest(fresh.options_)) return false;
    auto guest = std::move(options_.guest);
    options_ = fresh.options_;
    options_.guest = fresh.options_.guest = std::move(guest);
    serve_ = fresh.serve_;
    fresh.table_ = table_;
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
