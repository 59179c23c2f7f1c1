#pragma once

#include <map>
#include <memory>
#include <string>
#include <utility>

#include "vpn/session.h"

namespace torvale {

// Some servers know a client by its key alone and send everything to where it was heard last. Two
// sessions of one client would take their packets from each other, as when a profile is applied
// while connections of the one before still run: so both use the same one. Lives on the main loop.
class KeptVpnSessions {
  public:
    // The session of this client, if it was opened with these settings.
    std::shared_ptr<VpnSession> find(const std::string& client, const std::string& settings) const {
        const auto found = sessions_.find(client);
        if (found == sessions_.end() || found->second.settings != settings) return nullptr;
        auto session = found->second.session.lock();
        return session && session->is_open() ? session : nullptr;
    }

    void end(const std::string& client) {
        const auto found = sessions_.extract(client);
        if (!found) return;
        if (const auto session = found.mapped().session.lock()) session->close();
    }

    void keep(std::string client, std::string settings, std::weak_ptr<VpnSession> session) {
        std::erase_if(sessions_, [](const auto& one) { return one.second.session.expired(); });
        sessions_[std::move(client)] = {std::move(settings), std::move(session)};
    }

  private:
    struct Kept {
        std::string settings;
        std::weak_ptr<VpnSession> session;
    };
    std::map<std::string, Kept> sessions_;
};

}  // namespace torvale
