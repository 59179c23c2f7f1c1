#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "async/task.h"
#include "async/task_slot.h"
#include "cells/watch.h"
#include "connect/account.h"
#include "connect/tunnel.h"

namespace torvale {

enum class ConnectionPhase : uint8_t { Disconnected, Connecting, Connected, Disconnecting, Failed };
constexpr std::array<std::string_view, 5> words(ConnectionPhase) {
    return {"disconnected", "connecting", "connected", "disconnecting", "failed"};
}

enum class FailureKind : uint8_t {
    NoNode,          // the account no longer has it
    NoDevice,        // this computer isn't registered with the account
    Unusable,        // for a reason of the account's
    Rejected,        // by the node
    Unreachable,     // at all its addresses
    TunDenied,       // the user didn't give the rights to lead the traffic
    NobodyAsks,      // him for them
    NoHelper,        // to give them
    ResumeFailed,    // there was nothing to connect to when the program started
    Engine,          // the core didn't do it
    RoutingMissing,  // there is no usable choice of what goes where
    UpdateRequired,
};
constexpr std::array<std::string_view, 12> words(FailureKind) {
    return {"noNode",       "noDevice",  "unusable",       "rejected",
            "unreachable",  "tunDenied", "nobodyAsks",     "noHelper",
            "resumeFailed", "engine",    "routingMissing", "updateRequired"};
}

struct ConnectFailure {
    FailureKind kind = FailureKind::Engine;
    std::optional<UnusableReason> reason;     // of an unusable node
    std::optional<ipc::ServiceFault> device;  // what is wrong with the network device
    std::string details;                      // that say it better, in the user's language

    bool operator==(const ConnectFailure&) const = default;
};

struct ConnectionState {
    ConnectionPhase phase = ConnectionPhase::Disconnected;
    std::string node;  // its code; empty: none
    std::optional<ConnectFailure> failure;
    bool is_reconnecting = false;
    bool has_new_user = false;  // which ended the connection
    bool awaits_network = false;

    bool is_on() const {
        return phase == ConnectionPhase::Connecting || phase == ConnectionPhase::Connected;
    }
    bool operator==(const ConnectionState&) const = default;
};

// The node that the big button acts on. `wanted`: the user's last choice.
const NodeInfo* current_node(const std::vector<NodeInfo>& nodes, const ConnectionState& now,
                             const std::optional<std::string>& wanted);

// The user's connection: brings it up through the first of a node's addresses that works, and keeps
// it up, until the user wants something else. The newest wish always wins: what was under way for
// an older one is dropped at once. Reactions to `state` must not call this object back.
class Connection {
  public:
    Connection(ConnectAccount* account, Tunnel* tunnel, PreferencesFile* preferences);

    Cell<ConnectionState> state;

    void connect(std::string node);  // which is also the user's choice from now on
    void choose(std::string node);   // the same, but connects only if another one is in use
    void disconnect() { work_.start(stop(false)); }
    void toggle();  // what the big button does

    // As the program starts: connects by itself, if the user wants that.
    void resume();

    // Brings another routing into force while connected. False: it isn't.
    Task<bool> reapply();

    Cell<bool> is_online{true};  // the computer
    void set_online(bool online);

  private:
    enum class Attempt : uint8_t { Connected, Unreachable, Failed };  // the last has told why

    // Each of them is the whole work for one wish.
    Task<> run(std::string code);
    Task<> run_when_known();
    Task<> stop(bool has_new_user);

    Task<Attempt> attempt(std::string code);
    Task<Attempt> attempt(NodeInfo node, size_t address);
    Task<bool> keep(std::string code);  // until it must be brought up again; false: it has failed
    Task<bool> reconnect(std::string code);
    Task<> wait_for_network(bool online);
    Task<> reject(std::string code);
    Task<> fail(std::string code, ConnectFailure failure);

    Task<> follow_account();
    void account_changed();
    std::optional<ConnectFailure> find_obstacle(const NodeInfo* node) const;
    std::string profile_for(const NodeInfo& node, size_t address) const;
    void set(ConnectionState now);

    ConnectAccount& account_;
    Tunnel& tunnel_;
    PreferencesFile& preferences_;
    bool is_by_user_ = false;         // who has just asked for it, and may be asked back
    size_t address_ = 0;              // of the node, in use
    std::optional<Routing> routing_;  // that it was brought up with
    std::optional<Clock::time_point> last_check_;
    int outages_ = 0;  // of the network
    WaitList account_changed_, network_changed_;
    Watch watch_;
    TaskSlot following_;
    TaskSlot work_;
};

}  // namespace torvale
