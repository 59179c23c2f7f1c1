#include "mitm/rules/lines.h"

#include <gtest/gtest.h>

#include "json/json.h"
#include "mitm/rules/line_fields.h"
#include "mitm/rules/views.h"

namespace torvale::mitm {
namespace {

struct Line {
    std::string_view text;
    std::string_view result;  // the view without its type, or the kind of the error and its message
};

template <class T>
std::string show(const Parsed<T>& rule) {
    if (!rule) return std::string(word_of(rule.error().kind)) + ": " + rule.error().message;
    const std::string view = json::write(view_of(*rule));
    return "{" + view.substr(view.find(',') + 1);
}

template <class F>
void expect(F read, std::initializer_list<Line> lines) {
    for (const Line& line : lines)
        EXPECT_EQ(show(read(line.text)), line.result) << line.text;
}

TEST(Fields, KeepQuotedBlanksTogether) {
    const std::pair<std::string_view, std::vector<std::string_view>> lines[] = {
        {"a  \"b c\"\t d ", {"a", "b c", "d"}},
        {R"(k="v w" x)", {"k=v w", "x"}},
        {R"(k="a"b" c)", {"k=a\"b", "c"}},
        {R"("x\"y" "" a\b)", {"x\"y", "", "a\\b"}},
        {R"("ab"cd)", {"\"ab\"cd"}},
        {R"(data="{\"a\":1}")", {"data={\"a\":1}"}},
    };
    for (const auto& [line, fields] : lines) {
        std::vector<std::string_view> found;
        const auto split = split_fields(line);
        ASSERT_TRUE(split) << line;
        for (const Field& field : *split)
            found.push_back(field.text);
        EXPECT_EQ(found, fields) << line;
    }
    EXPECT_EQ(split_fields("\"a b\"c").error(), (LineError{IssueKind::Syntax, "unclosed quote"}));
}

TEST(HostList, KeepsWhatItCanRead) {
    const HostList list =
        read_host_list(",a.com, -B.COM., *.c.com:443, [::1]:+8443, ::1, <IP-Address>, d:0 ,");
    EXPECT_FALSE(list.error);
    EXPECT_EQ(json::write(*view_of(list)),
              R"({"type":"hosts","entries":[{"host":"a.com","exclude":false},)"
              R"({"host":"b.com","exclude":true},{"host":"*.c.com","port":443,"exclude":false},)"
              R"({"host":"::1","port":8443,"exclude":false},{"host":"::1","exclude":false},)"
              R"({"host":"<ip-address>","exclude":false},{"host":"d","port":0,"exclude":false}]})");

    const HostList odd =
        read_host_list("[::1, a:x, b, -, <ip-address>:1, c d, e/f, \u00e9, [a]x, a\tb, a\"b");
    EXPECT_EQ(odd.patterns, std::vector{HostPattern{"b"}});
    EXPECT_EQ(odd.error->kind, IssueKind::Syntax);
    EXPECT_EQ(odd.error->message, R"("[::1": unclosed bracket
"a:x": invalid port "x"
"-": empty host
"<ip-address>:1": unknown token
"c d": unsupported character U+0020
"e/f": unsupported character '/'
"é": unsupported character 'é'
"[a]x": unexpected "x" after the address
"a\tb": unsupported character '\x09'
"a\"b": unsupported character '"')");
}

TEST(ClientList, EndsAtWhatItCannotRead) {
    ClientList list = read_client_list("10.0.0.0/8, - 10.1.0.0/255.255.0.0, ::1,");
    EXPECT_FALSE(list.error);
    EXPECT_EQ(
        json::write(*view_of(list)),
        R"({"type":"sources","entries":[{"network":"10.0.0.0/8","exclude":false},)"
        R"({"network":"10.1.0.0/16","exclude":true},{"network":"::1/128","exclude":false}]})");
    list = read_client_list("10.0.0.1, -10.0.0.0/255.0.255.0, ::1");
    EXPECT_EQ(list.networks.size(), 1u);
    EXPECT_EQ(list.error->message, "invalid address or CIDR -10.0.0.0/255.0.255.0");
}

TEST(UrlRewrite, IsReadFromItsLine) {
    expect(
        read_url_rewrite,
        {{"^/old /new", R"({"pattern":"^/old","action":"header","replacement":"/new"})"},
         {"^/old 302 /new", R"({"pattern":"^/old","action":"302","replacement":"/new"})"},
         {"^/old /new 302", R"({"pattern":"^/old","action":"302","replacement":"/new"})"},
         {"^/old 302", R"({"pattern":"^/old","action":"header","replacement":"302"})"},
         {"^/old url 307 /new extra", R"({"pattern":"^/old","action":"307","replacement":"/new"})"},
         {"^/old url reject-dict", R"({"pattern":"^/old","action":"reject-dict"})"},
         {"^/old _ reject-tinygif", R"({"pattern":"^/old","action":"reject-img"})"},
         {"a\\cJ Cookie:\\sx URL-AND-HEADER /new 302",
          R"({"pattern":"a\\cJ","action":"302","replacement":"/new","requestHead":"Cookie:\\sx"})"},
         {"^/old url 302", "missing: 302 needs a replacement URL"},
         {"^/old _ 302", "missing: 302 needs a replacement URL"},
         {"^/old foo bar", "unknown: unknown type \"bar\""},
         {"a b c d", "syntax: too many fields"},
         {"a h url-and-header", "missing: url-and-header needs a type"},
         {"a", "syntax: expected a pattern and a replacement or type"}});
    EXPECT_EQ(read_url_rewrite("( b").error().kind, IssueKind::Pattern);
}

TEST(HeaderRewrite, IsReadFromItsLine) {
    expect(
        read_header_rewrite,
        {{"^/a header-add X-Debug  on  now",
          R"({"phase":"request","pattern":"^/a","action":"header-add","name":"X-Debug","value":"on  now"})"},
         {R"(^/a header-replace x-note "say \"hi\"")",
          R"({"phase":"request","pattern":"^/a","action":"header-replace","name":"X-Note","value":"say \"hi\""})"},
         {"HTTP-Response ^/a response-head ^HTTP request-head ^GET header-del x-by",
          R"({"phase":"response","pattern":"^/a","requestHead":"^GET","responseHead":"^HTTP","action":"header-del","name":"X-By"})"},
         {"^/a header-replace-regex Accept h j",
          R"({"phase":"request","pattern":"^/a","action":"header-replace-regex","name":"Accept","regex":"h","replacement":"j"})"},
         {"^/a header-text-replace a b",
          R"({"phase":"request","pattern":"^/a","action":"header-text-replace","regex":"a","replacement":"b"})"},
         {"^/a header-move Content-Length",
          "unsupported: Content-Length frames the message and cannot be rewritten"},
         {"^/a header-del TRANSFER-ENCODING",
          "unsupported: Transfer-Encoding frames the message and cannot be rewritten"},
         {"^/a header-replace-regex Accept h",
          "syntax: header-replace-regex needs a pattern and a replacement"},
         {"^/a header-text-replace a",
          "syntax: header-text-replace needs a pattern and a replacement"},
         {"^/a Header-Move X-A", "unknown: unknown action \"Header-Move\""},
         {"^/a header-add X(A) 1", "invalid: invalid header name \"X(a)\""},
         {"^/a request-head a request-head b", "syntax: request-head is given twice"},
         {"^/a Request-Head", "missing: request-head needs a pattern"},
         {"^/a response-head a", "unsupported: response-head needs an http-response rule"},
         {"http-request", "syntax: expected a pattern, an action and a header name"}});
}

