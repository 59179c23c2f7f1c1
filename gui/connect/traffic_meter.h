#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "async/task.h"
#include "async/task_slot.h"
#include "cells/watch.h"
#include "connect/connection.h"
#include "connect/usage.h"

namespace torvale {

// What is left of the account's traffic: what the service said last, less what went through nodes
// since. Asks the service again when that is likely to tell more, but not too often.
class TrafficMeter {
  public:
    TrafficMeter(ConnectAccount* account, Connection* connection, Tunnel* tunnel,
                 PreferencesFile* preferences);

    std::optional<Allowance> left() const;  // nothing before the service has told
    TrafficNotice notice() const;
    void dismiss_notice();  // for today

    enum class Refresh : uint8_t { Updated, Throttled, Failed };
    Task<Refresh> refresh(bool by_user);
    Cell<bool> is_refreshing;

    void page_opened() { has_opened_page_ = true; }  // of the service, where more can be bought
    void user_returned();                            // from elsewhere

  private:
    void connection_changed(ConnectionPhase now);
    Task<> refresh_after(Clock::duration wait);
    std::optional<NodeInfo> node() const;  // of the connection that is up
    std::optional<Allowance> allowance() const;

    ConnectAccount& account_;
    Connection& connection_;
    Tunnel& tunnel_;
    PreferencesFile& preferences_;
    Cell<Usage> usage_;
    uint64_t counted_;
    ConnectionPhase phase_;
    Clock::time_point told_;  // when the service was last asked, or told by itself
    bool has_opened_page_ = false;
    Watch bootstrap_, bytes_, state_;
    TaskSlot refreshing_;
    TaskSlot refreshing_later_;  // after a connection
};

}  // namespace torvale
