#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "async/task_scope.h"
#include "dns/config.h"
#include "engine/engine_service.h"
#include "tun/tun.h"

namespace torvale {

// Where the core itself is behind the device of a profile with this section.
std::vector<IpAddress> addresses_of_device(const DnsConfig& dns);

// The virtual network device, which catches the whole machine's traffic.
class TunService final : public EngineService {
  public:
    // `fault_came` hears of faults that come while it runs.
    TunService(TaskScope scope, TunServices services, std::function<void()> fault_came)
        : scope_(std::move(scope)),
          services_(std::move(services)),
          fault_came_(std::move(fault_came)) {}

    Task<> reconcile(AppliedProfile applied, HostSettings host) override;
    Task<> stop() override;
    std::vector<ServiceFault> faults() const override;

    // What made the last settings fail may be mended now. Else they are left alone while another
    // device runs, whose connections each trial would end.
    void try_again() { refused_.reset(); }

    bool runs() const { return running_ && !running_->token.is_cancelled(); }
    // The last settings led to no device. The one from before may run on.
    bool has_failed() const { return fault_.has_value(); }

    std::optional<ipc::TunStats> stats() const {  // absent while it doesn't run
        return running_ ? running_->stats() : std::nullopt;
    }

  private:
    struct Running {
        TunOptions options;
        Token token;  // cancelled when it has ended by itself, too
        std::shared_ptr<TaskTracker> tasks;
        std::function<std::optional<ipc::TunStats>()> stats;
    };

    Task<Result<>> start(TunOptions options);

    const TaskScope scope_;
    const TunServices services_;
    const std::function<void()> fault_came_;
    std::optional<Running> running_;
    std::optional<TunOptions> refused_;
    std::optional<ServiceFault> fault_;
    std::optional<ServiceFault> note_;  // of something that keeps no device from running
};

}  // namespace torvale
