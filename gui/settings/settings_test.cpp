/*
 * Checks how stored settings are read, upgraded and repaired, and how the preferences file keeps
 * them. The table tests send a JSON text through `read`, which also collects the warnings, and
 * compare a single place in the result by means of `part`. The file tests work in a temporary
 * folder, inside a runtime, and open the file a second time to see what has really reached the
 * disk.
 */
#include "settings/settings.h"

#include <gmock/gmock.h>

#include "async/runtime.h"
#include "log/log_watch.h"
#include "platform/testing.h"
#include "settings/preferences.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::StartsWith;

// The warnings belong to the result: they are how a test tells an upgrade, which is silent, from a
// loss, which is not.
struct Reading {
    Settings settings;
    std::vector<std::string> warnings;
};

Reading read(std::string_view stored) {
    Reading reading;
    // The coroutine gets its data as parameters, which are copied into its frame. Captures would
    // stay in the lambda object, which the frame doesn't own.
    Runtime().run([](std::string_view text, Reading* result) -> Task<> {
        // Lives for this one reading, so that warnings of different cases don't mix.
        LogWatch log(LogLevel::Warning, LogWatch::Scope::Forced);
        result->settings = Settings::read(json::read<json::Value>(text).value());
        for (const LogLine& line : log.take().lines)
            result->warnings.push_back(line.text);
        // Nothing here is awaited, so this line is what makes the lambda a coroutine.
        co_return;
    }(stored, &reading));
    return reading;
}

// The part of the written settings with this path: "networkProps.bypassDomain".
std::string part(const Settings& settings, std::string_view path) {
    // Written and parsed again, so that the cases compare stored names and stored forms, not
    // members.
    const auto written = json::read<json::Value>(json::write(settings)).value();
    const json::Value* value = &written;
    while (value && !path.empty()) {
        // Without another dot `find` gives npos, and the minimum takes the whole rest as the last
        // name. For "a.b" the first round looks up "a" and cuts two characters; the second looks
        // up "b", where `dot + 1` is 2 and has to be held to the one character left.
        const size_t dot = std::min(path.find('.'), path.size());
        value = value->find(path.substr(0, dot));
        path.remove_prefix(std::min(dot + 1, path.size()));
    }
    // An absent place gives an empty text. No written JSON value is empty, so it can't be mistaken
    // for one.
    return value ? json::write(*value) : "";
}

TEST(Settings, KeepTheirValuesAndDefaults) {
    const Settings fresh = Settings::of_new_user();
    // Current forms have to pass through upgrade and repair unchanged.
    EXPECT_EQ(read(json::write(fresh)).settings, fresh);
    // The 26 common patterns and "<local>", which only a new user gets.
    EXPECT_EQ(fresh.network.bypass_domain.size(), 27);
    const Settings empty = read("{}").settings;
    EXPECT_EQ(empty, Settings());
    EXPECT_EQ(empty.network.bypass_domain.size(), 26);
    EXPECT_EQ(empty.theme.primary_color, kBrandRed);
    EXPECT_EQ(read(R"({"themeProps": {}})").settings.theme.primary_color, std::nullopt);
}

