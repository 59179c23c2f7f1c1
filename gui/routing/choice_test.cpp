/*
 * Drives a RoutingChoice through whole user stories against a World that fakes the core, the
 * internet and the presets service. The choice writes a Routing into the in_force cell and calls
 * apply(), which accepts or refuses it by its first rule; downloads end in get(), which looks the
 * address up in a map. Tests change refused, files and presets between calls to steer the next
 * outcome. A restart is played by start_program() followed by load() over the same folder, so only
 * what was stored survives.
 */
#include "routing/choice.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "async/runtime.h"
#include "async/task_set.h"
#include "base/iso_time.h"
#include "platform/testing.h"

namespace torvale {
namespace {

// The lambdas stand as long as the tests in which they run.
// NOLINTBEGIN(cppcoreguidelines-avoid-capturing-lambda-coroutines)

using namespace std::chrono_literals;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

constexpr const char* kLink = "https://public.example/rules";

// A computer, a core that takes a moment, and the internet.
struct World {
    // The choice is built here but not loaded, so a test can still put files into the folder
    // before it calls load().
    World() { start_program(); }

    void start_program() {
        // The old choice goes first: it holds a pointer to in_force, and assigning a new one over
        // it would let both exist for a moment.
        choice.reset();
        in_force = std::optional<Routing>();
        choice = std::make_unique<RoutingChoice>(RoutingChoice::Parts{
            .home = home,
            .in_force = &in_force,
            .reapply = [this] { return apply(); },
            .ask_for_presets =
                [this] {
                    // Read anew at each call, so a test changes the service's next answer by
                    // assigning presets.
                    auto answer = json::read<json::Value>(presets);
                    return Task<Result<json::Value>>(std::move(answer));
                },
            .apis = {"https://api.example/base"},
            .download = {.resolve =
                             [](auto) {
                                 // One public address for whatever name is asked. It gets past
                                 // is_in_users_network(), whose last test wants 192.0.0 where this
                                 // has 192.0.2.
                                 return Task<Result<std::vector<IpAddress>>>(
                                     std::vector{*IpAddress::parse("192.0.2.7")});
                             },
                         .fetch = [this](const WebRequest& request) { return get(request); }}});
    }

    // Takes a second, which gives other calls time to come in between. The rule is read after the
    // wait, so what counts is what is in force by then. A refusal leaves applied as it was.
    Task<bool> apply() {
        co_await sleep(1s);
        const bool is_taken = !refused.contains(first_rule());
        if (is_taken) applied = first_rule();
        co_return is_taken;
    }
    // The request is taken by value, since the coroutine goes on after the caller's reference may
    // have ended.
    Task<Result<WebReply>> get(WebRequest request) {
        co_await sleep(1s);
        const auto file = files.find(request.url);
        // An address that is not in the map is an ordinary reply with status 404, not a failed
        // connection; the download turns it into an error.
        if (file == files.end()) co_return WebReply{.status = 404};
        co_return WebReply{.status = 200, .body = file->second};
    }

    // The first rule is enough to tell the tests' profiles apart. "none" means that nothing is in
    // force at all, which differs from sending everything through the proxy.
    std::string first_rule() const { return *in_force ? (*in_force)->rules[0] : "none"; }

    std::vector<std::string> stored_sets() const {
        std::vector<std::string> names;
        // RuleSetFile::path() gives names such as "s-…" and "p-…", so a dash in second place picks
        // the rule sets and passes over profiles.json.
        for (const auto& file : std::filesystem::directory_iterator(folder.path / "routing"))
            if (file.path().filename().string()[1] == '-') names.push_back(file.path().filename());
        return names;
    }

