#include "base/slot.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

namespace torvale {
namespace {

TEST(Slot, IsReadWhileOthersReplaceTheValue) {
    Slot<std::vector<int>> slot;
    EXPECT_EQ(slot.get(), nullptr);
    std::vector<std::thread> writers;
    for (int writer = 1; writer <= 2; ++writer)
        writers.emplace_back([&slot, writer] {
            for (int i = 0; i < 2000; ++i)
                slot.replace(std::make_shared<const std::vector<int>>(100, writer));
        });
    for (int i = 0; i < 20'000; ++i)
        if (const std::vector<int>* value = slot.get()) ASSERT_EQ(value->front(), value->back());
    for (std::thread& writer : writers)
        writer.join();
    EXPECT_TRUE(slot.is_set());
    slot.replace(nullptr);
    EXPECT_FALSE(slot.is_set());
    EXPECT_EQ(slot.get(), nullptr);
}

}  // namespace
}  // namespace torvale
