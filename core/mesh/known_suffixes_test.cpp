#include "mesh/known_suffixes.h"

#include <gtest/gtest.h>

#include "async/runtime.h"
#include "platform/testing.h"

namespace torvale::mesh {
namespace {

using Suffixes = std::vector<std::string>;

TEST(KnownSuffixes, OutliveTheProgram) {
    const testing::TemporaryFolder folder;
    const KnownSuffixes::File file{*Home::open(folder.path), "tailscale/torvale-suffixes.json"};
    EXPECT_EQ(KnownSuffixes::load(file)->list(), Suffixes());

    const auto replace = [&](std::vector<Suffixes> lists) {
        Runtime().run([](KnownSuffixes::File place, std::vector<Suffixes> all) -> Task<> {
            const auto tracker = std::make_shared<TaskTracker>();
            const TaskScope scope(Loop::here(), tracker, Token());
            const auto known = KnownSuffixes::load(place);
            for (const Suffixes& list : all)
                known->replace(list, scope);
            co_await tracker->close_and_wait();
        }(file, std::move(lists)));
    };
    replace({{"old.example"}, {"a.example", "b\n\"c"}});
    EXPECT_EQ(folder.read("tailscale/torvale-suffixes.json"), R"(["a.example","b\n\"c"])");
    EXPECT_EQ(KnownSuffixes::load(file)->list(), (Suffixes{"a.example", "b\n\"c"}));
    replace({{}});
    EXPECT_FALSE(std::filesystem::exists(folder.path / "tailscale/torvale-suffixes.json"));

    // What is damaged counts as nothing, and doesn't stay.
    for (const std::string& damaged :
         {std::string("{}"), std::string(R"(["a",])"), "[\"" + std::string(254, 'a') + "\"]"}) {
        folder.write("tailscale/torvale-suffixes.json", damaged);
        EXPECT_EQ(KnownSuffixes::load(file)->list(), Suffixes()) << damaged;
    }
    replace({{}});
    EXPECT_FALSE(std::filesystem::exists(folder.path / "tailscale/torvale-suffixes.json"));
}

}  // namespace
}  // namespace torvale::mesh
