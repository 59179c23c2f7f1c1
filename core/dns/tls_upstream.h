#pragma once

#include <memory>
#include <string>
#include <vector>

#include "dns/network_epoch.h"
#include "dns/upstream.h"
#include "dns/upstream_dialer.h"
#include "tls/connector.h"

namespace torvale::dns {

// A server that speaks DNS over TLS. Each connection carries one question at a time, and waits for
// the next one afterwards.
class TlsUpstream final : public Upstream {
  public:
    TlsUpstream(Address server, std::shared_ptr<TlsConnector> tls,
                std::shared_ptr<UpstreamDialer> dialer, bool keeps_connections)
        : server_(std::move(server)),
          tls_(std::move(tls)),
          dialer_(std::move(dialer)),
          keeps_connections_(keeps_connections) {}

    Task<Result<Message>> exchange(Message query, Asker asker) override;
    std::string name() const override;
    void drop_connections() override;

  private:
    Task<Result<std::unique_ptr<Stream>>> connect(Asker asker);
    Task<Result<Message>> ask_anew(const Message* query, Asker asker);
    void keep(std::unique_ptr<Stream> stream, uint64_t epoch);

    const Address server_;
    const std::shared_ptr<TlsConnector> tls_;
    const std::shared_ptr<UpstreamDialer> dialer_;
    const bool keeps_connections_;

    std::vector<std::unique_ptr<Stream>> idle_;  // the one that was used last comes last
    NetworkEpoch epoch_;
};

}  // namespace torvale::dns
