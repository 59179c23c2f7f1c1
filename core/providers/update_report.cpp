#include "providers/update_report.h"

#include <utility>

namespace torvale {

using Phase = ResourceUpdate::Phase;

UpdateReport::UpdateReport(std::shared_ptr<EventSink> events, ResourceKind kind, std::string name)
    : events_(std::move(events)), kind_(kind), name_(std::move(name)) {
    send(Phase::Updating);
}

UpdateReport::~UpdateReport() {
    if (!is_over_) send(Phase::Failed, "superseded");
}

void UpdateReport::finish(const Result<bool>& is_new) {
    is_over_ = true;
    if (!is_new)
        send(Phase::Failed, is_new.error().text());
    else
        send(*is_new ? Phase::Updated : Phase::Unchanged);
}

void UpdateReport::send(Phase phase, std::string message) {
    if (events_) events_->deliver(ResourceUpdate{kind_, name_, phase, std::move(message)});
}

}  // namespace torvale
