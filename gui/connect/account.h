#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "async/task.h"
#include "base/error.h"
#include "cells/cell.h"
#include "connect/core_profile.h"
#include "json/value.h"

namespace torvale {

// What connections know of the account. Whoever looks after the account keeps it up to date.
struct ConnectAccount {
    Cell<std::optional<std::string>> user;        // who is signed in
    Cell<std::optional<std::string>> credential;  // of this computer, for the nodes
    Cell<std::shared_ptr<const json::Value>>
        bootstrap;                         // the service's last answer; null: none yet
    Cell<std::optional<Routing>> routing;  // none: the user's choice can't be used
    Cell<bool> needs_update;               // the service no longer serves this version

    // Asks the service for a new answer.
    std::function<Task<Result<>>()> reload = [] { return Task<Result<>>(Result<>()); };

    std::vector<std::string> direct_hosts;  // of the service
    std::string authority;                  // see `ProfileRequest`

    // Read once for each answer. What was given stays as it is.
    std::shared_ptr<const std::vector<NodeInfo>> nodes() const {
        if (const auto& now = *bootstrap; !nodes_ || now != read_) {
            nodes_ = std::make_shared<const Nodes>(now ? read_nodes(*now) : Nodes());
            read_ = now;
        }
        return nodes_;
    }

  private:
    using Nodes = std::vector<NodeInfo>;

    mutable std::shared_ptr<const json::Value> read_;
    mutable std::shared_ptr<const Nodes> nodes_;
};

}  // namespace torvale
