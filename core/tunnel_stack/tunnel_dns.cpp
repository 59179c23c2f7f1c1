#include "tunnel_stack/tunnel_dns.h"

#include <utility>

#include "dns/plain_upstream.h"

namespace torvale {
namespace {

class InsideTunnel final : public dns::ServerDialer {
  public:
    explicit InsideTunnel(std::weak_ptr<TunnelStack> stack) : stack_(std::move(stack)) {}

    Task<Result<std::unique_ptr<Stream>>> dial_tcp(Address server, Asker) override {
        const auto stack = stack_.lock();
        if (!stack) co_return fail(ErrorKind::NotConnected);
        co_return co_await stack->connect(*server.socket());
    }
    Task<Result<std::unique_ptr<PacketSession>>> open_udp(SocketAddress, Asker) override {
        const auto stack = stack_.lock();
        if (!stack) co_return fail(ErrorKind::NotConnected);
        co_return stack->open_udp();
    }
    Task<Result<std::vector<SocketAddress>>> addresses_of(Address server, Asker) override {
        co_return std::vector{*server.socket()};
    }

  private:
    const std::weak_ptr<TunnelStack> stack_;
};

}  // namespace

std::shared_ptr<dns::Resolver> make_tunnel_resolver(std::weak_ptr<TunnelStack> stack,
                                                    const std::vector<PlainDnsServer>& servers,
                                                    TaskScope scope) {
    const auto dialer = std::make_shared<InsideTunnel>(std::move(stack));
    dns::ResolverSettings settings;
    for (const PlainDnsServer& server : servers)
        settings.servers.main.push_back(
            std::make_shared<dns::PlainUpstream>(server.address, server.network, dialer));
    return std::make_shared<dns::Resolver>(std::move(settings), std::move(scope), nullptr);
}

}  // namespace torvale
