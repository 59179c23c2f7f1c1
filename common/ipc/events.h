/*
 * Holds what the core reports while it runs: events of several kinds on events.watch and a small
 * stamp on route.watch. An event is one alternative of CoreEvent, and the constant "type" that its
 * describe() writes tells a reader which. StateChangedEvent repeats the pattern one level down,
 * with a variant of changes that have types of their own.
 */
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "base/core_events.h"
#include "ipc/config.h"
#include "ipc/method.h"
#include "ipc/params.h"
#include "ipc/proxies.h"
#include "json/json.h"

// The records of events.watch and route.watch.
namespace torvale::ipc {

struct RouteStamp {
    uint64_t epoch = 0;
    uint64_t version = 0;
    bool running = false;

    void describe(json::Record& record) {
        record("epoch", epoch);
        record("version", version);
        record("running", running);
    }
};

// The credit's fields are laid beside the two switches, not in an object of their own.
struct EventsWatchParams {
    bool delays = false;
    bool state = false;
    StreamCredit credit;

    void describe(json::Record& record) {
        record.unless_empty("delays", delays);
        record.unless_empty("state", state);
        credit.describe(record);
    }
};

struct ResourceUpdateEvent {
    ResourceKind kind = ResourceKind::ProxyProvider;
    std::string name;
    ResourceUpdate::Phase phase = ResourceUpdate::Phase::Updating;
    std::optional<std::string> error;

    void describe(json::Record& record) {
        record.constant("type", "resourceUpdate");
        record("kind", kind);
        record("name", name);
        record("phase", phase);
        record("error", error);
    }
};

struct DialerLoopEvent {
    std::string name;

    void describe(json::Record& record) {
        record.constant("type", "dialerLoop");
        record("name", name);
    }
};

struct DelayEvent {
    DelayResult result;

    void describe(json::Record& record) {
        record.constant("type", "delay");
        // Puts the result's fields next to "type", without nesting. A field called "type" in
        // DelayResult would therefore clash with the event's own.
        result.describe(record);
    }
};

using ScriptNotificationEvent = ScriptNotification;

struct GeneralChange {
    GeneralState state;

    void describe(json::Record& record) {
        record.constant("type", "general");
        state.describe(record);
    }
};

// Has no data: {"type":"applied"} is the entire change.
struct AppliedChange {
    void describe(json::Record& record) { record.constant("type", "applied"); }
};

struct SelectedChange {
    std::string group;
    std::string proxy;

    void describe(json::Record& record) {
        record.constant("type", "selected");
        record("group", group);
        record("proxy", proxy);
    }
};

enum class ChangeOrigin : uint8_t { Core, Controller, Host };
// In the order of ChangeOrigin; a new origin needs its word at the same place.
constexpr std::array<std::string_view, 3> words(ChangeOrigin) {
    return {"core", "controller", "host"};
}

// A selection made by the host reads
// {"type":"stateChanged","seq":4,"origin":"host","change":{"type":"selected","group":"g","proxy":"p"}}.
// The change keeps a level of its own because both have a "type".
struct StateChangedEvent {
    uint64_t seq = 0;
    ChangeOrigin origin = ChangeOrigin::Core;
    // Holds a GeneralChange unless something else is put in, since a variant starts with its first
    // alternative.
    std::variant<GeneralChange, AppliedChange, SelectedChange> change;

    void describe(json::Record& record) {
        record.constant("type", "stateChanged");
        record("seq", seq);
        record("origin", origin);
        record("change", change);
    }
};

using CoreEvent = std::variant<ResourceUpdateEvent, DialerLoopEvent, DelayEvent,
                               ScriptNotificationEvent, StateChangedEvent>;

struct RouteWatch
    : StreamMethod<"route.watch", StreamClass::Latest, StreamCredit, RouteStamp, RouteStamp> {};
// Of class Resync, unlike route.watch: a later event does not replace an earlier one, as a later
// stamp does.
struct EventsWatch
    : StreamMethod<"events.watch", StreamClass::Resync, EventsWatchParams, CoreEvent> {};

}  // namespace torvale::ipc
