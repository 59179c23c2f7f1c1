#pragma once

#include <memory>

#include "base/address.h"
#include "dns/upstream.h"
#include "dns/upstream_dialer.h"

namespace torvale::dns {

// A server without encryption. Each question goes out from a port of its own, which makes answers
// hard to forge, and once more while there is none; what is too long for UDP is fetched over TCP.
class PlainUpstream final : public Upstream {
  public:
    PlainUpstream(Address server, Network transport, std::shared_ptr<ServerDialer> dialer)
        : server_(std::move(server)), transport_(transport), dialer_(std::move(dialer)) {}

    Task<Result<Message>> exchange(Message query, Asker asker) override;
    std::string name() const override;

  private:
    Task<Result<Message>> exchange_udp(Message query, Asker asker);
    Task<Result<Message>> exchange_tcp(Message query, Asker asker);

    const Address server_;
    const Network transport_;
    const std::shared_ptr<ServerDialer> dialer_;
};

}  // namespace torvale::dns