TEST(Settings, UpgradeEarlierForms) {
    // A stored text, the path to look at afterwards and the JSON expected there. Where an old and
    // a new name are both stored, the new one has to win, even when it is null: `tabAnimation`
    // then gets its default "fade", not the "slide" that `isAnimateToPage` would give.
    const struct {
        std::string_view stored, path, value;
    } kCases[] = {
        {R"({"networkProps": {"routeMode": "bypassPrivate"},
             "patchZemraConfig": {"tun": {"route-address": ["10.0.0.0/8"]}}})",
         "patchZemraConfig.tun.route-address", "[]"},
        {R"({"networkProps": {"routeMode": "all"}})", "networkProps.bypassPrivateRoute", "false"},
        {R"({"appSettingProps": {"testUrl": "x"}})", "patchZemraConfig.test-url", R"("x")"},
        {R"({"appSettingProps": {"testUrl": "x"}, "patchZemraConfig": {"test-url": "y"}})",
         "patchZemraConfig.test-url", R"("y")"},
        {R"({"appSettingProps": {"customUserAgent": " me "}})", "appSettingProps.userAgents",
         R"(["zemra","talvok","me"])"},
        {R"({"appSettingProps": {"userAgents": []}})", "appSettingProps.userAgents", "[]"},
        {R"({"appSettingProps": {"isAnimateToPage": true}})", "appSettingProps.tabAnimation",
         R"("slide")"},
        {R"({"appSettingProps": {"isAnimateToPage": true, "tabAnimation": null}})",
         "appSettingProps.tabAnimation", R"("fade")"},
        {R"({"appSettingProps": {"showLabel": false}})", "appSettingProps.sidebarExpanded",
         "false"},
        {R"({"appSettingProps": {"dashboardWidgets": ["networkSpeed", "tunButton"]}})",
         "appSettingProps.dashboardWidgets",
         R"(["currentOutbound","networkSpeed","networkTakeover"])"},
        {R"({"appSettingProps": {"dashboardWidgets": ["currentOutbound", "connections", "requests"]}})",
         "appSettingProps.dashboardWidgets", R"(["currentOutbound","connectionStats"])"},
        {R"({"appSettingProps": {"dashboardWidgets": ["what"]}})",
         "appSettingProps.dashboardWidgets", R"(["currentOutbound"])"},
        {R"({"appSettingProps": {"dashboardSlots": ["usageToday", "profiles", "usageToday"]}})",
         "appSettingProps.dashboardSlots",
         R"(["usageToday","profiles","intranetIp","serviceStatus"])"},
        {R"({"themeProps": {"schemeVariant": "neutral", "liquidGlass": true}})",
         "themeProps.colorStyle", R"("soft")"},
        {R"({"themeProps": {"liquidGlass": true}})", "themeProps.liquidGlass", R"("standard")"},
        {R"({"themeProps": {"primaryColor": 4291698726.0}})", "themeProps.primaryColor",
         "4291698726"},
        {R"({"patchZemraConfig": {"test-url": "x"}})", "patchZemraConfig.general-override-keys",
         R"(["unified-delay","tcp-concurrent","ipv6","test-url"])"},
        {R"({"patchZemraConfig": {"general-override-keys": ["ipv6", "?", "ipv6", "test-url"]}})",
         "patchZemraConfig.general-override-keys", R"(["ipv6","test-url"])"},
        {R"({"patchZemraConfig": {"find-process-mode": "sometimes"}})",
         "patchZemraConfig.find-process-mode", R"("strict")"},
        {R"({"patchZemraConfig": {"tun": {"mtu": 576}}})", "patchZemraConfig.tun.mtu", "1280"},
        {R"({"patchZemraConfig": {"tun": {"mtu": 1500.7, "congestion-controller": "BBR"}}})",
         "patchZemraConfig.tun.mtu", "1500"},
        {R"({"hotKeyActions": [{"action": "exit", "modifiers": ["control", "alt", "control"]}]})",
         "hotKeyActions", R"([{"action":"exit","modifiers":["alt","control"]}])"},
        {R"({"appSettingProps": {"tableColumnWidths": {"a": {"b": 1}}}})",
         "appSettingProps.tableColumnWidths.a.b", "1.0"},
    };
    for (const auto& test : kCases) {
        const Reading reading = read(test.stored);
        EXPECT_EQ(part(reading.settings, test.path), test.value) << test.stored;
        // An old form is no damage, so none of these cases may warn. That includes an unknown
        // `find-process-mode` and an MTU out of range.
        EXPECT_THAT(reading.warnings, IsEmpty()) << test.stored;
    }
}

TEST(Settings, LoseNothingButWhatIsDamaged) {
    // Most cases put a healthy value beside the damaged one and look at the healthy one. The paths
    // in the warnings start at the section under repair: "nameserver[0]" for the dns config, but
    // "patchZemraConfig.mode" where only the repair of the whole finds the damage. The port is
    // reset during the upgrade, so its warning is worded differently.
    const struct {
        std::string_view stored, warning, path, value;
    } kCases[] = {
        {R"({"appSettingProps": {"delayTestTimeout": "2500", "autoRun": true}})",
         "app settings values delayTestTimeout:", "appSettingProps.autoRun", "true"},
        {R"({"appSettingProps": "none", "vpnProps": {"ipv6": true}})",
         "config values appSettingProps:", "vpnProps.ipv6", "true"},
        {R"({"hotKeyActions": [{"action": "exit"}, {"action": "dance"}]})",
         "config values hotKeyActions[1]:", "hotKeyActions",
         R"([{"action":"exit","modifiers":[]}])"},
        {R"({"hotKeyActions": [{"key": 1}]})", "config values hotKeyActions:", "hotKeyActions",
         "[]"},
        {R"({"themeProps": {"textScale": {"enable": true, "scale": "big"}}})",
         "theme settings values textScale.scale:", "themeProps.textScale.enable", "true"},
        {R"({"patchZemraConfig": {"dns": {"nameserver": [1, "8.8.8.8"]}}})",
         "dns config values nameserver[0]:", "patchZemraConfig.dns.nameserver", R"(["8.8.8.8"])"},
        {R"({"patchZemraConfig": {"dns": {"fallback-filter": {"geoip": "", "geosite": ["a"]}}}})",
         "dns config values fallback-filter.geoip:", "patchZemraConfig.dns.fallback-filter.geosite",
         R"(["a"])"},
        {R"({"patchZemraConfig": {"tun": {"mtu": "1500"}, "mode": "global"}})",
         "tun config values mtu:", "patchZemraConfig.mode", R"("global")"},
        {R"({"patchZemraConfig": {"mode": "Global", "allow-lan": true}})",
         "config values patchZemraConfig.mode:", "patchZemraConfig.allow-lan", "true"},
        {R"({"patchZemraConfig": {"mixed-port": 70000, "allow-lan": true}})",
         "mixed-port 70000 reset to 7890", "patchZemraConfig.allow-lan", "true"},
    };
    for (const auto& test : kCases) {
        const Reading reading = read(test.stored);
        // `ElementsAre` with one matcher asks for exactly one warning: damage handled in a section
        // must not be reported again for the whole.
        EXPECT_THAT(reading.warnings, ElementsAre(HasSubstr(test.warning))) << test.stored;
        EXPECT_EQ(part(reading.settings, test.path), test.value) << test.stored;
    }
}

