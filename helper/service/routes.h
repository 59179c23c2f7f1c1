#pragma once

#include <string>

#include "async/task.h"
#include "http/connection.h"
#include "service/core_program.h"
#include "service/core_slot.h"
#include "service/log_ring.h"

namespace torvale {

// What the service answers to the GUI; ipc/helper.h tells how they speak. Pages in a browser, which
// can reach every port of the machine, are turned away.
class Routes {
  public:
    // All of it must outlive the routes. `own_path` is this program's file.
    Routes(CoreSlot& slot, LogRing& log, const CoreProgram& core, std::string own_path)
        : slot_(slot), log_(log), core_(core), own_path_(std::move(own_path)) {}

    Task<http::Answer> answer(http::Request* request);

  private:
    Task<http::Answer> ping(const http::RequestHead* head);
    Task<http::Answer> start(http::Request* request);
    Task<http::Answer> stop(http::Request* request);

    CoreSlot& slot_;
    LogRing& log_;
    const CoreProgram& core_;
    const std::string own_path_;
};

}  // namespace torvale
