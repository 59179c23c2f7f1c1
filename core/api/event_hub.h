#pragma once

#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "api/event_queue.h"
#include "base/core_events.h"
#include "ipc/config.h"
#include "ipc/events.h"

namespace torvale {

// Hands what the core reports to those who watch it. An event is written as JSON once, for all of
// its subscribers, and not at all when there are none. Belongs to the main loop and must outlive
// the streams that it gives.
class EventHub final : public EventSink {
  public:
    // `general` gives the settings as an event of their change shows them.
    explicit EventHub(std::function<ipc::GeneralState()> general) : general_(std::move(general)) {}

    std::unique_ptr<rpc::ItemStream> watch_routes();
    std::unique_ptr<rpc::ItemStream> watch_dns();

    // Resource updates and dialer loops always; the others as wanted.
    std::unique_ptr<rpc::ItemStream> watch_events(bool delays, bool state);

    bool wants_dns_queries() const override { return !dns_.empty(); }
    void deliver(CoreEvent event) override;

  private:
    class Stream;
    struct Filter {
        bool delays;
        bool state;
    };
    using Streams = std::vector<Stream*>;

    template <class Method>
    void send(const Streams& streams, const typename Method::Item& item,
              bool Filter::* only = nullptr);

    const std::function<ipc::GeneralState()> general_;
    Streams routes_;
    Streams dns_;
    Streams events_;
};

}  // namespace torvale
