#include "providers/geo_updater.h"

#include <gtest/gtest.h>

#include "geo/sample_files.h"
#include "net/testing.h"
#include "providers/testing.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using testing::must;
using Lines = std::vector<std::string>;

struct Fixture : testing::Upkeep {
    std::shared_ptr<GeoDatabases> geo = std::make_shared<GeoDatabases>(home);
    std::shared_ptr<GeoUpdater> updater;
    int changes = 0;

    Fixture() {
        updater = std::make_shared<GeoUpdater>(
            scope, geo, UpkeepServices{home, fetcher, events, [this] { ++changes; }});
        updater->configure({"mmdb", "asn", "geosite"}, {});
    }
    Task<Lines> update(GeoKind kind) {
        EXPECT_TRUE(updater->start(kind));
        EXPECT_FALSE(updater->start(kind));
        while (events->seen.size() < 2)
            co_await sleep(1ms);
        co_return events->take();
    }
    bool is_in(const char* country) const {
        const auto* database = geo->country().get();
        return database && database->find(*IpAddress::parse("10.0.0.1")).contains(country);
    }
};

std::string countries(const char* code) {
    return sample::mmdb({{"10.0.0.0/8", sample::country(code)}});
}

std::string sites(const char* code, const char* domain) {
    return sample::geosite({{code, {{GeoSiteDomain::Domain, domain, {}}}}});
}

TEST(GeoUpdater, TakesOnlyWhatChecksOut) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        Fixture f;
        f.write("Country.mmdb", countries("CN"));
        must(f.geo->require(GeoKind::Country));
        EXPECT_TRUE(f.is_in("cn"));

        f.fetcher->body = countries("DE");
        EXPECT_EQ(co_await f.update(GeoKind::Country), (Lines{"updating", "updated"}));
        EXPECT_TRUE(f.is_in("de"));
        EXPECT_EQ(f.read("Country.mmdb"), f.fetcher->body);
        EXPECT_EQ(f.changes, 1);

        const auto old = std::filesystem::file_time_type::clock::now() - 48h;
        std::filesystem::last_write_time(f.path / "Country.mmdb", old);
        EXPECT_TRUE(f.geo->follow_file(GeoKind::Country));
        EXPECT_EQ(co_await f.update(GeoKind::Country), (Lines{"updating", "unchanged"}));
        EXPECT_GT(std::filesystem::last_write_time(f.path / "Country.mmdb"), old + 1h);

        EXPECT_FALSE(f.geo->follow_file(GeoKind::Country));

        // Somebody has put there what is downloaded now.
        f.fetcher->body = countries("IT");
        f.write("Country.mmdb", f.fetcher->body);
        EXPECT_EQ(co_await f.update(GeoKind::Country), (Lines{"updating", "updated"}));
        EXPECT_TRUE(f.is_in("it"));
        f.fetcher->body = countries("DE");
        EXPECT_EQ(co_await f.update(GeoKind::Country), (Lines{"updating", "updated"}));

        const std::string whole = std::exchange(f.fetcher->body, "");
        EXPECT_EQ((co_await f.update(GeoKind::Country))[1],
                  "failed can't download MMDB database file: no data");
        f.fetcher->body = countries("FR").substr(0, 200);
        EXPECT_TRUE((co_await f.update(GeoKind::Country))[1].starts_with(
            "failed invalid MMDB database file: "));
        f.fetcher->body = countries("FR");
        f.fetcher->response.status = 404;
        EXPECT_EQ((co_await f.update(GeoKind::Country))[1],
                  "failed can't download MMDB database file: 404 Not Found");
        EXPECT_TRUE(f.is_in("de"));
        EXPECT_EQ(f.read("Country.mmdb"), whole);
        EXPECT_EQ(f.changes, 3);
        co_await f.close();
    }());
}

TEST(GeoUpdater, NewListsMustHaveWhatRulesUse) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        Fixture f;
        f.write("GeoSite.dat", sites("cn", "old.test") + sites("ads", "old.test"));
        const auto list = must(f.geo->geosite("ads"));
        f.fetcher->body = sites("cn", "new.test");
        EXPECT_TRUE((co_await f.update(GeoKind::GeoSite))[1].starts_with(
            "failed invalid GeoSite database file: "));
        EXPECT_TRUE(list->matches("old.test"));
        f.fetcher->body += sites("ads", "new.test");
        EXPECT_EQ((co_await f.update(GeoKind::GeoSite))[1], "updated");
        EXPECT_TRUE(list->matches("new.test"));
        co_await f.close();
    }());
}

TEST(GeoUpdater, KeepsToItsSchedule) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        Fixture f;
        f.fetcher->error = Error(ErrorKind::ConnectionReset);
        f.write("Country.mmdb", countries("CN"));
        must(f.geo->require(GeoKind::Country));
        const auto hours_of = [&f] {
            std::vector<int64_t> hours;
            for (const int64_t second : std::exchange(f.fetcher->asked, {}))
                hours.push_back(second / 3600);
            return hours;
        };
        const GeoUrls urls{"mmdb", "asn", "geosite"};
        f.updater->configure(urls, 24h);
        co_await sleep(25h);
        f.updater->configure(urls, 24h);
        co_await sleep(25h);
        EXPECT_EQ(hours_of(), (std::vector<int64_t>{24, 48}));
        EXPECT_EQ(f.fetcher->urls, (Lines{"mmdb", "mmdb"}));

        f.updater->configure(urls, 10h);  // by now the file is older than that
        co_await sleep(11h);
        f.updater->configure(urls, 0h);
        co_await sleep(100h);
        f.updater->configure(urls, 3'000'000h);  // more than the clock can tell
        co_await sleep(100h);
        EXPECT_EQ(hours_of(), (std::vector<int64_t>{50, 60}));
        co_await f.close();
    }());
}

TEST(GeoUpdater, ProvidesWhatIsMissingSoonerOrLater) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        Fixture f;
        f.fetcher->error = Error(ErrorKind::ConnectionReset);
        (void)co_await timeout(100s, f.updater->provide(GeoKind::Asn));
        EXPECT_EQ(f.fetcher->asked, (std::vector<int64_t>{0, 10, 30, 70}));
        f.fetcher->error.reset();
        f.fetcher->body = sample::mmdb({}, {.type = "GeoLite2-ASN"});
        must(co_await timeout(1s, f.updater->provide(GeoKind::Asn)));
        EXPECT_TRUE(f.geo->is_used(GeoKind::Asn));
        co_await f.close();
    }());
}

TEST(GeoRepair, GetsEachDatabaseOnce) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        Fixture f;
        f.fetcher->bodies["other"] = sites("cn", "new.test");
        int builds = 0;
        const auto build = [&](const char* list) {
            return [&f, &builds, list] {
                ++builds;
                return run_blocking([geo = f.geo, list] { return geo->geosite(list); });
            };
        };
        using Site = std::shared_ptr<const GeoSite>;
        GeoRepair repair(f.updater, {"", "", "other"});
        EXPECT_TRUE(must(co_await repair.build<Site>(build("cn")))->matches("new.test"));
        EXPECT_EQ(builds, 2);
        EXPECT_FALSE(co_await repair.build<Site>(build("unknown")));
        std::filesystem::remove(f.path / "GeoSite.dat");
        EXPECT_FALSE(co_await repair.build<Site>(build("ads")));
        EXPECT_EQ(f.fetcher->urls, (Lines{"other"}));
        co_await f.close();
    }());
}

}  // namespace
}  // namespace torvale