TEST(BodyRewrite, IsReadFromItsLine) {
    expect(
        read_body_rewrite,
        {{"HTTP-Response ^/a \"a b\" c ^x$ y",
          R"({"phase":"response","pattern":"^/a","replacements":[{"regex":"a b","replacement":"c"},{"regex":"^x$","replacement":"y"}]})"},
         {"http-response-jq ^/a response-head ^HTTP '.a = 1'",
          R"({"phase":"response","pattern":"^/a","responseHead":"^HTTP","replacements":[],"jq":".a = 1"})"},
         {"http-request-jq \"^/a b\" delpaths",
          R"({"phase":"request","pattern":"^/a b","replacements":[],"jq":"delpaths"})"},
         {"http-response ^/a a",
          "syntax: expected a type, a pattern and a regex with its replacement"},
         {"http-response ^/a a b c", "syntax: a regex is missing its replacement"},
         {"http-response ^/a response-head x", "syntax: expected a regex with its replacement"},
         {"https-response ^/a a b", "unknown: unknown type \"https-response\""},
         {"http-request-jq ^/a", "syntax: expected a pattern and a jq expression"},
         {"http-request-jq \"^/a .x", "syntax: unclosed quote"}});
    const BodyRewrite rule = read_body_rewrite("http-response ^/a ^x$ y").value();
    const auto& replacements = std::get<std::vector<BodyRewrite::Replacement>>(rule.edit);
    EXPECT_TRUE(replacements[0].pattern.compiled()->matches("a\nx\nb"));
}

