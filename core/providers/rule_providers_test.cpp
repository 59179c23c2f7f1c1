/*
 * Drives rule providers with a fake fetcher and a home folder of their own, mostly in virtual
 * time, and checks which names match, which files remain and which events are sent. `Fixture`
 * loads a single provider and remembers the table that `matches` searches, while the tests steer
 * it through the fetcher's body, status and error. The cases go from updates and their failures
 * through the handover to a next profile to the cache folder and geo databases that arrive late.
 */
#include "providers/rule_providers.h"
#include "providers/provider_content.h"

#include <gtest/gtest.h>

#include "geo/sample_files.h"
#include "net/testing.h"
#include "providers/testing.h"
#include "rules/rule_resources.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using testing::must;
using Lines = std::vector<std::string>;

struct Fixture : testing::Upkeep {
    std::shared_ptr<GeoDatabases> geo = std::make_shared<GeoDatabases>(home);
    // Gets no event sink, so that `events` holds only what the providers report. `geo` has to be
    // declared before this member, which is built from it.
    std::shared_ptr<GeoUpdater> updater =
        std::make_shared<GeoUpdater>(scope, geo, UpkeepServices{home, fetcher, nullptr, {}});
    RuleProviderConfig config{.name = "set",
                              .source = ProviderFetch{.url = "rules", .path = "set.txt"},
                              .behavior = RuleSetBehavior::Domain,
                              .format = RuleSetFormat::Text};
    std::shared_ptr<const RuleSetTable> rule_sets;

    // Each call points `matches` at the newly loaded table, even if the returned providers are
    // thrown away. Earlier providers go on running, but `matches` no longer sees them.
    std::shared_ptr<RuleProviders> load(const std::vector<StoredRuleProvider>& previous = {}) {
        StoredRuleProviders stored = must(load_rule_providers({config}, previous, home, geo));
        rule_sets = stored.rule_sets;
        return RuleProviders::make(std::move(stored), updater, {home, fetcher, events, {}});
    }
    // Looks the set up anew on each call, so it sees whatever the slot holds at that moment.
    bool matches(const char* name) const {
        return must(make_rule_resources({geo, rule_sets.get()})->domain_rule_set("set"))
            ->matches(name);
    }
    Lines cached() const {
        Lines names;
        for (const auto& file : std::filesystem::directory_iterator(path / "rule-set-cache"))
            names.push_back(file.path().filename());
        // A directory is listed in no particular order, so the names are sorted to be comparable.
        std::ranges::sort(names);
        return names;
    }
};

TEST(RuleProviders, UpdatesTakeEffectAtOnceAndLast) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        Fixture f;
        auto providers = f.load();
        RuleProvider& provider = *providers->list()[0];
        f.fetcher->body = "+.first.test\n";
        must(co_await provider.update());
        EXPECT_TRUE(f.matches("a.first.test"));
        // The same body a second time: this is the update that reports `unchanged` below.
        must(co_await provider.update());
        f.fetcher->body = "+.second.test\n";
        must(co_await provider.update());
        f.fetcher->body = "\n";  // of a server in trouble
        EXPECT_FALSE(co_await provider.update());
        EXPECT_TRUE(f.matches("a.second.test"));
        EXPECT_FALSE(f.matches("a.first.test"));
        // Four updates, two events each: one at the start and one for the outcome.
        EXPECT_EQ(f.events->take(),
                  (Lines{"updating", "updated", "updating", "unchanged", "updating", "updated",
                         "updating", "failed the list is empty"}));

        f.fetcher->body = "+.third.test\n";
        // The body would make a valid list, so only the status can be what fails this update.
        // Neither this failure nor the next may touch the rules in use or the file.
        f.fetcher->response.status = 500;
        EXPECT_FALSE(co_await provider.update());
        f.fetcher->error = Error(ErrorKind::UnexpectedEof);
        EXPECT_FALSE(co_await provider.update());
        EXPECT_TRUE(f.matches("a.second.test"));
        EXPECT_EQ(f.read("set.txt"), "+.second.test\n");

        // The next profile starts with the same rules, and with what came while it was being built.
        providers = f.load(providers->stored());
        EXPECT_TRUE(f.matches("a.second.test"));
        // Written after the load, and the fetcher still has its error from above, so
        // `a.later.test` can only match if the start reads the file again.
        f.write("set.txt", "+.later.test\n");
        providers->start(f.scope);
        co_await sleep(1s);
        EXPECT_TRUE(f.matches("a.later.test"));
        co_await f.close();
    }());
}

