#include "dns/message.h"

#include <gmock/gmock.h>

#include "dns/record_data.h"
#include "dns/testing.h"

namespace torvale::dns {
namespace {

using namespace testing;

TEST(DnsName, TextAndWire) {
    const std::string label(63, 'a');
    const std::string longest = label + "." + label + "." + label + "." + label.substr(2);
    for (const std::string& text : {std::string("www.Example.org"), std::string("a\\.b.c"),
                                    std::string("\\000\\255.x"), longest})
        EXPECT_EQ(Name::parse(text).value().text(), text);
    EXPECT_EQ(Name::parse("a.b.").value().text(), "a.b");
    EXPECT_EQ(Name::parse(".").value(), Name());
    EXPECT_EQ(Name::parse("Bücher.org").value().text(), "xn--bcher-kva.org");
    EXPECT_EQ(Name::parse("EXAMPLE.org"), Name::parse("example.ORG."));
    for (const std::string& text : {std::string("a..b"), std::string(".a"), label + "a.b",
                                    longest + "a", std::string("a\\"), std::string("a\\999")})
        EXPECT_FALSE(Name::parse(text)) << text;
}

TEST(DnsMessage, AsksForNoNameThatIsWrittenAsAnother) {
    for (const char* host : {"a.test", "a.test.", "a\\.b.test", "a\\.b.test.", "a\\000.test"})
        EXPECT_TRUE(make_query(host, Type::A)) << host;
    for (const char* host : {"b\\108ocked.test", "\\blocked.test", "blocked\\046test"})
        EXPECT_FALSE(make_query(host, Type::A)) << host;
}

TEST(DnsMessage, LeavesOutWholeRecordsWhereRoomEnds) {
    Message message = respond_empty(query_for("example.org"));
    for (int i = 0; i < 60; ++i)
        message.answers.push_back(address("example.org", "1.2.3.4", 60));
    const auto whole = encode(message);
    EXPECT_EQ(whole.size(), kHeaderSize + 17 + 60 * 16u);  // names of two bytes
    EXPECT_EQ(decode(whole).value(), message);

    const Message cut = decode(encode(message, 512)).value();
    EXPECT_TRUE(cut.truncated);
    EXPECT_EQ(cut.answers.size(), (512 - kHeaderSize - 17) / 16);

    message.edns = Edns{.options = std::vector<uint8_t>(600)};
    const Message plain = decode(encode(message, 512)).value();
    EXPECT_TRUE(plain.truncated);
    EXPECT_TRUE(plain.edns && plain.edns->options.empty());
    EXPECT_LE(encode(message, 512).size(), 512u);
}

TEST(DnsMessage, RefusesDamagedBytes) {
    const auto whole = encode(query_for("example.org"));
    for (size_t size = 0; size < whole.size(); ++size)
        EXPECT_FALSE(decode(Bytes(whole).first(size))) << size;
    auto claims_more = whole;
    claims_more[4] = 0xFF;
    EXPECT_EQ(decode(claims_more).error().text(), "dns question count exceeds message length");
    auto points_to_itself = whole;
    points_to_itself[kHeaderSize] = 0xC0;
    points_to_itself[kHeaderSize + 1] = kHeaderSize;
    EXPECT_FALSE(decode(points_to_itself));
}

TEST(DnsRecord, RemovesAddressHints) {
    Record record{.type = Type::Https, .data = {0, 1, 0, 0, 1, 0, 3, 2, 'h', '2', 0, 4,
                                                0, 4, 1, 2, 3, 4, 0, 5, 0,   1,   9}};
    EXPECT_EQ(data_text(record), R"(1 . alpn="h2" ipv4hint=1.2.3.4 ech=CQ==)");
    remove_service_parameters(record, {{ServiceKey::Ipv4Hint}});
    EXPECT_EQ(data_text(record), R"(1 . alpn="h2" ech=CQ==)");
    EXPECT_EQ(service_parameter(record, ServiceKey::Ech).value()[0], 9);
}

}  // namespace
}  // namespace torvale::dns
