/*
 * Checks lookups from end to end: the sample builders write a database in memory, and the country
 * and ASN classes open it and look addresses up. The cases cover the edges of networks, the record
 * sizes, the forms of records, and values that are damaged or huge. The lambdas return strings of
 * their own, since what find() gives points into the database.
 */
#include "geo/mmdb.h"

#include <gtest/gtest.h>

#include "geo/ip_databases.h"
#include "geo/sample_files.h"

namespace torvale {
namespace {

IpAddress ip(std::string_view text) {
    return IpAddress::parse(text).value();
}

TEST(Mmdb, FindsNetworksInEveryRecordSize) {
    for (int record_size : {24, 28, 32}) {
        // The default type is read as a record, which is why "CN" comes back as "cn".
        std::string file = sample::mmdb({{"10.0.0.0/8", sample::country("CN")},
                                         {"192.0.2.0/25", sample::country("DE")},
                                         {"2001:db8::/33", sample::country("JP")}},
                                        {.record_size = record_size});
        CountryDatabase database = CountryDatabase::open(file).value();
        auto code = [&](std::string_view address) {
            auto codes = database.find(ip(address)).codes();
            return codes.empty() ? "" : codes[0];
        };
        EXPECT_EQ(code("10.255.0.1"), "cn");
        EXPECT_EQ(code("11.0.0.1"), "");
        // A /25 ends at .127, so these two addresses part at the last bit of the prefix.
        EXPECT_EQ(code("192.0.2.127"), "de");
        EXPECT_EQ(code("192.0.2.128"), "");
        EXPECT_EQ(code("2001:db8::1"), "jp");
        EXPECT_EQ(code("::ffff:10.0.0.1"), "cn");
    }
}

TEST(Mmdb, ReadsEveryFormOfCountryAndAsn) {
    auto countries = [](std::string type, std::string value) {
        std::string file = sample::mmdb({{"10.0.0.0/8", std::move(value)}}, {std::move(type), 4});
        return CountryDatabase::open(file).value().find(ip("10.0.0.1")).codes();
    };
    using Codes = std::vector<std::string>;
    // The type differs from "Ostra-geoip0" in the case of its first letter, so this goes through
    // the record form.
    EXPECT_EQ(countries("ostra-geoip0", sample::country("CN")), Codes{"cn"});
    EXPECT_EQ(countries("plov-geoip", sample::text("Cn")), Codes{"Cn"});
    const std::string written = sample::mmdb({{"10.0.0.0/8", sample::text("Cn")}}, {"plov-geoip"});
    const auto database = CountryDatabase::open(written).value();
    EXPECT_FALSE(database.find(ip("10.0.0.1")).contains("cn"));
    EXPECT_TRUE(database.find(ip("10.0.0.1")).contains_in_any_case("cn"));
    EXPECT_EQ(countries("Ostra-geoip0", sample::array({sample::text("cn"), sample::text("hk")})),
              (Codes{"cn", "hk"}));
    // Here the country is a text instead of a map, so it has no iso_code.
    EXPECT_EQ(countries("x", sample::map({{"country", sample::text("CN")}})), Codes());
    std::string twice =
        sample::map({{"iso_code", sample::text("CN")}, {"iso_code", sample::text("CN")}});
    EXPECT_EQ(countries("x", sample::map({{"country", twice}})), Codes());

    auto asn = [](std::string type, std::string value) {
        std::string file = sample::mmdb({{"10.0.0.0/8", std::move(value)}}, {std::move(type), 4});
        auto database = AsnDatabase::open(file).value();
        auto found = database.find(ip("10.0.0.1"));
        // The database has IP version 4, so an IPv6 address finds nothing in it.
        EXPECT_FALSE(database.find(ip("::1")));
        return found ? found->text() : "none";
    };
    std::string lite = sample::map({{"autonomous_system_number", sample::number(64500)},
                                    {"autonomous_system_organization", sample::text("A B")}});
    EXPECT_EQ(asn("GeoLite2-ASN", lite), "64500 A B");
    EXPECT_EQ(asn("GeoLite2-ASN-x", lite), "none");
    EXPECT_EQ(asn("ipinfo generic_asn_free.mmdb",
                  sample::map({{"asn", sample::text("AS64500")}, {"name", sample::text("A")}})),
              "64500 A");
}

TEST(Mmdb, SurvivesHostileValues) {
    auto codes = [](const std::string& value) {
        std::string file = sample::mmdb({{"10.0.0.0/8", value}}, {"x", 4});
        return CountryDatabase::open(file).value().find(ip("10.0.0.1")).codes();
    };
    // A key's value to be skipped: a million arrays in each other, and a map of 16 million members.
    std::string nested;
    // Each turn adds an array whose only element is the next one. The search for "country" has to
    // skip them all, runs out of its budget of 65536 values and returns nothing.
    for (int i = 0; i < 1'000'000; i++)
        nested += sample::value(11, 1);
    EXPECT_TRUE(codes(sample::map({{"a", nested + sample::text("b")}})).empty());
    // Reads as a map of 0xFFFFFF + 65821 = 16843036 members, of which not even the first key is
    // there.
    EXPECT_TRUE(codes("\xFF\xFF\xFF\xFF").empty());
    // It leads to place 0, where it lies itself. The length is given because the literal would
    // otherwise end at its zero byte.
    EXPECT_TRUE(codes(std::string("\x20\x00", 2)).empty());  // a pointer to itself

    // In turn: no mark, no metadata behind it, and a map without members.
    for (std::string_view file : {"", "\xAB\xCD\xEFMaxMind.com", "\xAB\xCD\xEFMaxMind.com\xE0"})
        EXPECT_FALSE(Mmdb::open(std::string(file)));
    std::string cut = sample::mmdb({{"10.0.0.0/8", sample::country("CN")}});
    EXPECT_FALSE(Mmdb::open(cut.substr(700)));  // fewer nodes than the metadata says
}

}  // namespace
}  // namespace torvale
