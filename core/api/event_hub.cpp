#include "api/event_hub.h"

#include <utility>

#include "api/values.h"
#include "base/unless_empty.h"
#include "ipc/dns.h"
#include "ipc/proxies.h"

namespace torvale {
namespace {

constexpr size_t kQueue = 1024;

int32_t delay_value(const DelayMeasured& event) {
    switch (event.outcome) {
        case DelayMeasured::Outcome::Ok:
            return int32_t(event.delay.count());
        case DelayMeasured::Outcome::Timeout:
            return ipc::kDelayTimedOut;
        case DelayMeasured::Outcome::Failed:
            return ipc::kDelayFailed;
    }
    return ipc::kDelayFailed;
}

std::string code_text(uint16_t code) {
    constexpr std::string_view kNames[] = {"NOERROR", "FORMERR", "SERVFAIL", "NXDOMAIN",
                                           "NOTIMPL", "REFUSED", "YXDOMAIN", "YXRRSET",
                                           "NXRRSET", "NOTAUTH", "NOTZONE"};
    if (code < std::size(kNames)) return std::string(kNames[code]);
    return "RCODE" + std::to_string(code);
}

ipc::DnsEntry view(DnsQueryRecord query) {
    return {.id = query.id,
            .domain = std::move(query.domain),
            .type = std::move(query.type),
            .initiator = query.purpose,
            .upstream = unless_empty(std::move(query.upstream)),
            .cached = query.cached,
            .answers = std::move(query.answers),
            .rcode =
                query.response_code ? std::optional(code_text(*query.response_code)) : std::nullopt,
            .error = unless_empty(std::move(query.error)),
            .delay = uint64_t(query.delay.count()),
            .time = epoch_millis(query.time)};
}

}  // namespace

class EventHub::Stream final : public EventQueue {
  public:
    Stream(Streams& streams, ipc::StreamClass overflow, size_t capacity, Filter wanted)
        : EventQueue(overflow, capacity), filter(wanted), streams_(streams) {
        streams_.push_back(this);
    }
    ~Stream() override { std::erase(streams_, this); }

    const Filter filter;

  private:
    Streams& streams_;
};

std::unique_ptr<rpc::ItemStream> EventHub::watch_routes() {
    return std::make_unique<Stream>(routes_, ipc::RouteWatch::kStreamClass, 1, Filter());
}

std::unique_ptr<rpc::ItemStream> EventHub::watch_dns() {
    return std::make_unique<Stream>(dns_, ipc::DnsWatch::kStreamClass, kQueue, Filter());
}

std::unique_ptr<rpc::ItemStream> EventHub::watch_events(bool delays, bool state) {
    return std::make_unique<Stream>(events_, ipc::EventsWatch::kStreamClass, kQueue,
                                    Filter{delays, state});
}

template <class Method>
void EventHub::send(const Streams& streams, const typename Method::Item& item,
                    bool Filter::* only) {
    std::string json;
    for (Stream* stream : streams) {
        if (only && !(stream->filter.*only)) continue;
        if (json.empty()) json = ipc::write_item<Method>(item);
        stream->push(json);
    }
}

void EventHub::deliver(CoreEvent event) {
    struct Deliver {
        EventHub& hub;

        void operator()(DnsQueryRecord& query) const {
            if (!hub.dns_.empty()) hub.send<ipc::DnsWatch>(hub.dns_, view(std::move(query)));
        }
        void operator()(DelayMeasured& delay) const {
            hub.send<ipc::EventsWatch>(hub.events_,
                                       ipc::DelayEvent{{delay.name, delay.url, delay_value(delay)}},
                                       &Filter::delays);
        }
        void operator()(DialerLoop& loop) const {
            hub.send<ipc::EventsWatch>(hub.events_, ipc::DialerLoopEvent{std::move(loop.name)});
        }
        void operator()(ResourceUpdate& update) const {
            hub.send<ipc::EventsWatch>(
                hub.events_,
                ipc::ResourceUpdateEvent{update.kind, std::move(update.name), update.phase,
                                         unless_empty(std::move(update.message))});
        }
        void operator()(RouteStamp& stamp) const {
            hub.send<ipc::RouteWatch>(hub.routes_, {stamp.epoch, stamp.version, stamp.running});
        }
        void operator()(ScriptNotification& notification) const {
            hub.send<ipc::EventsWatch>(hub.events_, notification);
        }
        void operator()(StateChanged& changed) const {
            if (hub.events_.empty()) return;
            ipc::StateChangedEvent view{.seq = changed.seq,
                                        .origin = ipc::ChangeOrigin(changed.origin)};
            if (auto* selected = std::get_if<SelectionChanged>(&changed.change))
                view.change =
                    ipc::SelectedChange{std::move(selected->group), std::move(selected->member)};
            else if (std::holds_alternative<ProfileApplied>(changed.change))
                view.change = ipc::AppliedChange{};
            else
                view.change = ipc::GeneralChange{hub.general_()};
            hub.send<ipc::EventsWatch>(hub.events_, view, &Filter::state);
        }
    };
    std::visit(Deliver{*this}, event);
}

}  // namespace torvale
