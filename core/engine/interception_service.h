#pragma once

#include <functional>
#include <memory>

#include "async/task.h"
#include "async/task_scope.h"
#include "http/client.h"
#include "providers/provider.h"

namespace torvale {

class Tunnel;
struct AppliedProfile;
struct HostOptions;

namespace mitm {
class CaSlot;
class CaptureStore;
class Control;
class ResourceStore;
class ScriptStore;
class UserScripts;
}  // namespace mitm

// All that intercepts connections, and runs what scripts the user has. What belongs to a home comes
// and goes with it; captures and scripts are there as long as the engine.
class InterceptionService {
  public:
    explicit InterceptionService(std::shared_ptr<Tunnel> tunnel);
    ~InterceptionService();

    // Uses this home from now on, without any rules until a profile is applied. `security` is for
    // what scripts ask the web.
    Task<> move_to(TaskScope scope, UpkeepServices upkeep,
                   std::function<http::Client::Security()> security);

    // Puts the profile's rules in force. Those that can't be used are logged.
    Task<> apply(const AppliedProfile* profile);

    void follow(const HostOptions& options);
    void switch_off();  // whatever the profile says
    Task<> close();     // saves what scripts keep, and leaves the home

    // Null without a home, as the next two.
    std::shared_ptr<mitm::CaSlot> authority() const { return home_.authority; }
    std::shared_ptr<mitm::Control> control() const { return home_.control; }
    std::shared_ptr<mitm::ResourceStore> module_resources() const { return home_.resources; }
    mitm::CaptureStore& captures() const { return *captures_; }
    const std::shared_ptr<mitm::UserScripts>& scripts() const { return scripts_; }

  private:
    struct InHome {
        std::shared_ptr<mitm::CaSlot> authority;
        std::shared_ptr<mitm::ScriptStore> script_store;
        std::shared_ptr<mitm::Control> control;
        std::shared_ptr<mitm::ResourceStore> resources;
    };

    const std::shared_ptr<Tunnel> tunnel_;
    const std::shared_ptr<mitm::CaptureStore> captures_;
    const std::shared_ptr<mitm::UserScripts> scripts_;
    InHome home_;
};

}  // namespace torvale
