#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "async/sync.h"
#include "async/task.h"
#include "async/task_slot.h"
#include "base/error.h"
#include "cells/cell.h"
#include "connect/profile_file.h"
#include "connect/tunnel_signs.h"
#include "link/core.h"
#include "platform/home.h"
#include "settings/preferences.h"

namespace torvale {

// The core runs, but not the network device that leads the traffic to it.
struct DeviceFault : ErrorCause {
    explicit DeviceFault(ipc::ServiceFault f) : fault(std::move(f)) {}
    std::string text() const override { return "network device: " + fault.message; }

    ipc::ServiceFault fault;
};

// The program can't write to its own folder.
struct FolderFault : ErrorCause {
    FolderFault(std::string f, Error e) : folder(std::move(f)), error(std::move(e)) {}
    std::string text() const override { return "write to " + folder + ": " + error.text(); }
    const Error* source() const override { return &error; }

    std::string folder;
    Error error;
};

// Leads the computer's traffic through the core, as a profile says, or leaves it alone. Operations
// run one after the other; one that is dropped ends where it stands, and the next puts things
// right.
class Tunnel {
  public:
    struct Parts {
        std::shared_ptr<Core> core;
        std::shared_ptr<const Home> home;  // which the core shares
        PreferencesFile* preferences;
        std::string test_url;  // fetched through the node to see that it works

        // Has the helper service give the core the rights that it needs: see `rights_by_helper`.
        std::function<Task<Result<>>(bool may_be_asked)> ask_for_rights;

        std::function<void()> tell_loss = [] {};  // of a core that ended by itself
    };

    explicit Tunnel(Parts parts);

    // Has a core that leads no traffic yet, but answers whatever else it is asked. Does nothing
    // while there is one.
    Task<Result<>> get_ready();

    // Done once all traffic goes where the profile says. The user may have to agree, if he has just
    // asked for it. With `NoRights` or a `DeviceFault`, that is in the way.
    Task<Result<>> open(std::string profile, bool by_user = false);

    // Leaves nothing of it, and soon, even if the core doesn't listen.
    Task<> close();

    // Whether the node can be reached through the tunnel and lets traffic through.
    enum class Probe : uint8_t { Ok, Rejected, Failed };
    Task<Probe> probe();

    // While the tunnel is open. One may listen; what nobody has heard yet can be forgotten.
    Task<TunnelTrouble> next_trouble();
    void forget_troubles();

    // Whether the core, or its hold on the traffic, has been lost since it was opened last.
    bool is_lost() const { return is_lost_; }

    void report(TunnelTrouble trouble);  // that was noticed elsewhere

    Cell<bool> is_ready;           // there is a core that answers
    Cell<uint64_t> proxied_bytes;  // through nodes, since the program began

  private:
    using Session = std::shared_ptr<const CoreSession>;

    Task<Result<Session>> start_core();
    Task<Result<>> prepare(Session session);
    Task<Result<>> apply(Session session, std::string profile);
    Task<Result<>> rest(Session session);
    Task<Result<>> rest();
    Task<Result<std::optional<ipc::ServiceFault>>> start_engine(Session session);

    Task<> follow_losses();
    Task<> follow(Session session);
    Task<> follow_log(Session session);
    Task<> follow_state(Session session);
    Task<> follow_traffic(Session session);

    const Parts parts_;
    const ProfileFile profile_file_;
    HelperDemand demand_;  // set once a core needs the helper's rights
    Mutex turn_;
    Session prepared_;
    bool is_open_ = false;
    bool is_lost_ = false;
    std::optional<Clock::time_point> rejected_;
    Channel<TunnelTrouble> troubles_{64};
    TaskSlot following_;  // the core that runs
    TaskSlot following_losses_;
    TaskSlot tidying_up_;
};

}  // namespace torvale
