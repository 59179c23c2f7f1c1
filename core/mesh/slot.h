#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "async/sync.h"
#include "async/task_scope.h"
#include "dial/mesh_route_view.h"
#include "ipc/mesh.h"
#include "mesh/known_suffixes.h"
#include "mesh/node.h"
#include "mesh/state_directories.h"
#include "mesh/tailnet_view.h"
#include "profile/mesh_config.h"

namespace torvale {
class RunningSnapshot;
}  // namespace torvale

namespace torvale::mesh {

// What all slots share.
struct SlotServices {
    TaskScope scope;
    std::weak_ptr<const RunningSnapshot> running;
    std::function<Result<const NodeLibrary*>()> library;  // may block
    std::function<void()> failed;                         // a node has ended by itself
    StateDirectories directories;
    WaitList status_changed;
};

// What a profile says of the mesh. A node that runs by the same settings goes on.
struct SlotSettings {
    MeshConfig config;
    std::string directory;                  // absolute
    std::vector<std::string> certificates;  // to trust besides the system's, in base64

    bool operator==(const SlotSettings&) const = default;
};

// This machine in the tailnet of one configuration: its node, which may run, fail and be started
// again, and what is known of the tailnet. A profile's connections and names ask it for as long as
// they live. Belongs to the main loop.
class MeshSlot final : public MeshRouteView,
                       public NodeOwner,
                       public std::enable_shared_from_this<MeshSlot> {
  public:
    MeshSlot(std::shared_ptr<SlotServices> services, SlotSettings settings,
             std::shared_ptr<KnownSuffixes> known);
    ~MeshSlot() override;

    const SlotSettings& settings() const { return settings_; }

    // Whether a profile that says this can go on with the slot: it says the same as before, or
    // wants the exit node that somebody has chosen since.
    bool is_for(const SlotSettings& wanted) const;
    void goes_on_for(std::string exit_node) { settings_.config.exit_node = std::move(exit_node); }
    const std::shared_ptr<KnownSuffixes>& known_suffixes() const { return known_; }
    TailnetClaims claims() const;

    // Starts a node unless there is one, which then only takes over how its sockets are made.
    void start(OwnSocketSettings sockets);
    void stop();

    // Another slot takes this one's place for good. That slot goes on to keep its names.
    void retire();
    void inherit(TailnetClaims claims) { before_ = std::move(claims); }

    // Why the last node ended by itself; empty: it didn't.
    const std::string& failure() const { return failure_; }

    // The way into the tailnet. Waits while the node is still on its way.
    Task<Result<std::shared_ptr<VpnSession>>> session(Clock::time_point deadline);

    // Whether packets to the address are the tailnet's business, and why not. `Settling`: that will
    // be known after the next change.
    enum class Way : uint8_t { Inside, ExitNode, Settling, Withdrawn, Service, Outside };
    Way way_to(const IpAddress& ip) const;

    void link_changed();

    NameClaim claim_state(std::string_view host) const override;
    Task<> claims_changed() override;
    std::optional<std::string> peer_for_address(const IpAddress& ip) const override;
    std::optional<std::string> peer_for_network(const IpAddress& ip) const override;
    std::vector<std::string> search_names(std::string_view name) const override;
    Task<Result<std::vector<uint8_t>>> query(std::string name,
                                             std::vector<uint8_t> message) override;

    ipc::MeshInfo status();
    Task<Result<>> log_in();
    Task<Result<>> log_out();
    // An empty name: none. Goes on when the caller has gone.
    Task<Result<>> choose_exit_node(std::string name);
    Task<Result<PingReply>> ping(IpAddress ip, Clock::time_point deadline);

    void node_changed() override;
    void netmap_came(std::string digest) override;
    void node_failed(std::string reason) override;

  private:
    struct Tailnet {
        Digest digest;
        TailnetTables tables;
    };

    Task<> bring_up(std::shared_ptr<Node> node, OwnSocketSettings sockets);
    std::string start_parameters() const;
    std::optional<Error> refusal() const;
    Error not_running_yet() const;
    Result<std::shared_ptr<Node>> running_node() const;
    bool needs_login() const;
    bool is_settling() const { return node_ && !needs_login(); }
    void set_tailnet(Digest digest);
    void changed();
    Task<Result<>> change_exit_node(std::string name);
    Task<> refresh_traffic(std::shared_ptr<Node> node);
    ipc::MeshPeer view_of(const Peer& peer) const;

    const std::shared_ptr<SlotServices> services_;
    SlotSettings settings_;
    std::string exit_node_;  // that counts now, whoever chose it
    const std::shared_ptr<KnownSuffixes> known_;

    std::shared_ptr<Node> node_;  // null while none runs
    bool is_awaited_ = true;      // a node that hasn't been started yet
    bool is_retired_ = false;
    std::string failure_;

    std::shared_ptr<const Tailnet> tailnet_;  // as the last node told it; never null
    TailnetClaims before_;
    std::set<std::string> told_overlaps_;
    std::unordered_map<std::string, Traffic> traffic_;  // by peer
    bool is_counting_ = false;
    Mutex exit_node_changes_;
    WaitList changed_;
};

}  // namespace torvale::mesh
