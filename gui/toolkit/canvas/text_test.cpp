/*
 * Tests how text is shaped, measured, cut and broken, and how paragraphs set it in rows. Many
 * checks compare two results with each other, so that few measures of the fonts are written down.
 * Emoji sequences and Hebrew recur because one visible character can take many bytes there, and
 * because the order on the row differs from that in the text.
 */
#include "toolkit/canvas/text.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

#include "platform/testing.h"
#include "toolkit/canvas/breaks.h"
#include "toolkit/canvas/line.h"
#include "toolkit/canvas/paragraph.h"

namespace torvale {
namespace {

constexpr TextStyle kStyle{20, 24};

TEST(Text, JoinsEmojiAndFlagsToOneColouredPicture) {
    const double one = line_of("👩", kStyle).width;
    // A family held together by joiners, a flag of two letters, a hand with a skin tone and a
    // heart with a variation selector: each has to be as wide as a single emoji.
    for (const char* text : {"👨‍👩‍👧", "🇩🇪", "👍🏽", "❤️"}) {
        const Line& line = line_of(text, kStyle);
        EXPECT_DOUBLE_EQ(line.width, one) << text;
        EXPECT_TRUE(line.ink.isEmpty() && line.emoji.size() > 0) << text;
    }
}

TEST(Text, FindsLettersThatTheFirstFontLacks) {
    // Two characters, each as wide as the size, 20.
    EXPECT_EQ(text_width("汉字", kStyle), 40);
    EXPECT_FALSE(line_of("שלום", kStyle).ink.isEmpty());
}

TEST(Text, ShowsNoControlCharacters) {
    EXPECT_EQ(text_width("I\tI", kStyle), text_width("I I", kStyle));
    // Escape and carriage return turn into word joiners, which take no room.
    EXPECT_EQ(text_width("\x1BII\r", kStyle), text_width("II", kStyle));
    EXPECT_TRUE(line_of("\t\r", kStyle).ink.isEmpty());
}

TEST(Text, TakesTheFontThatIsWantedAndTheOwnOnesForTheRest) {
    const TextStyle own = kStyle.strong(400);
    TextStyle wanted = own;
    wanted.family = find_font_family("dejavu sans");
    ASSERT_TRUE(wanted.family);
    // A different width shows that the machine's font was really used, and the next line that its
    // weight counts too.
    EXPECT_NE(text_width("Text", wanted), text_width("Text", own));
    EXPECT_NE(text_width("Text", wanted), text_width("Text", wanted.strong(700)));
    // These characters come from the program's fonts in both cases, so the widths agree.
    EXPECT_EQ(text_width("汉字", wanted), text_width("汉字", own));
    EXPECT_FALSE(find_font_family("No Such Font"));
    EXPECT_FALSE(find_font_family(""));
}

// A family that the machine knows, but whose file has gone bad since.
TEST(Text, CanDoWithoutABrokenFont) {
    const testing::TemporaryFolder folder;
    const std::string file = folder.path / "font.ttf";
    const auto own = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "fonts";
    std::filesystem::copy_file(own / "Twemoji.ttf", file);
    const std::string here = folder.path.string();
    folder.write("fonts.conf", "<fontconfig><dir>" + here + "</dir><cachedir>" + here +
                                   "/cache</cachedir></fontconfig>");
    // Has to be set before the family is looked up, so that fontconfig finds the copy in this
    // folder.
    setenv("FONTCONFIG_FILE", (here + "/fonts.conf").c_str(), 1);
    TextStyle wanted = kStyle;
    wanted.family = find_font_family("Twemoji Mozilla");
    ASSERT_TRUE(wanted.family);
    // Spoilt only after the family was found, so the failure comes when the font is read.
    folder.write("font.ttf", std::string("\0\1\0\0\0\xFF", 6) + std::string(5000, '\xFF'));
    EXPECT_EQ(text_width("Text 1", wanted), text_width("Text 1", kStyle));
    std::filesystem::remove(file);
    // Another weight is another key among the remembered lines, so the text is shaped again, now
    // with the file gone.
    EXPECT_EQ(text_width("Text 1", wanted.strong()), text_width("Text 1", kStyle.strong()));
    unsetenv("FONTCONFIG_FILE");
}

TEST(Text, RunsLeftwardWhereTheScriptDoes) {
    // The first point of the ink belongs to the leftmost glyph, as rows are filled from the left.
    const auto start = [](const char* text) { return line_of(text, kStyle).ink.elementAt(0); };
    EXPECT_EQ(start("אב"), start("ב"));
    EXPECT_EQ(start("A אב"), start("A"));
}

TEST(Text, CutsBetweenVisibleCharacters) {
    const double family = line_of("👨‍👩‍👧", kStyle).width,
                 dots = line_of("…", kStyle).width;
    // Room for two and a half families and the dots: the half is left out, not drawn in part.
    const Line& line = line_within(
        family * 2.5 + dots,
        "👨‍👩‍👧👨‍👩‍👧👨‍👩‍👧👨‍👩‍👧", kStyle);
    EXPECT_DOUBLE_EQ(line.width, family * 2 + dots);
    // The same address: a line that fits is handed on and not set again.
    EXPECT_EQ(&line_within(1000, "short", kStyle), &line_of("short", kStyle));
    // Where not even one letter fits, the dots stand alone, though they are wider than asked for.
    EXPECT_DOUBLE_EQ(line_within(1, "long", kStyle).width, dots);
}

TEST(Text, KeepsTabularFiguresInTheirColumns) {
    EXPECT_NE(text_width("111", kStyle), text_width("888", kStyle));
    EXPECT_EQ(text_width("111", kStyle.figures()), text_width("888", kStyle.figures()));
}

TEST(Breaks, LieBetweenVisibleCharactersAndWords) {
    const std::string text = "a👨‍👩‍👧 é🇩🇪🇫🇷, Straße";
    std::vector<size_t> forth{0}, back{text.size()};
    while (forth.back() < text.size())
        forth.push_back(next_character(text, forth.back()));
    while (back.back() > 0)
        back.push_back(previous_character(text, back.back()));
    std::ranges::reverse(back);
    // 14 visible characters have 15 stops, both ends included. The two flags side by side count as
    // two.
    EXPECT_EQ(forth.size(), 15);
    EXPECT_EQ(forth, back);

    const std::string words = "one, two.";
    EXPECT_EQ(next_word(words, 0), 3);
    // From the end of a word, the comma and the space are skipped up to the end of the next word.
    EXPECT_EQ(next_word(words, 3), 8);
    EXPECT_EQ(next_word(words, 8), 9);
    EXPECT_EQ(previous_word(words, 9), 5);
    EXPECT_EQ(previous_word(words, 5), 0);
    EXPECT_EQ(word_at(words, 6), std::pair(size_t(5), size_t(8)));
    // Places are bytes: the two Chinese characters take 0 to 6, the space 6, the letter 7.
    EXPECT_EQ(word_at("汉字 x", 7), std::pair(size_t(7), size_t(8)));
}

std::vector<std::string> rows_of(const Paragraph& paragraph, const std::string& text) {
    std::vector<std::string> rows;
    // Starts in the middle of the first row, 24 high. Points far to the left and right of a row
    // give its first and last place.
    for (double y = 12; y < paragraph.size().height; y += 24)
        rows.push_back(
            text.substr(paragraph.at({-1, y}), paragraph.at({1e6, y}) - paragraph.at({-1, y})));
    return rows;
}

TEST(Paragraph, BreaksWhereALineMayEnd) {
    const double width = text_width("one two", kStyle);
    const auto rows = [&](const std::string& text) {
        return rows_of(Paragraph({{text, kStyle}}, {.width = width}), text);
    };
    using Rows = std::vector<std::string>;
    EXPECT_EQ(rows("one two three\n\nfour"), (Rows{"one two", "three", "", "four"}));
    // Chinese may break between any two characters, so each row takes as many as fit.
    EXPECT_EQ(rows("汉字汉字"), (Rows{"汉字汉", "字"}));
    EXPECT_EQ(rows(""), Rows{""});
    EXPECT_EQ(rows("mmmmmmm"), (Rows{"mmmm", "mmm"}));  // where it must
}

TEST(Paragraph, EndsItsLastLineWithDots) {
    const std::string text = "one two three";
    const double width = text_width("one two", kStyle);
    const Paragraph cut({{text, kStyle}}, {.width = width, .lines = 1});
    EXPECT_TRUE(cut.is_cut() && cut.size().height == 24 && cut.size().width <= width);
    EXPECT_FALSE(Paragraph({{text, kStyle}}, {.width = width, .lines = 2}).is_cut());
    // No width is given, so the line break alone makes the second line that is cut.
    EXPECT_TRUE(Paragraph({{"one\ntwo", kStyle}}, {.lines = 1}).is_cut());
}

// Each place is found where its caret stands, whatever the direction and the styles are.
TEST(Paragraph, FindsThePlaceOfEachCaret) {
    const std::string text = "a שלום b 👨‍👩‍👧";
    // The Hebrew word is split between two styles, and the row takes the height of the taller one.
    const Paragraph paragraph({{"a ש", kStyle}, {"לום b 👨‍👩‍👧", {30, 40, 600}}});
    EXPECT_EQ(paragraph.size().height, 40);
    // Bytes: the word lies from 2 to 10, two for each letter. Its ends, where the direction turns,
    // are not among these places.
    for (size_t place : {size_t(0), size_t(1), size_t(4), size_t(6), size_t(8), text.size()}) {
        const Rect caret = paragraph.caret(place);
        EXPECT_EQ(paragraph.at(caret.center()), place);
    }
    const auto hebrew = paragraph.areas(2, 10);
    // One area, though the word has two styles.
    ASSERT_EQ(hebrew.size(), 1);
    // After its first letter, the caret stands one letter's width left of the word's right edge.
    EXPECT_NEAR(paragraph.caret(2 + 2).x, hebrew[0].right() - text_width("ש", kStyle), 1);

    const Paragraph leftward({{"שלום", kStyle}}, {.least_width = 300});
    // Leftward text begins at the right edge of the least width.
    EXPECT_DOUBLE_EQ(leftward.caret(0).x, 300);
}

TEST(Paragraph, IsTheSameWhenItsLinesWereKnown) {
    const auto spans = [](std::string text) {
        return std::vector<Span>{{std::move(text), kStyle}};
    };
    const TextRoom room{.width = text_width("one two", kStyle)};
    Paragraph paragraph(spans(""), room);
    for (const std::string text :
         {"one two three\nfour\n\nfive", "one two three\nsix\nfour\n\nfive",
          "two three\nfour\n\nfive", "four\nfive\n", "אב\nfour\nfive\n"}) {
        // Each paragraph is built with the one before at hand, and has to equal one built from
        // nothing. The texts gain a line, lose words and lines, end in an empty line and begin
        // with a leftward one.
        paragraph = Paragraph(spans(text), room, paragraph);
        const Paragraph anew(spans(text), room);
        EXPECT_EQ(paragraph.size(), anew.size()) << text;
        for (size_t at = 0; at <= text.size(); ++at)
            EXPECT_EQ(paragraph.caret(at), anew.caret(at)) << text << at;
        EXPECT_EQ(paragraph.areas(0, text.size()), anew.areas(0, text.size())) << text;
    }
}

}  // namespace
}  // namespace torvale
