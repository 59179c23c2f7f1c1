/*
 * Pins down how texts become values and values become texts, using small records whose describe()
 * methods cover required, optional, constant and left-out-when-empty members. Accepted input is
 * checked by writing it back or looking into the value, refused input by its message or by the
 * bare refusal. Further tests hold the nesting limit, the exactness of numbers, the measured size
 * and the reading time of large objects.
 */
#include "json/json.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "base/thread_time.h"
#include "json/value.h"

namespace torvale::json {
namespace {

using testing::HasSubstr;

enum class Mode { Rule, Global, Direct };
// read_word() gives back an index into such a list, so the words must keep the order of the
// enumerators: "direct" is at 2, the value of Mode::Direct.
constexpr std::array<std::string_view, 3> words(Mode) {
    return {"rule", "global", "direct"};
}

struct Device {
    bool enable = false;
    std::optional<std::string> name;
    std::vector<std::string> routes;

    void describe(Record& record) {
        record("enable", enable);
        record("name", name);
        record.unless_empty("routes", routes);
    }
};

struct Patch {
    std::optional<Device> tun;
    std::optional<Mode> mode;
    uint16_t port = 0;
    std::optional<int64_t> interval;
    std::map<std::string, std::string> urls;
    std::optional<uint32_t> off;
    std::optional<Raw> overlay;

    void describe(Record& record) {
        record("tun", tun);
        record("mode", mode);
        record.unless_empty("port", port);
        record("interval", interval);
        record.unless_empty("urls", urls);
        record("off", off);
        record("overlay", overlay);
    }
};

std::string error_of(std::string_view text) {
    auto patch = read<Patch>(text);
    return patch ? "" : patch.error().text();
}

TEST(Json, ReadsAndWritesARecordByItsDescription) {
    // Covers an unknown field that is skipped, fields out of order, an escaped slash, a surrogate
    // pair, the lowest int64_t and a null for an optional member. The key "b" comes twice in the
    // map, and the later value "3" wins.
    auto patch = read<Patch>(R"( {"unknown": [1, {"a": null}], "mode":"global",
        "tun": {"routes":["10.0.0.0\/8", "é\ud83d\ude00"], "enable":true},
        "port":65535, "interval":-9223372036854775808, "overlay": { "a" : 1.50 },
        "urls":{"b":"1","a":"2","b":"3"}, "off":null} )");
    ASSERT_TRUE(patch) << patch.error().text();
    std::string text = write(*patch);
    // The output follows the order in describe(), not that of the input. Only the raw overlay
    // keeps its inner white space.
    EXPECT_EQ(text,
              "{\"tun\":{\"enable\":true,\"routes\":[\"10.0.0.0/8\",\"é😀\"]},\"mode\":\"global\","
              "\"port\":65535,\"interval\":-9223372036854775808,\"urls\":{\"a\":\"2\",\"b\":\"3\"},"
              "\"overlay\":{ \"a\" : 1.50 }}");
    EXPECT_EQ(size(*patch), text.size());
    // Absent optional members and the port of 0 are all left out, so nothing remains between the
    // braces.
    EXPECT_EQ(write(Patch{}), "{}");
}

TEST(Json, ReadsTheShortFormsOfRecordsAndWords) {
    // The array gives the members by position, and [true] sets only `enable`, since `name` and
    // `routes` may be left off at the end.
    auto patch = read<Patch>(R"({"tun": [true], "mode": {"direct": null}})");
    ASSERT_TRUE(patch) << patch.error().text();
    EXPECT_TRUE(patch->tun->enable);
    EXPECT_EQ(patch->mode, Mode::Direct);
}

TEST(Json, NamesTheFaultAndItsPlace) {
    // A column counts what has been read when the error is found. For 65536 that is the 8
    // characters of {"port": and 5 digits, hence 13. A missing field shows only once the closing
    // brace is taken, hence 9 in the first case.
    std::pair<std::string_view, std::string_view> cases[] = {
        {R"({"tun":{}})", "missing field `enable` at line 1 column 9"},
        {"{\"port\":1,\n \"port\":2}", "duplicate field `port` at line 2 column 8"},
        {R"({"port":65536})", "invalid value: integer 65536, expected u16 at line 1 column 13"},
        {R"({"port":-1})", "invalid value: integer -1, expected u16 at line 1 column 10"},
        {R"({"port":1.0})", "invalid type: a fraction, expected u16 at line 1 column 11"},
        {R"({"port":null})", "invalid type: null, expected u16 at line 1 column 12"},
        {R"({"urls":null})", "invalid type: null, expected a map at line 1 column 12"},
        {R"({"tun":"x"})", "invalid type: a string, expected struct Device at line 1 column 10"},
        {R"({"tun":[]})", "invalid length 0, expected struct Device with 3 elements at line 1"},
        {R"({"tun":[true,null,[],1]})", "trailing characters at line 1"},
        {R"({"mode":"Rule"})",
         "unknown variant `Rule`, expected one of `rule`, `global`, `direct`"},
        {R"({"mode":{}})", "unknown variant"},
        {R"({} x)", "trailing characters at line 1 column 4"},
        {R"({"port":1)", "unexpected end at line 1 column 9"},
        {"", "unexpected end at line 1 column 1"},
    };
    for (auto& [text, message] : cases)
        EXPECT_THAT(error_of(text), HasSubstr(message)) << text;
}

TEST(Json, RefusesWhatIsNoJson) {
    // The length given with "{}\0" keeps the zero byte in the view, so it must be refused as a
    // trailing character and not pass for the end. The last three cases are half a surrogate pair,
    // a high half followed by an ordinary character, and the halves in the wrong order.
    std::string_view cases[] = {"01",
                                "-",
                                "1.",
                                ".5",
                                "1e",
                                "+1",
                                "tru",
                                "nul",
                                "'a'",
                                "\"a",
                                "\"\x01\"",
                                "\"\xff\"",
                                R"("\x")",
                                R"("\u12")",
                                "\"\\",
                                "[1,]",
                                "[,1]",
                                "[1 2]",
                                "[1}",
                                R"({"a":1,})",
                                R"({"a" 1})",
                                R"({a:1})",
                                R"({"a"})",
                                "1 1",
                                {"{}\0", 3},
                                R"("\ud800")",
                                R"("\ud800\u0041")",
                                R"("\udc00\ud800")"};
    for (std::string_view text : cases) {
        EXPECT_FALSE(read<Value>(text)) << text;
        // Raw builds no value, yet its text has to pass the same grammar.
        EXPECT_FALSE(read<Raw>(text)) << text;
    }
}

TEST(Json, ReadsArraysNested127DeepAndNoDeeper) {
    for (size_t depth : {127, 128}) {
        std::string text = std::string(depth, '[') + std::string(depth, ']');
        EXPECT_EQ(read<Raw>(text).has_value(), depth == 127);
        EXPECT_EQ(read<Value>(text).has_value(), depth == 127);
    }
}

TEST(Json, KeepsNumbersExact) {
    // The first number is beyond int64_t and must not fall back to a double, which would round it.
    // "-0.0" must keep its sign and "1.0" its fraction.
    for (std::string_view text : {"18446744073709551615", "-9223372036854775808", "0", "0.1",
                                  "-0.0", "1.7976931348623157e+308", "5e-324", "1.0"})
        EXPECT_EQ(write(read<Value>(text).value()), text);
    // JSON has no form for NaN or infinity, so both are written as null.
    EXPECT_EQ(write(std::vector<double>{0.0 / 0.0, 1 / 0.0}), "[null,null]");
}

TEST(Json, WritesAndMeasuresAnyBytesAsValidText) {
    std::string text = "\"\\\b\f\n\r\t/\x01\x7f é\xff";
    // Added on its own, because the conversion from a literal would stop at the first zero byte.
    text += '\0';
    // The stray byte \xff becomes U+FFFD, three bytes in place of one, which the measured size has
    // to take into account. 0x7f needs no escape.
    EXPECT_EQ(write(text), "\"\\\"\\\\\\b\\f\\n\\r\\t/\\u0001\x7f é\uFFFD\\u0000\"");
    EXPECT_EQ(json::size(text), write(text).size());
}

struct Done {
    void describe(Record& record) { record.constant("type", "done"); }
};
// Like Done it describes its constant first and under the same name, "type", because
// Record::choose() looks only at the first member of each record.
struct Measured {
    std::string name;
    int32_t value = 0;