struct PreferencesFileTest : ::testing::Test {
    // Reads the folder anew at each call, so a second call shows what was saved and not what the
    // first object holds in memory.
    std::unique_ptr<PreferencesFile> open() {
        return PreferencesFile::open(Home::open(folder.path / "home").value()).value();
    }
    std::string stored() const { return folder.read("home/shared_preferences.json"); }

    testing::TemporaryFolder folder;
};

TEST_F(PreferencesFileTest, FollowsChangesOnceTheyRest) {
    // The edits come at 700, 1100, 1500, 1900 and 2300 ms of the virtual clock, and the file is
    // checked 400 ms after each. A saver that counted from the first edit instead of the latest
    // would be caught by one of the later checks.
    Runtime(0, Loop::Time::Virtual).run([](PreferencesFileTest* test) -> Task<> {
        auto file = test->open();
        // `file` stays in the outer frame, which awaits the race below, so the plain pointers
        // remain valid for as long as the inner coroutine runs.
        auto done = race(file->keep_saved(), [](auto* test, auto* file) -> Task<> {
            co_await sleep(700ms);
            const std::string first = test->stored();
            for (int i = 0; i < 5; ++i) {
                file->current.edit([&](Preferences& now) { now.last_node = std::to_string(i); });
                co_await sleep(400ms);
                EXPECT_EQ(test->stored(), first);
            }
            // Together with the last 400 ms this leaves 700 ms without an edit, as long as the
            // wait before `first` was taken.
            co_await sleep(300ms);
        }(test, file.get()));
        (void)co_await std::move(done);
        // Opened again from the disk: only the last of the five edits counts.
        EXPECT_EQ(test->open()->current->last_node, "4");
    }(this));
}

TEST_F(PreferencesFileTest, HidesPasswordsButReadsClearOnes) {
    // Two passwords in clear, a number where `last_node` wants a text, and a controller address
    // without a secret.
    folder.write("home/shared_preferences.json",
                 R"({"host_credential": "user:offen", "last_node": 7,
                     "config": {"networkProps": {"authentication": {"password": "geheim"}},
                                "patchZemraConfig": {"external-controller": "127.0.0.1:9090"}}})");
    Runtime().run([](PreferencesFileTest* test) -> Task<> {
        const auto file = test->open();
        EXPECT_EQ(file->current->host_credential, "user:offen");
        // The 7 is dropped alone; the credential beside it survives.
        EXPECT_EQ(file->current->last_node, std::nullopt);
        // The stored text has no secret, so this one was made on the way.
        EXPECT_EQ(file->current->settings.core.secret.size(), 32);
        EXPECT_TRUE(co_await file->save());
        const std::string& secret = file->current->settings.core.secret;
        for (const char* shown : {"offen", "geheim"})
            EXPECT_THAT(test->stored(), Not(HasSubstr(shown)));
        // Unlike the passwords, the secret is stored in clear, which is why the permissions of the
        // file are checked next.
        EXPECT_THAT(test->stored(), HasSubstr("\"secret\":\"" + secret));  // for its owner alone
        using std::filesystem::perms;
        const auto file_path = test->folder.path / "home/shared_preferences.json";
        EXPECT_EQ(std::filesystem::status(file_path).permissions(),
                  perms::owner_read | perms::owner_write);
        // Equal only if the sealed passwords open to the same texts and the secret is taken from
        // the file, not made anew.
        EXPECT_EQ(*test->open()->current, *file->current);
    }(this));
}

// A text cut off in the middle has no parts that could be dropped one by one. Opening has to fail,
// and it must not replace the file with defaults, so that the user can still mend it by hand.
TEST_F(PreferencesFileTest, LeavesWhatIsNoJsonToTheUser) {
    folder.write("home/shared_preferences.json", "{\"config\": {");
    Runtime().run([](PreferencesFileTest* test) -> Task<> {
        const auto opened = PreferencesFile::open(Home::open(test->folder.path / "home").value());
        EXPECT_FALSE(opened);
        EXPECT_THAT(test->stored(), StartsWith("{\"config"));
        co_return;
    }(this));
}

}  // namespace
}  // namespace torvale
