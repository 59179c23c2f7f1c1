#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/clock.h"
#include "dns/upstream.h"
#include "dns/upstream_dialer.h"

namespace torvale::dns {

// The DNS servers that the system uses: those that somebody gave us, else what the system says,
// which may change at any time, as when a VPN ends.
class SystemServers {
  public:
    using Read = std::function<std::vector<SocketAddress>()>;  // may block

    // Servers at the addresses of `excluded` are the core itself.
    SystemServers(Read read, std::vector<IpAddress> excluded)
        : read_(std::move(read)), excluded_(std::move(excluded)) {}

    static Task<std::vector<SocketAddress>> list(std::shared_ptr<SystemServers> servers);

    void give(std::vector<SocketAddress> servers);  // also none at all
    void forget() { found_.reset(); }               // what the system said

  private:
    struct Found {
        std::vector<SocketAddress> servers;
        Clock::time_point at;
    };

    std::vector<SocketAddress> without_excluded(std::vector<SocketAddress> servers) const;

    const Read read_;
    const std::vector<IpAddress> excluded_;
    std::optional<std::vector<SocketAddress>> given_;
    std::optional<Found> found_;
};

// Asks the system's servers as one group.
class SystemUpstream final : public Upstream {
  public:
    // `otherwise` is asked when there are none.
    SystemUpstream(std::shared_ptr<SystemServers> servers, std::vector<SocketAddress> otherwise,
                   std::shared_ptr<const DialEnvironment> environment);

    Task<Result<Message>> exchange(Message query, Asker asker) override;
    std::string name() const override;  // with the servers that were asked last

  private:
    const std::shared_ptr<SystemServers> servers_;
    const std::vector<SocketAddress> otherwise_;
    const std::shared_ptr<const DialEnvironment> environment_;
    const std::shared_ptr<UpstreamDialer> dialer_;
    UpstreamGroup asked_;
    bool asked_others_ = false;
};

}  // namespace torvale::dns
