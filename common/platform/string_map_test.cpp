#include "platform/string_map.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "async/runtime.h"
#include "platform/testing.h"

namespace torvale {
namespace {

TEST(StringMap, KeepsItsTextsAndLimit) {
    const testing::TemporaryFolder folder;
    const auto home = *Home::open(folder.path);
    Runtime().run([](std::shared_ptr<Home> home) -> Task<> {
        const auto load = [&] { return *StringMap::load(home, "map.json", 10); };
        auto map = load();
        EXPECT_TRUE(co_await map->save());
        EXPECT_EQ(home->read("map.json").error().kind, ErrorKind::NotFound);  // nothing to save
        EXPECT_TRUE(map->set("key", "12345"));
        EXPECT_TRUE(map->set("key", "1234567"));
        EXPECT_FALSE(map->set("k2", "x"));
        EXPECT_TRUE(co_await map->save());
        EXPECT_EQ(home->read("map.json"), R"({"key":"1234567"})");

        // What a save could not write is written by the next.
        EXPECT_TRUE(map->set("key", "new"));
        EXPECT_TRUE(home->remove_file("map.json"));
        std::filesystem::create_directory(home->path() + "/map.json");
        EXPECT_FALSE(co_await map->save());
        EXPECT_TRUE(home->remove_tree("map.json"));
        EXPECT_TRUE(co_await map->save());
        EXPECT_EQ(*load()->get("key"), "new");

        // A file beyond the limit is read whole and can only shrink.
        EXPECT_TRUE(home->save("map.json", as_bytes(R"({"a":"0123456789","b":"1","b":"2"})")));
        map = load();
        EXPECT_EQ(*map->get("b"), "2");
        EXPECT_FALSE(map->set("b", "33"));
        EXPECT_TRUE(map->set("a", std::nullopt));
        EXPECT_TRUE(map->set("b", "33"));

        for (const char* damaged : {R"({"a":1})", R"({"a":"1"} x)", "[]", ""}) {
            EXPECT_TRUE(home->save("map.json", as_bytes(damaged)));
            EXPECT_EQ(load()->get("a"), nullptr) << damaged;
        }
    }(home));
}

}  // namespace
}  // namespace torvale
