#include "providers/geo_updater.h"

#include <fmt/format.h>

#include "async/runtime.h"
#include "base/byte_budget.h"
#include "base/clock.h"
#include "base/text.h"
#include "http/status.h"
#include "log/log.h"
#include "providers/retry_delay.h"
#include "providers/staged_file.h"
#include "providers/update_report.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using FileTime = std::optional<std::chrono::system_clock::time_point>;

constexpr uint64_t kLongestFile = 128 << 20;
constexpr std::array kKinds = {GeoKind::Country, GeoKind::Asn, GeoKind::GeoSite};

std::string_view short_name_of(GeoKind kind) {
    return kind == GeoKind::GeoSite ? "GeoSite" : name_of(kind);
}

std::string title_of(GeoKind kind) {
    return fmt::format("{} database file", short_name_of(kind));
}

FileTime time_of(GeoKind kind, const GeoDatabases& geo, const Home& home) {
    const auto facts = home.inspect(geo.path(kind));
    return facts ? FileTime(facts->modified) : std::nullopt;
}

// True when the download is something new and in use now. `old_time` is of the file that it is to
// replace.
Result<bool> put_to_use(GeoKind kind, const StagedFile& staged, FileTime old_time,
                        GeoDatabases& geo, const Home& home) {
    const std::string title = title_of(kind);
    if (staged.size() == 0)
        return fail(ErrorKind::InvalidData, fmt::format("can't download {}: no data", title));
    // Somebody else put a file there meanwhile: it is theirs to choose.
    if (time_of(kind, geo, home) != old_time) return false;

    const HomePath path = geo.path(kind);
    const bool was_behind = geo.follow_file(kind);
    const auto is_same = [&]() -> Result<bool> {
        TRY(ByteBudget(kLongestFile).spend(TRY(home.inspect(path)).size));
        return staged.confirm(home, path);
    }();
    if (is_same && *is_same) {
        geo.note_file(kind);
        return was_behind;
    }
    if (!is_same && is_same.error().kind != ErrorKind::NotFound)
        log_warning("[GEO] existing {} unreadable or over limit: {}", short_name_of(kind),
                    is_same.error().text());

    const char* failing = "invalid ";
    const auto replaced = geo.replace(kind, staged.file(), [&]() -> Result<> {
        failing = "can't save ";
        TRY(home.save(path, staged.file()));
        return {};
    });
    if (!replaced) return fail(replaced.error().while_doing(failing + title));
    return true;
}

}  // namespace

Error lacks_url(GeoKind kind, std::string_view title) {
    return {ErrorKind::InvalidInput,
            fmt::format("can't download {}: the profile has no geox-url.{} to get it from", title,
                        to_lower(name_of(kind)))};
}

std::string GeoUrls::* url_of(GeoKind kind) {
    if (kind == GeoKind::Country) return &GeoUrls::mmdb;
    return kind == GeoKind::Asn ? &GeoUrls::asn : &GeoUrls::geosite;
}

void GeoUpdater::spawn(const Token& token, Task<> task) {
    scope_.with_token(token).spawn_until_cancelled(holding(shared_from_this(), std::move(task)));
}

