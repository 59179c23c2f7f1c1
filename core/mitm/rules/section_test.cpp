#include "mitm/rules/section.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "mitm/rules/views.h"
#include "yaml/document.h"

namespace torvale::mitm {
namespace {

using ::testing::ElementsAre;

YamlValue yaml(std::string_view text) {
    return load_yaml("x: " + std::string(text)).value().root.begin()->second;
}

TEST(Section, KeepsBadLinesWithTheirErrors) {
    const Section section =
        read_section(yaml("{enable: true, hostname: ['a,b c'], url-rewrite: ['', '# c', ' a b c ',"
                          " '^/x reject'], request-body-mock: ['a data=x status-code=200'], "
                          "decrypt-tls: false, h2: null, odd: 1, limits: {max-sessions: -5}}"))
            .value();
    EXPECT_TRUE(section.enable && !section.h2 && !section.auto_quic_block);
    EXPECT_EQ(section.decrypt_tls, false);
    EXPECT_EQ(section.limits.max_sessions, -5);
    std::vector<std::string> errors;
    for_each_list(section, [&](std::string_view key, const auto& entries) {
        for (const auto& entry : entries)
            if (const LineError* error = error_of(entry.value))
                errors.push_back(
                    fmt::format("{}[{}] {}: {}", key, entry.position, entry.text, error->message));
    });
    EXPECT_THAT(errors,
                ElementsAre("hostname[0] a,b c: \"b c\": unsupported character U+0020",
                            "url-rewrite[2] a b c: unknown type \"c\"",
                            "request-body-mock[0] a data=x status-code=200: a request body mock "
                            "answers nothing, so it takes no status-code"));
    EXPECT_EQ(section.url_rewrite[1].position, 3u);
}

TEST(Section, SaysWhatHasTheWrongForm) {
    const std::pair<std::string_view, std::string_view> sections[] = {
        {"{enable: 'true'}", "invalid type: string \"true\", expected a boolean"},
        {"{hostname: a.com}", "invalid type: string \"a.com\", expected a sequence"},
        {"{hostname: [null]}", "invalid type: unit value, expected a string"},
        {"{ca-fingerprint: 12}", "invalid type: integer `12`, expected a string"},
        {"{limits: {body-buffer: 1.5}}", "invalid type: floating point `1.5`, expected i64"},
        {"{limits: {body-buffer: 9223372036854775808}}",
         "invalid value: integer `9223372036854775808`, expected i64"},
        {"{limits: [1, 2, 3, 4, 5, 6, 7, 8, 9]}",
         "invalid length 9, expected fewer elements in array"},
        {"{modules: [true]}", "invalid type: boolean `true`, expected struct ModuleSpec"},
        {"7", "invalid type: integer `7`, expected struct MitmSection"},
    };
    for (const auto& [text, error] : sections) {
        const auto section = read_section(yaml(text));
        EXPECT_EQ(section ? "" : section.error().text(), error) << text;
    }
}

TEST(Report, TellsHowLinesWereUnderstood) {
    Section section = read_section(yaml("{hostname: [a], url-rewrite: ['^/x reject', 'a'], "
                                        "limits: {script-concurrency: 8, script-memory: 4}}"))
                          .value();
    section.url_rewrite.push_back({"", UrlRewrite{.pattern = RulePattern("(")}, 7, {}});
    const ipc::MitmValidateResult report = report_on(section);
    EXPECT_EQ(json::write(report.views),
              R"({"hostname":[{"index":0,"view":{"type":"hosts","entries":[{"host":"a",)"
              R"("exclude":false}]}}],"url-rewrite":[{"index":0,"view":{"type":"urlRewrite",)"
              R"("pattern":"^/x","action":"reject"}}]})");
    EXPECT_EQ(report.issues.at("limits")[0].message,
              "mitm.limits.script-memory (4) is smaller than script-concurrency (8)");
    const auto& issues = report.issues.at("url-rewrite");
    ASSERT_EQ(issues.size(), 2u);
    EXPECT_EQ(issues[0].kind, IssueKind::Syntax);
    EXPECT_EQ(issues[1].kind, IssueKind::Pattern);
    EXPECT_EQ(issues[1].index, 7u);
}

TEST(ModuleSettings, StandWhateverElseIsWrong) {
    const ModuleSettings settings =
        read_module_settings(yaml("{hostname: 1, module-policy: null, modules: [{name: a, path: p, "
                                  "arguments: {n: 1, on: true}, enabled: false}, [b, q]]}"))
            .value();
    ASSERT_EQ(settings.modules.size(), 2u);
    EXPECT_EQ(settings.modules[0].arguments.at("n"), YamlValue(1));
    EXPECT_FALSE(settings.modules[0].enabled);
    EXPECT_EQ(settings.modules[1].path, "q");
    EXPECT_TRUE(settings.modules[1].enabled);
}

}  // namespace
}  // namespace torvale::mitm