    // The order of the members matters: home opens the folder, so it comes after it, and choice is
    // last so that it is destroyed before everything it points to.
    testing::TemporaryFolder folder;
    std::shared_ptr<const Home> home = Home::open(folder.path).value();
    Cell<std::optional<Routing>> in_force;
    std::string applied;            // to the connection: its first rule
    std::set<std::string> refused;  // by the core
    std::string presets = "{}";     // the service's
    std::map<std::string, std::string> files;
    std::unique_ptr<RoutingChoice> choice;
};

void run(auto test) {
    World world;
    // The lambda captures nothing and gets pointers instead, which the coroutine keeps as its own
    // parameters. With virtual time the seconds of sleep needn't really pass.
    Runtime(0, Loop::Time::Virtual).run([](auto* test, World* world) -> Task<> {
        co_await (*test)(world);
        // The world outlives the runtime, so without this the choice would be destroyed when no
        // runtime is there any more.
        world->choice.reset();
    }(&test, &world));
}

// Gives "" for success, the fault's word for a RoutingFault and the plain text for another error,
// so a failed comparison shows what really happened.
std::string fault_of(const auto& result) {
    if (result) return "";
    const auto* fault = result.error().template find<RoutingFault>();
    return fault ? std::string(word_of(fault->kind)) : result.error().text();
}

// The empty id asks for a new profile. Its rules become one for the site, direct, then
// "MATCH,quillmont" for the rest.
Task<Result<>> save(RoutingChoice* choice, std::string name, std::string site) {
    return choice->save_custom("", std::move(name), {{std::move(site), RouteAction::Direct}},
                               RouteAction::Proxy);
}

// Goes through select, save, remove and rename with a core that refuses certain first rules. After
// a refusal the stored choice, the cell and the core's rules must all agree on the old profile.
TEST(RoutingChoice, LeavesTheOldProfileInForceWhenTheCoreRefusesTheNew) {
    run([](World* world) -> Task<> {
        RoutingChoice& choice = *world->choice;
        co_await choice.load();
        // With nothing stored, "all" is in force, and its one rule matches everything.
        EXPECT_EQ(world->first_rule(), "MATCH,quillmont");
        // Neither an empty name nor a host without a dot is taken, and they use up no id: the next
        // two profiles are user:1 and user:2.
        EXPECT_EQ(fault_of(co_await save(&choice, "", "a.example")), "invalid");
        EXPECT_EQ(fault_of(co_await save(&choice, "Bad", "localhost")), "invalid");
        EXPECT_EQ(fault_of(co_await save(&choice, "Good", "good.example")), "");
        EXPECT_EQ(fault_of(co_await save(&choice, "Refused", "refused.example")), "");
        world->refused = {"DOMAIN-SUFFIX,refused.example,DIRECT"};

        EXPECT_EQ(co_await choice.select("user:1"), true);
        EXPECT_EQ(world->applied, "DOMAIN-SUFFIX,good.example,DIRECT");
        EXPECT_EQ(fault_of(co_await choice.select("user:2")), "applyFailed");
        EXPECT_EQ(choice.state->selected, "user:1");
        EXPECT_EQ(choice.state->pending, "");
        EXPECT_EQ(world->applied, "DOMAIN-SUFFIX,good.example,DIRECT");
        // The cell has to be put back too, or the next reapply would hand the core the rules that
        // it has just refused.
        EXPECT_EQ(world->first_rule(), "DOMAIN-SUFFIX,good.example,DIRECT");

        // The same holds for a change of the one that is in force.
        const auto changed = co_await choice.save_custom(
            "user:1", "Good", {{"refused.example", RouteAction::Direct}}, RouteAction::Proxy);
        EXPECT_EQ(fault_of(changed), "applyFailed");
        // The edit is undone in the stored profile as well, not just in the core.
        EXPECT_EQ(choice.state->find("user:1")->entries[0].value, "good.example");
        EXPECT_EQ(world->first_rule(), "DOMAIN-SUFFIX,good.example,DIRECT");

        // Removing the profile in force means going over to "all", whose first rule is this one.
        // If the core refuses that, the profile has to stay.
        world->refused = {"MATCH,quillmont"};
        EXPECT_EQ(fault_of(co_await choice.remove("user:1")), "applyFailed");
        EXPECT_TRUE(choice.state->find("user:1"));
        world->refused.clear();
        EXPECT_EQ(fault_of(co_await choice.remove("user:1")), "");
        EXPECT_EQ(choice.state->selected, "all");

        // Of several selections the last counts.
        TaskSet<Result<bool>> selections;
        // All four are started before any is awaited, so they overlap while apply() sleeps.
        for (const char* id : {"user:2", "builtin:china-direct", "user:2", "all"})
            selections.start(choice.select(id));
        std::vector<bool> ran(4);
        while (selections.is_owed()) {
            const auto [number, result] = co_await selections.next();
            // Results come in the order in which they end, so the number puts each in its place.
            // Only the last one's result is tested, as the earlier ones may be overtaken.
            ran[number] = result.value();
        }
        EXPECT_TRUE(ran[3]);
        EXPECT_EQ(choice.state->selected, "all");
        EXPECT_EQ(world->first_rule(), "MATCH,quillmont");

        // Spaces around a name are cut off, 41 letters are too many, and "all" is not the user's
        // to rename.
        EXPECT_EQ(fault_of(co_await choice.rename("user:2", " 新的 ")), "");
        EXPECT_EQ(fault_of(co_await choice.rename("user:2", std::string(41, 'x'))), "invalid");
        EXPECT_EQ(fault_of(co_await choice.rename("all", "x")), "invalid");
        (void)co_await choice.select("user:2");
        // This destroys what the reference choice leads to, so from here on the test goes through
        // world->choice.
        world->start_program();
        co_await world->choice->load();
        EXPECT_EQ(world->choice->state->find("user:2")->name, "新的");
        EXPECT_EQ(world->first_rule(), "DOMAIN-SUFFIX,refused.example,DIRECT");
    });
}

// Takes one subscription from a dead link to its removal, watching its rules, the path given to
// the core and the files left in the folder.
TEST(RoutingChoice, FollowsSubscriptions) {
    run([](World* world) -> Task<> {
        RoutingChoice& choice = *world->choice;
        co_await choice.load();
        // The map is still empty, so the link gives 404. Next it gives a page that holds no rules,
        // which is another fault.
        EXPECT_EQ(fault_of(co_await choice.add_subscription("A", kLink)), "download");
        world->files[kLink] = "<html>";
        EXPECT_EQ(fault_of(co_await choice.add_subscription("A", kLink)), "format");
        // Broken's file will hold no entry, so of three rules two remain. The set gets a name of
        // its own, sub0, and the target X becomes this program's node.
        world->files[kLink] = R"(
rule-providers:
  Ads: {type: http, behavior: domain, format: text, url: "https://public.example/ads"}
  Broken: {type: http, behavior: ipcidr, format: text, url: "https://public.example/broken"}
rules: ["RULE-SET,Ads,REJECT", "RULE-SET,Broken,DIRECT", "MATCH,X"])";
        world->files["https://public.example/ads"] = "ads.example\n";
        world->files["https://public.example/broken"] = "#";
        EXPECT_EQ(co_await choice.add_subscription(" A ", kLink), 1);
        const auto added = choice.state->own.at(0);
        EXPECT_EQ(co_await choice.select(added->id), true);
        EXPECT_THAT((*world->in_force)->rules,
                    ElementsAre("RULE-SET,sub0,REJECT", "MATCH,quillmont"));
        EXPECT_EQ(world->stored_sets().size(), 1);

        // Files are named by their content, so new content means a new path: the core must be told
        // of it, and the old file must go.
        world->files["https://public.example/ads"] = "other.example\n";
        EXPECT_EQ(co_await choice.update_subscription(added->id), 1);
        EXPECT_EQ(*(*world->in_force)->rule_providers.find("sub0")->find<std::string>("path"),
                  choice.state->own.at(0)->rule_sets[0].path());
        EXPECT_EQ(world->stored_sets().size(), 1);

        // Who renames it while its new rules come into force loses neither.
        world->files["https://public.example/ads"] = "third.example\n";
        // A copy, since the update replaces the profile that holds the list.
        const auto before = choice.state->own.at(0)->rule_sets;
        TaskSet<Result<int64_t>> updates;
        updates.start(choice.update_subscription(added->id));
        // If the link and its two sets are fetched one after another they take three seconds and
        // apply() a fourth, so 3.5 s falls while the core is taking the new rules.
        co_await sleep(3500ms);
        EXPECT_EQ(fault_of(co_await choice.rename(added->id, "B")), "");
        EXPECT_EQ((co_await updates.next()).second, 1);
        EXPECT_EQ(choice.state->own.at(0)->name, "B");
        EXPECT_NE(choice.state->own.at(0)->rule_sets, before);

        // A link that has died costs the user nothing: the update fails, and the subscription
        // stays selected.
        world->files.clear();
        EXPECT_EQ(fault_of(co_await choice.update_subscription(added->id)), "download");
        EXPECT_EQ(choice.state->selected, added->id);

        EXPECT_EQ(fault_of(co_await choice.remove(added->id)), "");
        EXPECT_THAT(world->stored_sets(), IsEmpty());
    });
}

// Follows presets from the bundled ones to the service's, where a set's file counts only with the
// right digest, from the right place and in the right form.
TEST(RoutingChoice, TakesPresetsFromTheService) {
    run([](World* world) -> Task<> {
        RoutingChoice& choice = *world->choice;
        co_await choice.load();
        EXPECT_EQ(choice.state->presets.size(), 2);
        (void)co_await choice.select("builtin:blocked-only");
        // The answer "{}" has no items, so there is no preset to take.
        EXPECT_EQ(fault_of(co_await choice.refresh()), "format");

        std::string content = "payload:";  // which the core would read as an empty one
        // Takes the digest of content as it is at the call, so content must be set first. The
        // second item names a set x that isn't listed, and is left out.
        const auto set = [&](std::string url) {
            return R"({"rulesets": [{"name": "cn", "behavior": "domain", "format": "ors", "url": ")" +
                   url + R"(", "size": 7, "sha256": ")" + sha256_of(content) + R"("}], "items": [
                {"code": "new", "name_en": "New", "rules": ["RULE-SET,cn,DIRECT", "MATCH,PROXY"]},
                {"code": "lacks its set", "rules": ["RULE-SET,x,DIRECT", "MATCH,PROXY"]}]})";
        };
        // The first address is the service's own but holds other bytes than the digest says; the
        // second holds the right bytes on a host that isn't among the apis. Both must fail.
        world->files = {{"https://api.example/base/cn.ors", "something else"},
                        {"https://other.example/cn.ors", content}};
        for (const char* url : {"cn.ors", "https://other.example/cn.ors"}) {
            world->presets = set(url);
            EXPECT_EQ(fault_of(co_await choice.refresh()), "dataMissing") << url;
        }
        EXPECT_EQ(choice.state->presets.size(), 2);

        // Each round tests what the one before has published. The first still meets the foreign
        // host; the second meets "payload:", whose digest is right but whose form is not. The
        // other string is left for the refresh after the loop, which succeeds.
        for (const char* published : {"payload:", "\x28\xB5\x2F\xFD..."}) {
            EXPECT_EQ(fault_of(co_await choice.refresh()), "dataMissing");
            content = world->files["https://api.example/base/cn.ors"] = published;
            world->presets = set("/cn.ors");
        }
        EXPECT_EQ(fault_of(co_await choice.refresh()), "");
        EXPECT_EQ(choice.state->presets.size(), 2);  // one that the user has chosen stays
        EXPECT_EQ(choice.state->selected, "builtin:blocked-only");
        EXPECT_EQ(co_await choice.select("builtin:new"), true);
        EXPECT_EQ(world->applied, "RULE-SET,cn,DIRECT");

        // A file that somebody has deleted comes back.
        const std::string file = choice.state->find("builtin:new")->rule_sets[0].path();
        std::filesystem::remove(world->folder.path / file);
        world->start_program();
        co_await world->choice->load();
        // The selected preset lacks its file, so nothing is in force. Going over to "all" unasked
        // would change the user's choice. Saving and renaming must work all the same.
        EXPECT_EQ(world->first_rule(), "none");
        EXPECT_EQ(fault_of(co_await save(world->choice.get(), "Other", "a.example")), "");
        EXPECT_EQ(fault_of(co_await world->choice->rename("user:1", "Renamed")), "");
        // Selecting it fetches the file again.
        EXPECT_EQ(co_await world->choice->select("builtin:new"), true);
        EXPECT_EQ(world->applied, "RULE-SET,cn,DIRECT");

        world->presets = "{}";
        co_await world->choice->refresh_if_old();
        // The poor answer doesn't take "new" away, while blocked-only, no longer selected, has
        // gone.
        EXPECT_EQ(world->choice->state->presets.size(), 1);
    });
}