    void describe(Record& record) {
        record.constant("type", "result");
        record("name", name);
        record("value", value);
    }
};

TEST(Json, TellsTheRecordsOfAVariantApartByTheirConstant) {
    using Event = std::variant<Done, Measured>;
    // The constant comes last here, so the reader has to look ahead past the other members before
    // it knows which record to fill.
    auto event = read<Event>(R"({"name":"a","value":-1,"type":"result"})");
    ASSERT_TRUE(event) << event.error().text();
    EXPECT_EQ(write(*event), R"({"type":"result","name":"a","value":-1})");
    // In the array form the constant is the first item.
    EXPECT_EQ(write(read<Event>(R"(["done"])").value()), R"({"type":"done"})");

    EXPECT_THAT(read<Event>(R"({"type":"x"})").error().text(),
                HasSubstr("unknown variant `x`, expected `done` or `result`"));
    EXPECT_THAT(read<Event>(R"({"name":"a"})").error().text(), HasSubstr("missing field `type`"));
}

TEST(Json, HoldsFreeFormsAsATreeInTheirOrder) {
    Value value = read<Value>(R"({"b":[1,"x"],"a":null,"b":true})").value();
    // A repeated key keeps its first place but takes the last value.
    EXPECT_EQ(write(value), R"({"b":true,"a":null})");
    ASSERT_NE(value.find("b"), nullptr);
    EXPECT_EQ(*value.find("b"), Value{true});
    EXPECT_EQ(value.find("c"), nullptr);
    // Looking for a key in something other than an object finds nothing and is no error.
    EXPECT_EQ(Value{1}.find("b"), nullptr);
}

// Strangers write them, too.
TEST(Json, ReadsObjectsOfManyMembersAsFastAsOthers) {
    const auto time_to_read = [](size_t members) {
        std::string text = "{";
        for (size_t i = 0; i < members; ++i)
            text += fmt::format("\"{}\":0,", i);
        // Turns the comma after the last member into the closing brace, so at least one member is
        // needed.
        text.back() = '}';
        const auto begun = thread_time();
        EXPECT_EQ(read<Value>(text).value().as<Value::Object>()->size(), members);
        return thread_time() - begun;
    };
    const auto time_for_each = [&](int64_t members) {
        std::chrono::nanoseconds least = std::chrono::hours(1);  // others disturb some runs
        for (int i = 0; i < 3; ++i)
            least = std::min(least, time_to_read(size_t(members)) / members);
        return least;
    };
    // If each key were compared with all those before it, 25 times the members would cost about 25
    // times as much for each. The factor 8 lies well below that and leaves room for slower memory
    // and noise.
    EXPECT_LT(time_for_each(50'000), 8 * time_for_each(2'000));
}

}  // namespace
}  // namespace torvale::json
