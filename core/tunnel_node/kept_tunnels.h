#pragma once

#include <map>
#include <memory>
#include <string>
#include <utility>

#include "tunnel_node/tunnel_session.h"

namespace torvale {

// Some servers know a client by its key alone and send everything to where it was heard last. Two
// sessions of one client would take their packets from each other, as when a profile is applied
// while connections of the one before still run: so both use the same one. Lives on the main loop.
class KeptTunnels {
  public:
    // The session of this client, if it was opened with these settings. One with others ends.
    std::shared_ptr<TunnelSession> find(const std::string& client, const std::string& settings) {
        const auto found = tunnels_.find(client);
        if (found == tunnels_.end()) return nullptr;
        auto session = found->second.session.lock();
        if (session && session->is_open() && found->second.settings == settings) return session;
        if (session) session->close();
        tunnels_.erase(found);
        return nullptr;
    }

    void keep(std::string client, std::string settings, std::weak_ptr<TunnelSession> session) {
        std::erase_if(tunnels_, [](const auto& one) { return one.second.session.expired(); });
        tunnels_[std::move(client)] = {std::move(settings), std::move(session)};
    }

  private:
    struct Tunnel {
        std::string settings;
        std::weak_ptr<TunnelSession> session;
    };
    std::map<std::string, Tunnel> tunnels_;
};

}  // namespace torvale
