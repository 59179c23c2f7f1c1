#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "async/shared_run.h"
#include "async/sync.h"
#include "async/task.h"
#include "base/error.h"
#include "cells/cell.h"
#include "connect/core_profile.h"
#include "platform/home.h"
#include "routing/download.h"
#include "routing/profile.h"

namespace torvale {

struct RoutingState {
    RoutingProfiles presets;
    RoutingProfiles own;  // the user's
    std::string selected = kAllProxyId;
    std::string pending;     // that is being selected; empty: none
    std::string updated_at;  // the presets; empty: unknown
    bool is_refreshing = false;

    RoutingProfiles all() const;  // that can be chosen; the first leads everything to the node

    // The selected one, or any other; null: there is none of that name.
    std::shared_ptr<const RoutingProfile> find(std::string_view id) const;

    bool operator==(const RoutingState&) const = default;
};

enum class RoutingFaultKind : uint8_t {
    Invalid,      // what the user typed
    Download,     // the link doesn't work
    Format,       // what it leads to is something else
    DataMissing,  // the profile's files can't be had
    ApplyFailed,  // the core didn't take it: the old one is in force
};
constexpr std::array<std::string_view, 5> words(RoutingFaultKind) {
    return {"invalid", "download", "format", "dataMissing", "applyFailed"};
}
struct RoutingFault : ErrorCause {
    RoutingFault(RoutingFaultKind k, std::string d) : kind(k), detail(std::move(d)) {}
    std::string text() const override;

    const RoutingFaultKind kind;
    const std::string detail;
};

// The routing profiles, the one that the user has chosen, and what follows from it for connections.
// A change of the chosen one reaches a connection that is up at once; when the core refuses it, all
// stays as it was. Errors have a RoutingFault as their cause. Calls that run at the same time take
// turns.
class RoutingChoice {
  public:
    struct Parts {
        std::shared_ptr<const Home> home;
        Cell<std::optional<Routing>>* in_force;  // what connections follow; none: it can't be used
        std::function<Task<bool>()> reapply;     // to the connection that is up, if any
        std::function<Task<Result<json::Value>>()> ask_for_presets;
        std::vector<std::string> apis;  // from where they may be downloaded
        PublicDownload download;
    };

    explicit RoutingChoice(Parts parts) : parts_(std::move(parts)) {}

    Cell<RoutingState> state;

    Task<> load();  // what was stored; before the first connection

    // False: the user has selected another one before it was this one's turn.
    Task<Result<bool>> select(std::string id);

    Task<Result<>> rename(std::string id, std::string name);
    Task<Result<>> remove(std::string id);

    // They return how many entries were skipped.
    Task<Result<int64_t>> add_subscription(std::string name, std::string link);
    Task<Result<int64_t>> update_subscription(std::string id);

    // `id`: of the one to replace; empty: it's new.
    Task<Result<>> save_custom(std::string id, std::string name, std::vector<RoutingEntry> entries,
                               RouteAction default_action);

    Task<Result<>> refresh();  // the presets
    Task<> refresh_if_old();   // after a day; failures are logged

    static constexpr size_t kLongestName = 40;

  private:
    Task<Result<>> read_stored();
    Task<Result<>> put_in_force(std::shared_ptr<const RoutingProfile> profile);

    // Whoever calls these has the turn, since before he read `state` for them.
    Task<Result<>> commit(RoutingState next);
    Task<Result<>> replace(RoutingProfile changed);

    Task<Result<>> save() const;
    Task<> collect_garbage() const;

    Task<Result<RoutingProfile>> fetch(RoutingProfile subscription);
    Task<Result<>> refresh_now();
    Task<Result<>> download_missing(RoutingPresets presets);
    std::string new_id() { return "user:" + std::to_string(++last_id_); }

    const Parts parts_;
    int64_t last_id_ = 0;
    bool is_loaded_ = false;
    bool may_save_ = true;  // the stored file could be read, or is kept elsewhere
    bool may_tidy_ = true;  // nobody may want the files that no profile names
    // Who downloads files holds it until it's his turn to name them in a profile.
    const std::shared_ptr<const void> downloads_ = std::make_shared<int>();
    uint64_t selections_ = 0;
    Mutex turn_;
    SharedRun<Result<>> loading_;
    SharedRun<Result<>> refreshing_;
};

}  // namespace torvale