// `set` is the same in all three rounds and only names `sites`, which is first absent, then holds
// `a.test`, then `b.test`. Taking over `set` from the previous round must not bring along the
// `sites` that it was resolved with.
TEST(RuleProviders, FollowTheListsThatTheyNameIntoTheNextProfile) {
    Runtime().run([]() -> Task<> {
        Fixture f;
        std::vector<StoredRuleProvider> previous;
        for (const Lines& sites : {Lines(), Lines{"a.test"}, Lines{"b.test"}}) {
            const auto list = [](std::string name, RuleSetBehavior behavior, const Lines& rules) {
                RuleProviderConfig config{.name = std::move(name),
                                          .source = RuleProviderConfig::Inline{rules},
                                          .behavior = behavior};
                // Gives lists with different rules a different `raw`, as it would be in a config
                // read from a profile.
                for (const std::string& rule : rules)
                    config.raw.set(rule, YamlValue());
                return config;
            };
            std::vector configs{
                list("set", RuleSetBehavior::Classical, {"AND,((RULE-SET,sites))"})};
            if (!sites.empty()) configs.push_back(list("sites", RuleSetBehavior::Domain, sites));
            auto stored = must(load_rule_providers(std::move(configs), previous, f.home, f.geo));
            f.rule_sets = stored.rule_sets;
            // The count is 0 or 1: both names give 0 in the first round, only `a.test` gives 1 in
            // the second and only `b.test` in the third.
            for (const char* site : {"a.test", "b.test"})
                EXPECT_EQ(f.matches(site), std::ranges::count(sites, site)) << site;
            previous = std::move(stored.list);
        }
        co_return;
    }());
}

TEST(RuleProviders, BrokenFilesLeaveTheOldRules) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        Fixture f;
        f.config.format = RuleSetFormat::Yaml;
        f.write("set.txt", "payload: ['+.good.test']");
        const auto providers = f.load();
        // An unclosed list, a document that is mere text, and a payload that is a mapping. Each
        // must fail before the good file is overwritten.
        for (const char* broken : {"payload: [", "<html>", "payload: {a: b}"}) {
            f.fetcher->body = broken;
            EXPECT_FALSE(co_await providers->list()[0]->update()) << broken;
            EXPECT_TRUE(f.matches("good.test"));
            EXPECT_EQ(f.read("set.txt"), "payload: ['+.good.test']");
        }
    }());
}

TEST(RuleProviders, CachesWhatIsInUse) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        Fixture f;
        const std::string digest(64, 'a');
        // Has the current version but revision 1, so the cache knows the name as its own and
        // removes it, together with the temporary file below. The entry of version 0.9.0 and the
        // foreign `notes` must stay.
        const std::string unused = digest + "-domain-yaml-0.1.0-1.ors";
        f.write("rule-set-cache/" + unused, "");
        f.write("rule-set-cache/." + unused + ".12.5f.tmp", "");
        f.write("rule-set-cache/" + digest + "-domain-yaml-0.9.0-1.ors", "other version");
        f.write("rule-set-cache/notes", "somebody's");
        f.write("set.txt", "+.old.test\n");
        const auto providers = f.load();
        providers->start(f.scope);
        co_await sleep(1s);
        // Spells out what `entry_of` builds, so a new version or `kRevision` has to be carried
        // over to here. The expected order also relies on this digest sorting before a row of `a`.
        const std::string entry = digest_of("+.old.test\n") + "-domain-text-0.1.0-2.ors";
        EXPECT_EQ(f.cached(), (Lines{entry, digest + "-domain-yaml-0.9.0-1.ors", "notes"}));

        // The next start takes the entry for the texts, unless it is damaged.
        const std::string other = digest_of("+.new.test\n") + "-domain-text-0.1.0-2.ors";
        // Puts the compiled old rules under the digest of the new text. If `old.test` then
        // matches, the rules came from the cache and not from `set.txt`.
        std::filesystem::copy(f.path / "rule-set-cache" / entry, f.path / "rule-set-cache" / other);
        f.write("set.txt", "+.new.test\n");
        f.load();
        EXPECT_TRUE(f.matches("old.test"));
        // An entry that can't be read is deleted and the text compiled instead, so `new.test`
        // matches at last.
        f.write("rule-set-cache/" + other, "damaged");
        f.load();
        EXPECT_TRUE(f.matches("new.test"));

        f.fetcher->body = "+.latest.test\n";
        must(co_await providers->list()[0]->update());
        co_await sleep(1s);
        // The entry for the latest text, the one of the other version, and `notes`. The first
        // entry went because no provider uses it any more.
        EXPECT_EQ(f.cached().size(), 3u);
        EXPECT_FALSE(std::ranges::count(f.cached(), entry));
        co_await f.close();
    }());
}

