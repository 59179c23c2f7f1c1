#include "datagram/relay.h"

#include <utility>

#include "log/log.h"

namespace torvale {

Task<Result<std::unique_ptr<PacketSession>>> DatagramRelay::open(
    NodeDialSettings node, DialContext context, SocketAddress server,
    std::unique_ptr<DatagramCodec> codec) {
    auto way = CO_TRY(co_await open_node_detour(node, context, server));
    const bool is_detour = way != nullptr;
    if (!way) {
        SocketOptions options = node.over(context.services->socket_defaults);
        way = CO_TRY(CO_TRY(node_sockets(node, context, server, std::move(options)))());
    }
    co_return std::make_unique<DatagramRelay>(std::move(way), is_detour, server, std::move(codec));
}

DatagramRelay::DatagramRelay(std::unique_ptr<PacketSession> way, bool is_detour,
                             SocketAddress server, std::unique_ptr<DatagramCodec> codec)
    : way_(std::move(way)), is_detour_(is_detour), server_(server), codec_(std::move(codec)) {}

Task<Result<>> DatagramRelay::send(DatagramBatch batch) {
    std::erase_if(batch, [this](Datagram& datagram) {
        const auto packed = codec_->pack(datagram.data, datagram.peer);
        if (!packed) log_debug("dropped a udp packet: {}", packed.error().text());
        datagram.peer = server_;
        return !packed;
    });
    if (batch.empty()) return Result<>{};
    return way_->send(std::move(batch));
}

bool DatagramRelay::unpack(Datagram& datagram) {
    // A socket takes datagrams from anyone. Through a detour, the server may go by another address.
    if (!is_detour_ && datagram.peer != Address(server_)) return false;
    auto sender = codec_->unpack(datagram.data);
    if (!sender) {
        log_debug("dropped a malformed udp packet: {}", sender.error().text());
        return false;
    }
    datagram.peer = std::move(*sender);
    return true;
}

Task<Result<DatagramBatch>> DatagramRelay::receive() {
    for (;;) {
        DatagramBatch batch = CO_TRY(co_await way_->receive());
        std::erase_if(batch, [this](Datagram& datagram) { return !unpack(datagram); });
        if (!batch.empty()) co_return batch;
    }
}

}  // namespace torvale
