/*
 * Gives running scripts stored values, notifications and web requests. Storage calls go straight
 * to the store and notifications to the event sink, while a fetch uses the body pool and the
 * security settings.
 */
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/core_events.h"
#include "http/client.h"
#include "mitm/engine/body_pool.h"
#include "mitm/script_services/store.h"
#include "mitm/scripts/runner.h"

namespace torvale::mitm {

// What the core does for running scripts.
class CoreScriptHost final : public ScriptHost {
  public:
    // Fetching touches neither the store nor the events, so a host that only fetches can do with
    // null for both, as in the tests.
    CoreScriptHost(std::shared_ptr<ScriptStore> store, std::shared_ptr<EventSink> events,
                   std::shared_ptr<BodyPool> bodies,
                   std::function<http::Client::Security()> security)
        : store_(std::move(store)),
          events_(std::move(events)),
          bodies_(std::move(bodies)),
          security_(std::move(security)) {}

    std::optional<std::string> read(const std::string& key) override { return store_->read(key); }
    bool write(const std::string& key, std::optional<std::string> value) override {
        return store_->write(key, std::move(value));
    }
    void notify(ipc::ScriptNotificationEvent notification) override {
        events_->deliver(std::move(notification));
    }

    // Over a connection of its own, which interception leaves alone.
    Task<Result<ScriptAnswer>> fetch(ScriptRequest request) override;

  private:
    const std::shared_ptr<ScriptStore> store_;
    const std::shared_ptr<EventSink> events_;
    const std::shared_ptr<BodyPool> bodies_;
    // Called for each fetch that passes its checks, so changed settings reach the next request.
    // The fetch then sets skip_cert_verify on its own copy.
    const std::function<http::Client::Security()> security_;
};

}  // namespace torvale::mitm