// Whoever writes a profile could change the rules of another one.
TEST(RuleProviders, LeaveEntriesOfTheCacheAlone) {
    Runtime().run([]() -> Task<> {
        Fixture f;
        // Capital letters, another version and another revision: a path is refused for the shape
        // of its name, not only if it is an entry of today.
        const std::string entry = std::string(64, 'A') + "-domain-text-0.0.9-1.ors";
        for (const auto& [path, may] : {std::pair("rule-set-cache/" + entry, false),
                                        {"Rule-Set-Cache/../RULE-SET-CACHE/" + entry, false},
                                        {"rule-set-cache/own.ors", true},
                                        {"rules/" + entry, true}}) {
            std::get<ProviderFetch>(f.config.source).path = path;
            EXPECT_EQ(load_rule_providers({f.config}, {}, f.home, f.geo).has_value(), may) << path;
            // Proxy providers keep files in the same home, so they are held to the same rule.
            const ProxyProviderConfig nodes{.name = "nodes", .source = ProviderFetch{.path = path}};
            EXPECT_EQ(load_provider(nodes, *f.home).has_value(), may) << path;
        }
        co_return;
    }());
}

TEST(RuleProviders, GetTheGeoDatabasesTheyNeed) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        // The fetched list meets the missing database in `prepare`, the inline one in `complete`.
        // Both have to end with the `GEOIP` line taken in, within a second and so before the first
        // retry pause of ten.
        for (const bool is_inline : {false, true}) {
            Fixture f;
            f.updater->configure({"mmdb", "asn", "geosite"}, {});
            f.config.behavior = RuleSetBehavior::Classical;
            if (is_inline)
                f.config.source = RuleProviderConfig::Inline{{"GEOIP,CN", "DOMAIN,a.test"}};
            f.fetcher->bodies = {{"rules", "GEOIP,CN\nDOMAIN,a.test\n"},
                                 {"mmdb", sample::mmdb({{"10.0.0.0/8", sample::country("CN")}})}};
            const auto providers = f.load();
            providers->start(f.scope);
            co_await sleep(1s);
            EXPECT_EQ(providers->list()[0]->loaded().set->rule_count, 2u);
            EXPECT_EQ(f.fetcher->urls.back(), "mmdb");
            co_await f.close();
        }
    }());
}

// `complete` asks at 0 seconds and fails; `keep_complete` pauses 10 seconds, fails again, and
// pauses 20 more. The error is lifted at 25 seconds, so the request at 30 succeeds. Until then the
// `DOMAIN` rule works alone.
TEST(RuleProviders, TakeInLinesOnceTheirGeoDatabaseCanBeHad) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        Fixture f;
        f.updater->configure({"mmdb", "asn", "geosite"}, {});
        f.config.behavior = RuleSetBehavior::Classical;
        f.config.source = RuleProviderConfig::Inline{{"GEOIP,CN", "DOMAIN,a.test"}};
        f.fetcher->error = Error(ErrorKind::ConnectionReset);
        const auto providers = f.load();
        providers->start(f.scope);
        co_await sleep(25s);
        EXPECT_EQ(providers->list()[0]->loaded().set->rule_count, 1u);
        f.fetcher->error.reset();
        f.fetcher->body = sample::mmdb({{"10.0.0.0/8", sample::country("CN")}});
        co_await sleep(20s);
        EXPECT_EQ(providers->list()[0]->loaded().set->rule_count, 2u);
        EXPECT_EQ(f.fetcher->asked, (std::vector<int64_t>{0, 10, 30}));
        co_await f.close();
    }());
}

}  // namespace
}  // namespace torvale
