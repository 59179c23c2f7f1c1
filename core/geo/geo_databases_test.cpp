/*
 * Runs the geo databases on files written into a temporary folder, to pin down which file is
 * picked, when a new one takes effect and what the errors say. Every test opens its own
 * GeoDatabases on that folder, then alternates between writing a file and asking for it. Answers
 * are read through the slot or the list held from before, so a replacement has to reach those who
 * already use the database. After a failed reload the tests expect the old answers.
 */
#include "geo/geo_databases.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "geo/sample_files.h"
#include "platform/testing.h"

namespace torvale {
namespace {

using Kind = GeoSiteDomain;

class GeoDatabasesTest : public ::testing::Test {
  protected:
    void write(const std::string& name, const std::string& content) {
        temporary.write(name, content);
    }
    static IpAddress address() { return IpAddress::parse("10.0.0.1").value(); }

    const testing::TemporaryFolder temporary;
    // Initialised from `temporary`, so it has to be declared after it.
    const std::string folder = temporary.path;
};

TEST_F(GeoDatabasesTest, FindsFilesByAnyOfTheirNames) {
    GeoDatabases geo(Home::open(folder).value());
    // With no file in the folder, the path still names one.
    EXPECT_EQ(geo.path(GeoKind::Country).text(), "geoip.ostradb");
    EXPECT_EQ(geo.require(GeoKind::GeoSite).error().text(),
              "can't find GeoSite.dat: " + folder + "/GeoSite.dat");
    // A directory with the right name counts as missing, not as unusable.
    std::filesystem::create_directory(folder + "/GeoSite.dat");
    EXPECT_TRUE(geo.require(GeoKind::GeoSite).error().find<GeoDatabaseFault>()->is_missing);
    // The name is found whatever its case, and the directory is passed over. An empty file will
    // do, since path() is about names.
    write("geosite.DAT", "");
    EXPECT_EQ(geo.path(GeoKind::GeoSite).text(), "geosite.DAT");
    write("geoip.db", "");
    // With two candidates there, this one wins over geoip.db, though it was written later.
    write("COUNTRY.mmdb", "");
    EXPECT_EQ(geo.path(GeoKind::Country).text(), "COUNTRY.mmdb");
}

TEST_F(GeoDatabasesTest, NewDatabasesTakeEffectAndBrokenOnesDont) {
    GeoDatabases geo(Home::open(folder).value());
    write("Country.mmdb", sample::mmdb({{"10.0.0.0/8", sample::country("CN")}}));
    ASSERT_TRUE(geo.require(GeoKind::Country));
    EXPECT_TRUE(geo.country().get()->find(address()).contains("cn"));

    // An open database satisfies require(), which therefore doesn't look at the new content:
    // lookups say "cn" until reload().
    write("Country.mmdb", sample::mmdb({{"10.0.0.0/8", sample::country("DE")}}));
    EXPECT_TRUE(geo.require(GeoKind::Country));
    EXPECT_TRUE(geo.country().get()->find(address()).contains("cn"));
    EXPECT_TRUE(geo.reload(GeoKind::Country));
    EXPECT_TRUE(geo.country().get()->find(address()).contains("de"));

    // The reload has noted the file as it is now, so there is nothing to follow. Of GeoSite
    // nothing is in use at all.
    EXPECT_FALSE(geo.follow_file(GeoKind::Country));
    EXPECT_FALSE(geo.follow_file(GeoKind::GeoSite));
    write("new", sample::mmdb({{"10.0.0.0/8", sample::country("FR")}}));
    // Renaming puts a different file under the old name, which follow_file() notices without a
    // reload being asked for.
    std::filesystem::rename(folder + "/new", folder + "/Country.mmdb");
    EXPECT_TRUE(geo.follow_file(GeoKind::Country));
    EXPECT_TRUE(geo.country().get()->find(address()).contains("fr"));
    write("Country.mmdb", sample::mmdb({{"10.0.0.0/8", sample::country("DE")}}));
    EXPECT_TRUE(geo.reload(GeoKind::Country));

    // The file exists but can't be used, so the fault isn't `is_missing`, and the "de" database
    // stays in its slot.
    write("Country.mmdb", "nonsense");
    Error error = geo.reload(GeoKind::Country).error();
    EXPECT_TRUE(error.text().starts_with("MMDB invalid: "));
    EXPECT_FALSE(error.find<GeoDatabaseFault>()->is_missing);
    EXPECT_TRUE(geo.country().get()->find(address()).contains("de"));
}

TEST_F(GeoDatabasesTest, DomainListsFollowTheirFile) {
    // "other" comes first, so reading "cn" means stepping over a list. The mixed case of values
    // and attributes must not matter.
    auto file = [](const std::string& domain) {
        return sample::geosite({{"other", {}},
                                {"CN",
                                 {{Kind::Domain, domain, {}},
                                  {Kind::Full, "Full.example", {"Ads", "video"}},
                                  {Kind::Keyword, "KeyWord", {}},
                                  {Kind::Regex, "^r[0-9]+\\.", {"ads"}}}}});
    };
    write("GeoSite.dat", file("old.example"));
    GeoDatabases geo(Home::open(folder).value());
    auto list = geo.geosite("cn").value();
    // Both spellings give the same object, not just equal lists.
    EXPECT_EQ(geo.geosite("CN").value(), list);
    // Two names for the Domain line, then one each for Full, Keyword and Regex.
    for (std::string_view name :
         {"old.example", "a.old.example", "full.example", "akeywords", "r1.a"})
        EXPECT_TRUE(list->matches(name)) << name;
    EXPECT_FALSE(list->matches("a.full.example"));

    // The empty piece between the two @ is skipped, which leaves "ads" and "video". Only
    // Full.example has both, so the negated list matches r1.a, whose line has "ads" alone.
    auto ads = geo.geosite("!cn@ADS@@video").value();
    EXPECT_FALSE(ads->matches("full.example"));
    EXPECT_TRUE(ads->matches("r1.a"));
    // An empty name matches nothing, not even a negated list.
    EXPECT_FALSE(ads->matches(""));

    write("GeoSite.dat", file("new.example"));
    EXPECT_TRUE(geo.reload(GeoKind::GeoSite));
    // `list` was obtained before the reload and now answers from the new file.
    EXPECT_TRUE(list->matches("new.example"));
    EXPECT_FALSE(list->matches("old.example"));
    EXPECT_FALSE(geo.follow_file(GeoKind::GeoSite));
    write("GeoSite.dat", file("newest.example"));
    EXPECT_TRUE(geo.follow_file(GeoKind::GeoSite));
    EXPECT_TRUE(list->matches("newest.example"));
    write("GeoSite.dat", file("new.example"));
    EXPECT_TRUE(geo.reload(GeoKind::GeoSite));

    auto other = geo.geosite("other").value();
    // "cn" could be built from this file but "other" is in use and lacking, so neither changes.
    // Below it is "cn" that is lacking, and the message is worded differently.
    write("GeoSite.dat", sample::geosite({{"cn", {}}}));
    EXPECT_EQ(geo.reload(GeoKind::GeoSite).error().text(),
              "failed to decode geodata file: GeoSite.dat, base error: code not found");
    EXPECT_TRUE(list->matches("new.example"));
    write("GeoSite.dat", sample::geosite({{"other", {}}}));
    EXPECT_EQ(geo.reload(GeoKind::GeoSite).error().text(), "GeoSite.dat invalid: code not found");

    // Nobody uses the list with the line that can't be read.
    list.reset();
    ads.reset();
    // A pattern is compiled when a list that takes its line is built. Only "other" is still held,
    // so the bad one is never reached.
    write("GeoSite.dat", sample::geosite({{"cn", {{Kind::Regex, "(", {}}}}, {"other", {}}}));
    EXPECT_TRUE(geo.reload(GeoKind::GeoSite));
}

TEST_F(GeoDatabasesTest, SaysWhatIsWrongWithALists) {
    GeoDatabases geo(Home::open(folder).value());
    // Cuts off the front that decoding errors share, to keep the expectations short; other errors
    // come back whole.
    auto error = [&](std::string_view list) {
        auto found = geo.geosite(list);
        std::string text = found ? "none" : found.error().text();
        std::string front =
            "failed to decode geodata file: " + folder + "/GeoSite.dat, base error: ";
        return text.starts_with(front) ? text.substr(front.size()) : text;
    };
    // Faults in the first record, in the second after a good one, and in the kind, where 4 is one
    // past Full.
    write("GeoSite.dat", sample::geosite({{"a", {{Kind::Full, "b..c", {}}}},
                                          {"b", {{Kind::Full, "b", {}}, {Kind::Regex, "(", {}}}},
                                          {"c", {{4, "b", {}}}}}));
    EXPECT_EQ(error("!"), "country code could not be empty");
    // The message quotes the rule without its "!".
    EXPECT_EQ(error("!@ads"), "empty listname in rule: @ads");
    EXPECT_EQ(error("a"), "a record 1: invalid Full: invalid domain b..c: label 2 is empty");
    EXPECT_EQ(error("b"), "b record 2: invalid Regex: syntax error");
    EXPECT_EQ(error("c"), "unsupported domain type 4");
    EXPECT_EQ(error("d"), "code not found");

    constexpr std::string_view kInvalid = "invalid geodata file";
    constexpr std::string_view kCut = "failed to read expected length of bytes";
    // A length that stops early is reported as cut, one that goes on for ten bytes without an end
    // as too long.
    const std::pair<std::string, std::string_view> files[] = {
        {"\x0B", kInvalid},
        {"\x0A\x05\x0A\x01", kInvalid},      // longer than the file
        {"\x0A\x02\x12\x01", kInvalid},      // no code first
        {"\x0A\x03\x0A\x05\x61", kInvalid},  // a code longer than its list
        {"\x0A\x80", kCut},
        {"\x0A" + std::string(10, '\x80'), "invalid geodata varint length"},
        {"\x0A\x05\x0A\x01\x61\x12\x01", kInvalid},
    };
    // The same list is asked for each time, and the errors differ, so a failed attempt is not
    // remembered.
    for (const auto& [content, expected] : files) {
        write("GeoSite.dat", content);
        EXPECT_EQ(error("a"), expected) << ::testing::PrintToString(content);
    }
}

}  // namespace
}  // namespace torvale