// Runs once with a file cut off in the middle and once with a proper one that holds a kind this
// program doesn't know.
TEST(RoutingChoice, NeverLosesAProfileThatItCannotRead) {
    for (const bool is_json : {false, true})
        run([is_json](World* world) -> Task<> {
            const std::string text =
                is_json ? R"({"selected": "user:1", "user": [{"id": "user:1", "kind": "future"},
                              {"id": "user:2", "kind": "custom", "name": "Mine"}]})"
                        : R"({"selected": "user:1", "user": [{"id": )";
            world->folder.write("routing/profiles.json", text);
            // No readable profile names this file, but the unreadable one might, so it must not be
            // tidied away.
            world->folder.write("routing/s-precious.txt", "x");
            co_await world->choice->load();
            // A second start must neither drop the kept text nor copy it again.
            world->start_program();
            co_await world->choice->load();
            EXPECT_EQ(world->choice->state->own.size(), is_json ? 1 : 0);
            EXPECT_EQ(fault_of(co_await save(world->choice.get(), "New", "a.example")), "");
            std::vector<std::string> files;
            for (const auto& file :
                 std::filesystem::directory_iterator(world->folder.path / "routing"))
                files.push_back(world->folder.read("routing/" + file.path().filename().string()));
            // Saving writes a new profiles.json, so the old text must be found in exactly one
            // other file.
            EXPECT_EQ(std::ranges::count(files, text), 1);
            EXPECT_THAT(files, Contains("x"));
            EXPECT_THAT(files, Contains(HasSubstr("a.example")));
        });
}

// NOLINTEND(cppcoreguidelines-avoid-capturing-lambda-coroutines)

}  // namespace
}  // namespace torvale