TEST(Mock, IsReadFromItsLine) {
    const auto read = [](std::string_view line) { return read_mock(line, Mock::Use::Answer); };
    expect(
        read,
        {{"^/ad data-type=tiny-gif",
          R"({"pattern":"^/ad","dataType":"tiny-gif","data":"","status":200,"headers":[],"contentType":"image/gif"})"},
         {"^/a data=/srv/a.JSON",
          R"({"pattern":"^/a","dataType":"file","data":"/srv/a.JSON","status":200,"headers":[],"contentType":"application/json"})"},
         {"^/a request-head ^GET data-type=text data=\"hello world\" status-code=+404 "
          "header=X-A:1|x-b:2",
          R"({"pattern":"^/a","requestHead":"^GET","dataType":"text","data":"hello world","status":404,"headers":[{"name":"X-A","value":"1"},{"name":"x-b","value":"2"}],"contentType":"text/plain; charset=utf-8"})"},
         {"^/a data-type=base64 data=aGk header=WC1BOiAxClgtQjogMg",
          R"({"pattern":"^/a","dataType":"base64","data":"aGk=","status":200,"headers":[{"name":"X-A","value":"1"},{"name":"X-B","value":"2"}],"contentType":"application/octet-stream"})"},
         {"^/a data-type=TEXT data=x", "unknown: unknown data-type \"TEXT\""},
         {"^/a data-type=base64 data=a", "invalid: data: invalid base64"},
         {"^/a data=x status-code=199", "invalid: invalid status-code \"199\""},
         {"^/a data=x header=X-A:1|X-B", "syntax: header \"X-B\" has no value"},
         {"^/a", "syntax: expected a pattern and the data to answer with"},
         {"^/a data", "syntax: expected key=value, got \"data\""},
         {"^/a response-head x data=y", "unsupported: response-head needs an http-response rule"}});
    EXPECT_EQ(read_mock("^/a data=x status-code=200", Mock::Use::RequestBody).error().message,
              "a request body mock answers nothing, so it takes no status-code");
}

TEST(Script, IsReadFromItsLine) {
    expect(
        read_script,
        {{"Ads = type=http-response, pattern=^/a, script-path=/s/ads.js, requires-body=1, "
          "max-size=-1, timeout=10",
          R"({"name":"Ads","kind":"httpResponse","path":"/s/ads.js","pattern":"^/a","requiresBody":true,"binaryBody":false,"timeoutMs":10000})"},
         {"= type=cron, cronexp=\"0 8 * * *\", script-path=/s/daily.js",
          R"({"name":"daily","kind":"cron","path":"/s/daily.js","cronexp":"0 8 * * *","requiresBody":false,"binaryBody":false,"timeoutMs":5000})"},
         {"http-request ^/a=b script-path=/s/a.js, tag=T, max-size=7, timeout=99",
          R"({"name":"T","kind":"httpRequest","path":"/s/a.js","pattern":"^/a=b","requiresBody":false,"binaryBody":false,"maxSize":7,"timeoutMs":60000})"},
         {"cron 0 8 * * * script-path=/s/c.js",
          R"({"name":"c","kind":"cron","path":"/s/c.js","cronexp":"0 8 * * *","requiresBody":false,"binaryBody":false,"timeoutMs":5000})"},
         {"generic Daily script-path=/s/g.js",
          R"({"name":"Daily","kind":"generic","path":"/s/g.js","requiresBody":false,"binaryBody":false,"timeoutMs":5000})"},
         {"network-changed script-path=/s/n.js",
          R"({"name":"n","kind":"event","path":"/s/n.js","event":"network-changed","requiresBody":false,"binaryBody":false,"timeoutMs":5000})"},
         {"x = script-path=a.js, type=network-changed",
          "unsupported: network-changed scripts are not supported"},
         {"event event-name=profile-reloaded, script-path=e.js", "missing: event-name is missing"},
         {"x = type=event, event-name=boot, script-path=a.js",
          "unsupported: the boot event is not supported"},
         {"x = type=http-request, script-path=a.js", "missing: pattern is missing"},
         {"x = type=cron, script-path=a.js", "missing: cronexp is missing"},
         {"x = type=dns", "missing: script-path is missing"},
         {"x = type=websocket, script-path=a.js", "unknown: unknown type \"websocket\""},
         {"x = type=http-request, pattern=a, script-path=b, requires-body=on",
          "invalid: invalid requires-body \"on\""},
         {"x = script-path=a.js, timeout=inf", "invalid: invalid timeout \"inf\""},
         {"x = type=http-request, pattern=a, script-path=b, max-size=-2",
          "invalid: invalid max-size \"-2\""},
         {"x = type=generic, argument-json={, script-path=a.js", "missing: script-path is missing"},
         {"x = type=generic, script-path=\"a", "syntax: unclosed quote"},
         {"justtext", "syntax: expected name = parameters"}});
    const auto argument = [](std::string_view text) {
        return *read_script("x = script-path=a, argument=b, " + std::string(text)).value().argument;
    };
    EXPECT_EQ(argument("").text() ? *argument("").text() : "", "b");
    EXPECT_EQ(argument(R"(argument-json={"a":[1,2]})"),
              YamlValue(YamlMapping{{"a", YamlSequence{1, 2}}}));
}

}  // namespace
}  // namespace torvale::mitm
