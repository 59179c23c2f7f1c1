/*
 * Reads short YAML texts and compares a one-line rendering of the result, or the text of the
 * error, with what is expected. show() and read() make that line, so that a case is just a pair of
 * strings. Further tests look at line numbers, the paths to anchors, limits on what a small text
 * may grow into, the order of a long mapping, and whether written YAML reads back as the same
 * document.
 */
#include <gmock/gmock.h>

#include "yaml/document.h"
#include "yaml/emitter.h"
#include "yaml/scalar.h"

namespace torvale {
namespace {

using testing::ElementsAre;
using testing::Eq;

// A value in one line: texts in quotes, so that "1" and 1 differ.
std::string show(const YamlValue& value) {
    if (auto* text = value.text()) return "'" + *text + "'";
    std::string out;
    if (auto* items = value.sequence()) {
        for (const YamlValue& item : *items)
            out += (out.empty() ? "" : ", ") + show(item);
        return "[" + out + "]";
    }
    if (auto* entries = value.mapping()) {
        for (const auto& [key, entry] : *entries)
            out += (out.empty() ? "" : ", ") + key + ": " + show(entry);
        return "{" + out + "}";
    }
    // Null has no text of its own and is spelled out here; flags and numbers come without quotes.
    return scalar_text(value).value_or("null");
}

std::string read(std::string_view text, YamlUse use = YamlUse::Profile) {
    auto document = load_yaml(text, use);
    if (!document) return document.error().text();
    std::string rules;
    // Rules that were lifted out of the root follow it in angle brackets, so a case also tells
    // where they went.
    if (document->rules) {
        rules = " rules:";
        for (size_t i = 0; i < document->rules->size(); ++i)
            rules += " <" + std::string((*document->rules)[i]) + ">";
    }
    return show(document->root) + rules;
}

TEST(Yaml, ReadsTheDialect) {
    // A second document isn't read, even a broken one. Below short-id, 0123 and true stay texts
    // while null stays null. In a merge the mapping's own keys win and come first, then those of
    // the earlier source: x is 1 from *b, not 9. Block rules leave the root of a profile, but stay
    // in it when an item such as 5 isn't a text, or when they are a flow sequence.
    const struct {
        std::string_view text;
        std::string_view shown;
    } cases[] = {
        {"", "{}"},
        {"# nothing\n", "{}"},
        {"~", "{}"},
        {"a: 1\n---\nb: [", "{a: 1}"},
        {"[1, 2]",
         "yaml: unmarshal errors: line 1: cannot unmarshal a non-mapping node into "
         "config.RawConfig"},

        // Scalars
        {"{a: 1, b: -7, c: 1.5, d: 1.05, e: 9223372036854775808, f: true, g: NULL, h: }",
         "{a: 1, b: -7, c: 1.5, d: 1.05, e: 9223372036854775808, f: true, g: null, h: null}"},
        {"[[1.0, 0x1F, 012, +3, -0, 1e3, .5, yes, 18446744073709551616, -9223372036854775809]]: x",
         "yaml: line 1: invalid map key: expected a scalar"},
        {"a: [1.0, 0x1F, 012, +3, -0, 1e3, .5, yes, 18446744073709551616, -9223372036854775809]",
         "{a: ['1.0', '0x1F', '012', '+3', '-0', '1e3', '.5', 'yes', '18446744073709551616', "
         "'-9223372036854775809']}"},
        {"a: ['', 'null', !!str 1, !!int '1', !!bool yes, !!float 1, !own 5]",
         "{a: ['', 'null', '1', '1', 'yes', 1, 5]}"},
        {"short-id: [0123, true, null, {a: 5}]", "{short-id: ['0123', 'true', null, {a: '5'}]}"},
        {"{password: True, b: True}", "{password: 'True', b: true}"},
        {"{a: {users: {a: True, b: 012}}, users: [5, {name: True}]}",
         "{a: {users: {a: 'True', b: '012'}}, users: [5, {name: 'True'}]}"},
        {"a:\n- 1\n\t\n  \t\n- 2\n\t", "{a: [1, 2]}"},

        {"ü: [127.0.0.1/8, ::1/128]\nb: {a: ::1, b: ?x='1, c: [::ffff:0:0/96], d: 'e:f'}",
         "{ü: ['127.0.0.1/8', '::1/128'], b: {a: '::1', b: '?x='1', c: ['::ffff:0:0/96'], d: "
         "'e:f'}}"},

        {R"({a: "\ud83c\uDDE9 \\ud83c", b: '\ud83c\udde9'})", "{a: '🇩 \\ud83c', b: '🇩'}"},
        {R"({a: "\ud83c"})", "yaml: line 1: found invalid Unicode character escape code"},

        // Keys
        {"{1: a, true: b, 01: c}", "{1: 'a', true: 'b', 01: 'c'}"},
        {"a: 1\nb:\n  x: 1\n  x:\n    - 2\nc: 3", "yaml: line 5: mapping key already defined"},
        {"rules: [a]\nrules:\n- b", "yaml: line 3: mapping key \"rules\" already defined"},

        // Anchors and merge keys
        {"{b: &b {x: 1, y: 2}, m: {<<: *b, y: 3}}", "{b: {x: 1, y: 2}, m: {y: 3, x: 1}}"},
        {"{b: &b {x: 1}, m: {<<: [*b, {x: 9, z: 1}], <<: {z: 2, w: 3}}}",
         "{b: {x: 1}, m: {x: 1, z: 1, w: 3}}"},
        {"{a: &a 1, *a : 2, &k 07: 3, b: *k}", "{a: 1, 1: 2, 07: 3, b: '07'}"},
        {"<<: 5", "yaml: line 1: map merge requires map or sequence of maps as the value"},
        {"{!!merge <<: 5, '<<': 6}", "yaml: line 1: mapping key already defined"},
        {"{'<<': {a: 1}}", "{<<: {a: 1}}"},
        {"a: &a [*a]", "yaml: line 1: unknown anchor referenced"},
        {"{a: &x 1, b: &x [*x]}", "yaml: line 1: unknown anchor referenced"},
        {"{a: &x [&x 1], b: *x}", "{a: [1], b: 1}"},

        // The rules of a profile
        {"rules:\n- A,b\n- 'x'\nb: 1", "{b: 1} rules: <A,b> <x>"},
        {"a: 1\nrules:\n- A\n- 5\n- B\nb: 1", "{a: 1, rules: ['A', 5, 'B'], b: 1}"},
        {"rules: [a, b]", "{rules: ['a', 'b']}"},
        {"rules:\n- mine\n<<: {rules: [other], b: 1}", "{b: 1} rules: <mine>"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(read(c.text), c.shown) << c.text;

    // The tag makes << a merge key in a module; in a rule set it stays a key like others.
    EXPECT_EQ(read("!!merge <<: {a: 1}", YamlUse::Module), "{a: 1}");
    EXPECT_EQ(read("!!merge <<: {a: 1}", YamlUse::RuleSet), "{<<: {a: 1}}");
}

TEST(Yaml, TellsWhereThingsStand) {
    auto document = load_yaml(R"(
proxies:
- name: a
  type: ss
- &b {name: b}
- *b
rules:
- X

- Y
mitm:
  url-rewrite: [a,
    b]
)");
    ASSERT_TRUE(document);
    EXPECT_THAT(document->lines.proxies, ElementsAre(3, 5, 6));
    EXPECT_THAT(document->lines.rules, ElementsAre(8, 10));
    // Items are found under the path to their sequence, joined with dots, and each has the line on
    // which it begins.
    EXPECT_THAT(document->lines.items["mitm.url-rewrite"], ElementsAre(12, 13));
    EXPECT_EQ(read("a: 1\nb: \"\x01\""), "yaml: line 2: control characters are not allowed");

    auto module = load_yaml("a:\n  b: [1,\n  2]\n  c: 1", YamlUse::Module);
    ASSERT_TRUE(module);
    EXPECT_THAT(module->lines.items["a.b"], ElementsAre(2, 3));
    EXPECT_EQ(module->lines.keys["a.c"], 4u);
}

std::string show(const AnchorTree& tree) {
    std::string out;
    for (const auto& [key, below] : tree.below)
        out += key + "(" + show(*below) + ")";
    return out;
}

TEST(Yaml, RemembersWhereAnchorsAre) {
    auto anchors = [](std::string_view text) {
        auto document = load_yaml(text);
        // Refused texts give "none" too, not just those without anchors.
        return document && document->anchors ? show(*document->anchors) : "none";
    };
    EXPECT_EQ(anchors("{a: {b: 1}}"), "none");
    // Only paths that lead to an anchor are kept. The alias is item 1 of d and brings along what
    // lies below x, hence 1(c()).
    EXPECT_EQ(anchors("{a: {b: &x {c: &y 1}}, d: [0, *x]}"), "a(b(c()))d(1(c()))");
    // The merge hands on the anchor below u, while w has none and is left out. Keys don't come in
    // the order of the text: m stands before t.
    EXPECT_EQ(anchors("{t: &t {u: {v: &v 1}, w: 2}, m: {<<: [*t], w: 3}}"), "m(u(v()))t(u(v()))");
}

TEST(Yaml, BoundsWhatASmallTextBecomes) {
    std::string bomb = "a0: &a0 [x, x, x, x, x, x, x, x, x, x]\n";
    for (int i = 1; i < 10; ++i) {
        bomb += "a" + std::to_string(i) + ": &a" + std::to_string(i) + " [";
        for (int j = 0; j < 10; ++j)
            bomb += "*a" + std::to_string(i - 1) + (j < 9 ? ", " : "]\n");
    }
    EXPECT_EQ(read(bomb), "yaml: line 4: document contains excessive aliasing");

    std::string many = "a: [";
    for (int i = 0; i < 2'000'000; ++i)
        many += "{},";
    EXPECT_EQ(read(many + "]"), "yaml: line 1: document contains too many values");

    std::string anchors = "a: [", keys = "{";
    // Fewer items than in the text above, but each one sets an anchor.
    for (int i = 0; i < 1'200'000; ++i)
        anchors += "&a ,";
    EXPECT_EQ(read(anchors + "]"), "yaml: line 1: document contains too many values");
    for (int i = 0; i < 10'000; ++i)
        keys += "k" + std::to_string(i) + ": 1,";
    std::string merged = "a: ";
    // The 10,000 keys stand in the text once, but each of the 250 levels merges them again, which
    // makes 2,500,000 entries.
    for (int i = 0; i < 250; ++i)
        merged += "{<<: ";
    merged += keys + "}" + std::string(250, '}');
    EXPECT_EQ(read(merged), "yaml: line 1: document contains too many values");
    std::string tags;
    for (int i = 0; i < 1000; ++i)
        tags += "%TAG !" + std::to_string(i) + "! a\n";
    EXPECT_EQ(read(tags + "---\na: 1"), "yaml: line 1: document contains too many tags");

    // Nodes that share a template.
    std::string nodes = "t: &t {a: 1, b: 1, c: 1, d: 1, e: 1, f: 1, g: 1, h: 1, i: 1, j: 1}\nn:\n";
    // Ten merged keys and three of its own for each of 46,000 nodes make 598,000 entries, which
    // must still be accepted.
    for (int i = 0; i < 46'000; ++i)
        nodes += "- {<<: *t, name: x, server: y, port: 1}\n";
    EXPECT_TRUE(load_yaml(nodes));

    // With the mapping around them, 255 brackets make 256 levels.
    std::string open(255, '[');
    EXPECT_THAT(read("a: " + open), testing::StartsWith("yaml: line 1: more than 255"));

    // Each line hangs the one before a hundred levels deeper.
    std::string chain = "a0: &a0 1\n";
    // No line is nested too deeply by itself; only through the aliases do 99 times 100 brackets
    // add up to 9,900 levels.
    for (int i = 1; i < 100; ++i)
        chain += "a" + std::to_string(i) + ": &a" + std::to_string(i) + " " +
                 std::string(100, '[') + "*a" + std::to_string(i - 1) + std::string(100, ']') +
                 "\n";
    EXPECT_THAT(read(chain), testing::EndsWith("document contains excessive aliasing"));
}

TEST(Yaml, KeepsTheOrderOfALongMapping) {
    YamlMapping mapping;
    // With 100 keys the lookups go through the index, which has to stay right through the changes
    // below.
    for (int i = 0; i < 100; ++i)
        EXPECT_TRUE(mapping.add("Key_" + std::to_string(i), i));
    EXPECT_FALSE(mapping.add("Key_50", 0));
    mapping.set("Key_51", "new");
    EXPECT_EQ(mapping.take("Key_0"), YamlValue(0));
    // Each option takes out its other spelling and goes to the end, so the size stays at the 99
    // that take() left. Names are compared whole: key-1 replaces Key_1 but not Key_10.
    mapping.set_option("key-99", true);
    mapping.set_option("key-1", false);

    EXPECT_EQ(mapping.begin()->first, "Key_2");
    EXPECT_EQ((mapping.end() - 1)->first, "key-1");
    EXPECT_EQ(mapping.size(), 99u);
    EXPECT_EQ(*mapping.find("Key_51"), YamlValue("new"));
    // find() wants the exact key, which is key-99 by now.
    EXPECT_EQ(mapping.find("Key_99"), nullptr);
}

TEST(Yaml, WritesWhatReadsBackTheSame) {
    const YamlMapping document = load_yaml(R"(
a: 1
b: [x, [z, []], {k: p1, t: {}, u: {v: ~}}]
plain: [DIRECT, a b, x.y.z, /path/to, key=value, a-b_c, ".", über, 3rd, me@home]
quoted: ['', 'yes', 'No', '<<', 'true', 'null', '~', '123', '1.5', .hidden, 'a: b', 'a #b',
  'trailing:', 'trailing ', '-lead', '#x', 50%, "tab\there \x7f\u0085\u2028\uFFFE\"\\"]
"two\nlines": true
e: 1.25
)")
                                     .value()
                                     .root;
    // Quotes go around what would be read as something else, and also around yes, No and .hidden,
    // which resolve_plain_scalar leaves as texts. The key with a line break is written in the form
    // with a question mark.
    EXPECT_EQ(write_yaml(document), R"(a: 1
b:
  - x
  - - z
    - []
  - k: p1
    t: {}
    u:
      v: null
plain:
  - DIRECT
  - a b
  - x.y.z
  - /path/to
  - key=value
  - a-b_c
  - .
  - über
  - 3rd
  - me@home
quoted:
  - ""
  - "yes"
  - "No"
  - "<<"
  - "true"
  - "null"
  - "~"
  - "123"
  - "1.5"
  - ".hidden"
  - "a: b"
  - "a #b"
  - "trailing:"
  - "trailing "
  - "-lead"
  - "#x"
  - "50%"
  - "tab\there \x7f\N\L\ufffe\"\\"
? "two\nlines"
: true
e: 1.25
)");
    // Mappings are equal only if their entries come in the same order, so this checks the order
    // too.
    EXPECT_EQ(load_yaml(write_yaml(document)).value().root, document);
    // A key of 1024 characters gets the question mark as well, and the real number keeps the .0
    // that scalar_text would leave out.
    EXPECT_EQ(write_yaml({{std::string(1024, 'k'), 100.0}}),
              "? " + std::string(1024, 'k') + "\n: 100.0\n");
}

}  // namespace
}  // namespace torvale
