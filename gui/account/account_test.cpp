/*
 * Checks the parts around signing in that need no service: which links may hand over a ticket,
 * what the forms reject, how a puzzle is read, and how a pointer track is thinned. The cases call
 * the functions directly and share no state.
 */
#include <gtest/gtest.h>

#include "account/explain.h"
#include "account/puzzle.h"
#include "account/site.h"
#include "json/json.h"

namespace torvale {
namespace {

TEST(Site, TakesTicketsToItsOwnDoorAlone) {
    const std::string web = "https://example.com/site";
    // Host case and the default port 443 make no difference. Each link below departs from this
    // form in some respect, such as the scheme, port, host, path, user part, query or fragment.
    EXPECT_TRUE(is_handoff("https://EXAMPLE.com:443/site/zh/app/handoff#ticket=x", web));
    for (const char* other : {"https://example.com/site/app/handoff#ticket=x",
                              "https://example.com/zh/app/handoff#ticket=x",
                              "http://example.com/site/zh/app/handoff#ticket=x",
                              "https://example.com:8/site/zh/app/handoff#ticket=x",
                              "https://example.com.evil/site/zh/app/handoff#ticket=x",
                              "https://me@example.com/site/zh/app/handoff#ticket=x",
                              "https://example.com/site/zh/app/handoff?a#ticket=x",
                              "https://example.com/site/zh/app/handoff#x", "javascript:x", ""})
        EXPECT_FALSE(is_handoff(other, web)) << other;
}

TEST(Forms, KnowWhatCannotBeRight) {
    for (const char* good : {"a@b.c", " a.b+c@d.e.f ", "名@b.c"})
        EXPECT_EQ(find_email_error(good), "") << good;
    for (const char* bad : {"", "a", "a@b", "@b.c", "a@.c", "a@b.", "a b@c.d", "a@b@c.d"})
        EXPECT_NE(find_email_error(bad), "") << bad;
    // 250 letters and the 5 characters of the domain part make 255, so the length alone is at
    // fault.
    EXPECT_NE(find_email_error(std::string(250, 'a') + "@b.cc"), "");
    EXPECT_EQ(find_password_error("密码密码密码密码"), "");
    // Four code points, but eight UTF-16 units, which is why this passes where seven digits fail.
    EXPECT_EQ(find_password_error("😀😀😀😀"), "");  // as the service counts
    EXPECT_NE(find_password_error("1234567"), "");
    EXPECT_NE(find_password_error(std::string(73, 'x')), "");
    EXPECT_EQ(find_code_error(" 012345 "), "");
    EXPECT_NE(find_code_error("12345"), "");
    EXPECT_NE(find_code_error("12345x"), "");
}

TEST(Puzzle, IsReadWithCare) {
    const auto read = [](std::string_view name, std::string_view value) {
        std::map<std::string, std::string, std::less<>> members = {
            {"captcha_id", "\"x\""},
            {"background", "\"data:image/png;base64,AAAA\""},
            {"piece", "\"data:image/jpeg;base64,AAAA\""},
            {"width", "300"},
            {"height", "150"},
            {"piece_width", "50"},
            {"piece_height", "50"},
            {"piece_y", "7"}};
        // Replaces one member of a valid puzzle, so a refusal can be traced to that member. The
        // first check below puts in the value already there and shows that the rest is accepted.
        members[std::string(name)] = value;
        std::string text;
        for (const auto& [key, member] : members)
            text += (text.empty() ? "{\"" : ",\"") + key + "\":" + member;
        return Puzzle::read(json::read<json::Value>(text + "}").value()).has_value();
    };
    EXPECT_TRUE(read("width", "300"));
    // As wide as the piece, which leaves it no room to move.
    EXPECT_FALSE(read("width", "50"));
    EXPECT_FALSE(read("width", "2001"));
    EXPECT_FALSE(read("width", "300.5"));
    EXPECT_FALSE(read("height", "-1"));
    EXPECT_FALSE(read("captcha_id", "5"));
    EXPECT_FALSE(read("piece", "\"data:image/gif;base64,AAAA\""));
    // A single base64 character can't encode a byte.
    EXPECT_FALSE(read("piece", "\"data:image/png;base64,A\""));
}

TEST(PuzzleTrack, StaysShort) {
    PuzzleTrack track;
    track.begin(0, 10);
    // 10,000 moves, one per millisecond, must still leave 200 points.
    for (int i = 1; i <= 10'000; ++i)
        track.move(i / 100.0, 10 + i / 1000.0);  // each millisecond
    EXPECT_EQ(track.points().size(), 200);
    track.end(99.6, 21);
    EXPECT_EQ(track.points().size(), 201);
    // 99.6 is rounded to 100, and the time runs from begin(): 21 less 10 seconds is 11,000
    // milliseconds.
    EXPECT_EQ(track.points().back().x, 100);
    EXPECT_EQ(track.points().back().time, 11'000);
}

}  // namespace
}  // namespace torvale
