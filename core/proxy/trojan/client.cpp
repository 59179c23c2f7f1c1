#include "proxy/trojan/client.h"

#include <utility>

#include "base/addr_codec.h"
#include "net/headed_stream.h"
#include "outbound/node_stack.h"
#include "proxy/trojan/node.h"
#include "proxy/trojan/protocol.h"

namespace torvale {
namespace {

class TrojanOutbound final : public Outbound {
  public:
    TrojanOutbound(const NodeConfig& node, NodeStack stack, std::string_view password,
                   TrojanLayer layer)
        : stack_(std::move(stack)),
          info_(node_info_of(node, stack_, node.udp)),
          key_(trojan_key(password)),
          layer_(std::move(layer)) {}

    const NodeInfo& node_info() const override { return info_; }

    Task<Result<std::unique_ptr<Stream>>> dial_tcp(DialContext context, Address to) override {
        return open(std::move(context), TrojanCommand::Connect, std::move(to));
    }

    Task<Result<std::unique_ptr<PacketSession>>> open_udp(DialContext context,
                                                          Address first) override {
        auto stream =
            CO_TRY(co_await open(std::move(context), TrojanCommand::Associate, std::move(first)));
        co_return std::make_unique<StreamDatagrams>(std::move(stream),
                                                    std::make_unique<TrojanFraming>());
    }

    void on_network_changed() override { stack_.reset(); }

  private:
    Result<Buffer> request(TrojanCommand command, const Address& to) const {
        std::vector<uint8_t> bytes(key_.begin(), key_.end());
        bytes.insert(bytes.end(), kTrojanLineEnd.begin(), kTrojanLineEnd.end());
        bytes.push_back(uint8_t(command));
        TRY(kSocksAddrCodec.append(to, bytes));
        bytes.insert(bytes.end(), kTrojanLineEnd.begin(), kTrojanLineEnd.end());
        return Buffer::copy_of(bytes);
    }

    Task<Result<std::unique_ptr<Stream>>> open(DialContext context, TrojanCommand command,
                                               Address to) const {
        Buffer head = CO_TRY(request(command, to));
        auto stream = CO_TRY(co_await stack_.open(std::move(context)));
        co_return std::make_unique<HeadedStream>(std::move(head), layer_.over(std::move(stream)));
    }

    const NodeStack stack_;
    const NodeInfo info_;
    const TrojanKey key_;
    const TrojanLayer layer_;
};

}  // namespace

Result<std::shared_ptr<Outbound>> build_trojan(const NodeConfig& node,
                                               const NodeSupplies& supplies) {
    const auto& options = static_cast<const TrojanOptions&>(*node.options);
    auto layer = TRY(TrojanLayer::build(options.cipher));
    NodeTls tls = options.tls;
    if (!tls.alpn) tls.alpn = {"h2", "http/1.1"};
    // The name that its TLS has is the one that it announces to whatever stands before the server.
    if (tls.server_name.empty()) tls.server_name = options.server.server;
    NodeTransport transport = options.transport;
    if (auto* web_socket = std::get_if<WebSocketSettings>(&transport))
        web_socket->headers.emplace_back("Host", tls.server_name);
    NodeStack stack = TRY(build_stack(node, options.server, tls, transport, supplies));
    return std::make_shared<TrojanOutbound>(node, std::move(stack), options.password,
                                            std::move(layer));
}

}  // namespace torvale
