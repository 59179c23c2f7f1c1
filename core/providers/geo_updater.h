#pragma once

#include <array>
#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>

#include "async/sync.h"
#include "async/task_scope.h"
#include "geo/geo_databases.h"
#include "options/general_settings.h"
#include "providers/provider.h"

namespace torvale {

std::string GeoUrls::* url_of(GeoKind kind);  // the setting that says where it comes from
Error lacks_url(GeoKind kind, std::string_view title);

// Gets the geo databases that somebody misses and keeps those in use up to date. A download takes
// the old file's place only when all that is in use can be had from it. Lives on the main loop.
class GeoUpdater : public std::enable_shared_from_this<GeoUpdater> {
  public:
    GeoUpdater(TaskScope scope, std::shared_ptr<GeoDatabases> geo, UpkeepServices services)
        : scope_(std::move(scope)), geo_(std::move(geo)), services_(std::move(services)) {}

    // Where databases come from now, and how often. Without an interval only when asked.
    void configure(GeoUrls urls, std::optional<std::chrono::hours> interval);
    const GeoUrls& urls() const { return urls_; }

    // The outcome comes as an event. False: an update of this kind runs already.
    bool start(GeoKind kind);

    // For somebody who can't go on without the database, or not with the one that is there.
    Task<Result<>> mend(GeoDatabaseFault fault, GeoUrls urls, std::string_view invalid = "invalid");

    // Until there is a database of this kind.
    Task<> provide(GeoKind kind);

  private:
    using Turn = Mutex::Lock;  // one download of a kind at a time

    // Whether there is a new one. A download that fails is told by `title`.
    Task<Result<bool>> update(GeoKind kind, std::string url, std::string title);
    Task<Result<bool>> replace(GeoKind kind, std::string url, std::string title);
    Task<> update_logged(GeoKind kind, Turn turn);
    Task<> update_every(std::chrono::hours interval);
    Task<> update_used();
    void spawn(const Token& token, Task<> task);

    const TaskScope scope_;
    const std::shared_ptr<GeoDatabases> geo_;
    const UpkeepServices services_;
    GeoUrls urls_;
    std::optional<std::chrono::hours> interval_;
    Token schedule_;
    std::array<Mutex, 3> turns_;
    std::array<uint64_t, 3> versions_{};
};

// Builds things that may miss geo databases: gets each that is missing or broken, once.
class GeoRepair {
  public:
    GeoRepair(std::shared_ptr<GeoUpdater> updater, GeoUrls urls)
        : updater_(std::move(updater)), urls_(std::move(urls)) {}

    template <class T>
    Task<Result<T>> build(std::function<Task<Result<T>>()> step) {
        for (;;) {
            auto built = co_await step();
            if (built) co_return built;
            CO_TRY(co_await mend(built.error()));
        }
    }

  private:
    Task<Result<>> mend(Error error);  // fails with the same if there is nothing to do about it

    const std::shared_ptr<GeoUpdater> updater_;
    const GeoUrls urls_;
    std::set<std::pair<GeoKind, bool>> mended_;
};

}  // namespace torvale
