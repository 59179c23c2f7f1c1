#pragma once

#include <memory>
#include <string>

#include "base/core_events.h"
#include "base/error.h"

namespace torvale {

// Tells watchers that something is being updated and, once, how that ended. When it goes without an
// end, the update was dropped for something newer.
class UpdateReport {
  public:
    // `events` may be null.
    UpdateReport(std::shared_ptr<EventSink> events, ResourceKind kind, std::string name);
    ~UpdateReport();
    UpdateReport(const UpdateReport&) = delete;

    void finish(const Result<bool>& is_new);

  private:
    void send(ResourceUpdate::Phase phase, std::string message = {});

    const std::shared_ptr<EventSink> events_;
    const ResourceKind kind_;
    const std::string name_;
    bool is_over_ = false;
};

}  // namespace torvale
