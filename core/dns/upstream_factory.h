#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "async/task_scope.h"
#include "base/error.h"
#include "dns/config.h"
#include "dns/upstream.h"
#include "dns/upstream_dialer.h"
#include "tls/connector.h"

namespace torvale::dns {

// Makes the upstreams of one engine. Servers that are written the same are the same object, and
// share their connections.
class UpstreamFactory {
  public:
    // Without `tls`, encrypted servers fail. What upstreams share runs in `scope`.
    UpstreamFactory(std::shared_ptr<const DialEnvironment> environment,
                    std::shared_ptr<Upstream> system, std::shared_ptr<TlsConnectors> tls,
                    TaskScope scope, bool tries_http3 = false)
        : environment_(std::move(environment)),
          system_(std::move(system)),
          tls_(std::move(tls)),
          scope_(std::move(scope)),
          tries_http3_(tries_http3) {}

    // Whom servers that are given by name are looked up with from now on; nobody at first.
    void look_up_with(std::shared_ptr<Resolver> resolver) { resolver_ = std::move(resolver); }

    // Servers that name no outbound of their own are reached `by_rules`, or directly.
    Result<UpstreamGroup> make_group(const std::vector<DnsUpstream>& servers, bool by_rules);

    UpstreamGroup all() const;

  private:
    Result<std::shared_ptr<Upstream>> make(const DnsUpstream& server,
                                           std::shared_ptr<UpstreamDialer> dialer) const;
    Result<std::shared_ptr<TlsConnector>> connector_for(const DnsUpstream& server,
                                                        std::vector<std::string> alpn) const;

    const std::shared_ptr<const DialEnvironment> environment_;
    const std::shared_ptr<Upstream> system_;
    const std::shared_ptr<TlsConnectors> tls_;
    const TaskScope scope_;
    const bool tries_http3_;  // with all https servers
    std::shared_ptr<Resolver> resolver_;
    std::map<std::string, std::shared_ptr<Upstream>> made_;
};

}  // namespace torvale::dns
