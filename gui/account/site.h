#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "account/account.h"
#include "account/service.h"
#include "async/shared_run.h"
#include "async/task.h"
#include "cells/cell.h"

namespace torvale {

// The service's web site, and what it says that the service offers.
class Site {
  public:
    Site(Account* account, ServiceAddresses addresses,
         std::function<void(std::string url)> open_browser)
        : account_(*account),
          addresses_(std::move(addresses)),
          open_browser_(std::move(open_browser)) {}

    Cell<bool> has_google;  // for signing in
    Cell<bool> sells;       // traffic

    // Asks what is offered, unless that was answered a minute ago. A failure changes nothing.
    Task<> load();
    bool is_known() const { return loaded_.has_value(); }

    void open_page(std::string_view name) const;  // "terms"

    // Opens a page of the user's own, "/app/devices", where he needn't sign in again.
    Task<> open_own_page(std::string path) const;

  private:
    Task<Result<>> ask();

    Account& account_;
    const ServiceAddresses addresses_;
    const std::function<void(std::string url)> open_browser_;
    std::optional<Clock::time_point> loaded_;
    SharedRun<Result<>> loading_;
};

// Whether the service's answer leads to the one page that takes a ticket, on its own site.
bool is_handoff(std::string_view url, std::string_view web);

}  // namespace torvale
