#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "group/choice.h"
#include "group/config.h"
#include "group/entry.h"

namespace torvale {

class HealthCheck;

// A group of the profile at work: its members, and what somebody has chosen by hand.
class Group {
  public:
    struct Settings {
        std::string url;  // whose tests decide, the group's own or the default
        EntryPtr empty_fallback;
        std::vector<EntryPtr> members;
    };

    Group(GroupConfig config, Settings settings);

    const GroupConfig& config() const { return config_; }
    const std::string& url() const { return settings_.url; }
    std::span<const EntryPtr> members() const { return settings_.members; }

    // The member that a connection takes now. Without one that can be used it is the empty
    // fallback. Fails where the chosen one isn't supported.
    Result<EntryPtr> choose(const FlowKey* flow);

    bool can_be_pinned() const;  // chosen by hand at all
    const std::optional<std::string>& pinned() const { return pinned_; }
    void pin(std::optional<std::string> member);

    std::shared_ptr<HealthCheck> check;  // null: nothing to test

  private:
    const GroupConfig config_;
    const Settings settings_;
    std::vector<EntryPtr> usable_;
    std::unique_ptr<Choice> choice_;
    std::optional<std::string> pinned_;
};

std::string_view name_of(GroupConfig::Kind kind);

}  // namespace torvale
