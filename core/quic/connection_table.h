#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>

#include "base/random.h"
#include "crypto/replay_filter.h"
#include "quic/port.h"

namespace torvale::quic {

class Driver;

// The connections of one server, by the ids that their packets name. All of its ports share them: a
// client may hop from one to another and goes on with the connection that it has.
class ConnectionTable {
  public:
    ConnectionTable() { fill_random(secret_); }
    ConnectionTable(const ConnectionTable&) = delete;

    void add(Bytes id, Driver* driver) { drivers_[std::string(as_text(id))] = driver; }
    void remove(Bytes id) {
        drivers_.erase(std::string(as_text(id)));
        if (ended_) ended_->insert(id);
    }
    Driver* find(Bytes id) const {
        const auto found = drivers_.find(std::string(as_text(id)));
        return found == drivers_.end() ? nullptr : found->second;
    }

    // From now on, for servers whose strangers must not get the last packets of others.
    void remember_ended() {
        if (!ended_) ended_.emplace();
    }
    bool has_ended(Bytes id) const { return ended_ && ended_->contains(id); }

    // What this server alone can have written.
    Bytes secret() const { return secret_; }
    void make_reset_token(Bytes id, uint8_t* token) const;

    void open(const std::shared_ptr<Port>& port) { ports_[port->local_address().port] = port; }
    std::shared_ptr<Port> port(uint16_t number) const {  // null: it is closed
        const auto found = ports_.find(number);
        return found == ports_.end() ? nullptr : found->second.lock();
    }

  private:
    std::unordered_map<std::string, Driver*> drivers_;
    std::optional<ReplayFilter> ended_;
    uint8_t secret_[32];
    std::map<uint16_t, std::weak_ptr<Port>> ports_;
};

}  // namespace torvale::quic
