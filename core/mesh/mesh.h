#pragma once

#include <memory>

#include "mesh/slot.h"
#include "options/general_settings.h"
#include "platform/home.h"

namespace torvale {
class RoutingMarks;
}  // namespace torvale

namespace torvale::mesh {

// Where a node keeps its state, by what a profile says of that.
Result<HomePath> find_directory(const Home& home, std::string_view wanted);

// This machine's place in a tailnet, as the profile that runs wants it. There is one for the life
// of the core. It belongs to the main loop.
class Mesh {
  public:
    using Loader = std::function<Result<const NodeLibrary*>()>;  // may block

    // `failed` hears of nodes that have ended by themselves.
    Mesh(TaskScope scope, std::weak_ptr<const RunningSnapshot> running,
         std::shared_ptr<RoutingMarks> marks, Loader library, std::function<void()> failed);

    // The slot for a profile's section: the present one if it says the same. Nothing changes yet.
    // `certificates` are PEM texts.
    Task<Result<std::shared_ptr<MeshSlot>>> prepare(MeshConfig config,
                                                    std::shared_ptr<const Home> home,
                                                    std::vector<std::string> certificates);

    // The slot's profile, which names this exit node, runs now; null for one without a mesh. A node
    // of another slot is stopped.
    void commit(std::shared_ptr<MeshSlot> slot, std::string exit_node);

    void start(const GeneralSettings& settings);
    Task<> stop();  // returns when the node has stopped, or has had its time

    const std::shared_ptr<MeshSlot>& slot() const { return slot_; }  // null without a mesh
    Task<> status_changed();

  private:
    const std::shared_ptr<SlotServices> services_;
    const std::shared_ptr<RoutingMarks> marks_;
    std::shared_ptr<MeshSlot> slot_;
};

}  // namespace torvale::mesh
