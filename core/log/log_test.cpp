#include "log/log.h"

#include <gtest/gtest.h>

#include <string>

namespace torvale {
namespace {

std::string lines;

TEST(Log, FormatsOnlyWhatIsWanted) {
    log_error("nobody listens");
    Log::write_to(
        [](LogLevel level, std::string_view text) {
            lines += std::string(word_of(level)) + " " + std::string(text) + "\n";
        },
        LogLevel::Warning);
    log_info("too low");
    log_warning("[DNS] resolve {} error={}", "a.example", 7);
    Log::write_to(nullptr, LogLevel::Silent);
    log_error("nobody listens any more");
    EXPECT_EQ(lines, "warning [DNS] resolve a.example error=7\n");
}

}  // namespace
}  // namespace torvale
