#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "base/clock.h"
#include "proxy/openvpn/data_key.h"

namespace torvale::openvpn {

// The keys that seal a session's packets: the newest, and beside it the one before, with which
// servers go on for a while.
class DataChannel {
  public:
    explicit DataChannel(bool has_compression) : has_compression_(has_compression) {}

    void install(std::unique_ptr<DataKey> key) { current_ = std::move(key); }

    // The server has asked for a new key, and for how long both hold: then for it.
    void begin_renewal(Clock::time_point until) { silent_from_ = until; }
    void renew(std::unique_ptr<DataKey> key, Clock::time_point asked, Clock::time_point until);

    // False: it may not be sent now.
    Result<bool> seal(Buffer& packet, Clock::time_point now);

    // What a packet of the server's holds, if it is genuine: empty for one that only shows that the
    // server is there. Valid until the next call.
    std::optional<Bytes> open(std::span<uint8_t> packet, Clock::time_point now);

    static Bytes ping();

  private:
    DataKey* key_to_send(Clock::time_point now) const;

    const bool has_compression_;
    std::unique_ptr<DataKey> current_;
    std::unique_ptr<DataKey> previous_;
    bool is_confirmed_ = false;  // the server uses the current one
    std::optional<Clock::time_point> silent_from_;
    Clock::time_point take_previous_until_;
    Clock::time_point send_previous_until_;
    std::vector<uint8_t> expanded_;
    bool has_warned_ = false;
};

}  // namespace torvale::openvpn