void GeoUpdater::configure(GeoUrls urls, std::optional<std::chrono::hours> interval) {
    urls_ = std::move(urls);
    if (interval == interval_) return;
    schedule_.cancel();
    interval_ = interval;
    if (!interval) return;
    if (*interval == 0h) {
        log_info("[GEO] Invalid update interval: {}", 0);
        return;
    }
    constexpr std::chrono::hours kCentury(876'600);  // the clock can't tell much longer times
    schedule_ = scope_.token().child();
    spawn(schedule_, update_every(std::min(*interval, kCentury)));
}

bool GeoUpdater::start(GeoKind kind) {
    auto turn = turns_[size_t(kind)].try_lock();
    if (!turn) return false;
    spawn(scope_.token(), update_logged(kind, std::move(*turn)));
    return true;
}

Task<Result<>> GeoUpdater::mend(GeoDatabaseFault fault, GeoUrls urls, std::string_view invalid) {
    const auto self = shared_from_this();
    const size_t index = size_t(fault.kind);
    const uint64_t version = versions_[index];
    const Turn turn = co_await turns_[index].lock();
    if (versions_[index] != version) co_return Result<>{};  // somebody else got a new one
    if (fault.is_missing)
        log_info("Can't find {}, start download", label_of(fault.kind));
    else
        log_warning("{} {}, download a replacement", label_of(fault.kind), invalid);
    CO_TRY(
        co_await update(fault.kind, urls.*url_of(fault.kind), std::string(label_of(fault.kind))));
    co_return Result<>{};
}

Task<> GeoUpdater::provide(GeoKind kind) {
    const auto self = shared_from_this();
    for (uint32_t failures = 0;; ++failures) {
        const auto there = co_await run_blocking([geo = geo_, kind] { return geo->require(kind); });
        if (there) co_return;
        const auto* fault = there.error().find<GeoDatabaseFault>();
        const auto mended = fault ? co_await mend(*fault, urls_) : Result<>(fail(there.error()));
        if (!mended) log_warning("[GEO] {}", mended.error().text());
        if (!mended || failures) co_await sleep(retry_delay(failures, 24h));
    }
}

Task<Result<bool>> GeoUpdater::update(GeoKind kind, std::string url, std::string title) {
    UpdateReport report(services_.events, ResourceKind::Geo, std::string(name_of(kind)));
    const auto is_new = co_await replace(kind, std::move(url), std::move(title));
    if (is_new && *is_new) {
        ++versions_[size_t(kind)];
        if (services_.changed) services_.changed();
    }
    report.finish(is_new);
    co_return is_new;
}

Task<Result<bool>> GeoUpdater::replace(GeoKind kind, std::string url, std::string title) {
    if (url.empty()) co_return fail(lacks_url(kind, title));
    const FileTime old_time = co_await run_blocking(
        [kind, geo = geo_, home = services_.home] { return time_of(kind, *geo, *home); });
    const auto fetched =
        co_await download(services_.home, services_.fetcher,
                          {.url = std::move(url), .timeout = 90s, .size_limit = kLongestFile});
    const auto outcome =
        fetched ? http::expect_success(fetched->response.status) : Result<>(fail(fetched.error()));
    if (!outcome) co_return fail(outcome.error().while_doing("can't download " + title));
    co_return co_await run_blocking(
        [kind, staged = fetched->body, old_time, geo = geo_, home = services_.home] {
            return put_to_use(kind, *staged, old_time, *geo, *home);
        });
}

Task<> GeoUpdater::update_logged(GeoKind kind, Turn) {
    const auto is_new = co_await update(kind, urls_.*url_of(kind), title_of(kind));
    if (!is_new) log_error("updateGeoData({}) error: {}", name_of(kind), is_new.error().text());
}

Task<> GeoUpdater::update_every(std::chrono::hours interval) {
    // The first database that is there tells how old they are.
    const FileTime time = co_await run_blocking([geo = geo_, home = services_.home]() -> FileTime {
        for (const GeoKind kind : kKinds)
            if (const auto time = time_of(kind, *geo, *home)) return time;
        return {};
    });
    if (time && Clock::wall() - *time > interval) {
        log_info("[GEO] Database has not been updated for {}h, update now", interval.count());
        co_await update_used();
    }
    for (;;) {
        co_await wait_long(interval);
        co_await update_used();
    }
}

Task<> GeoUpdater::update_used() {
    log_info("[GEO] Updating GEO database");
    for (const GeoKind kind : kKinds) {
        if (!co_await run_blocking([kind, geo = geo_] { return geo->is_used(kind); })) continue;
        if (auto turn = turns_[size_t(kind)].try_lock())
            co_await update_logged(kind, std::move(*turn));
    }
}

Task<Result<>> GeoRepair::mend(Error error) {
    const auto* fault = error.find<GeoDatabaseFault>();
    if (!fault || !mended_.emplace(fault->kind, fault->is_missing).second) co_return fail(error);
    co_return co_await updater_->mend(*fault, urls_, " invalid");
}

}  // namespace torvale
