#include "http/file_rules.h"

#include <gtest/gtest.h>

#include "http/date.h"
#include "http_head/media_type.h"

namespace torvale::http {
namespace {

using enum WantedRange::Kind;

TEST(FileRules, ReadsAllFormsOfDates) {
    const std::chrono::sys_seconds time(std::chrono::seconds(784'111'777));
    EXPECT_EQ(write_date(time), "Sun, 06 Nov 1994 08:49:37 GMT");
    for (const char* text : {"Sun, 06 Nov 1994 08:49:37 GMT", "Sunday, 06-Nov-94 08:49:37 GMT",
                             "Sun Nov  6 08:49:37 1994"})
        EXPECT_EQ(read_date(text), time) << text;
    EXPECT_EQ(read_date("Sun, 06 Nov 1994 08:49:37 GMT!"), std::nullopt);
    EXPECT_EQ(read_date(""), std::nullopt);
}

TEST(FileRules, ReadsRanges) {
    const struct {
        const char* text;
        WantedRange range;
    } cases[] = {
        {"", {}},
        {"bytes=0-0", {Part, 0, 1}},
        {"bytes=-3", {Part, 7, 3}},
        {"bytes=5-", {Part, 5, 5}},
        {"bytes=5-100", {Part, 5, 5}},
        {"bytes=-20", {Part, 0, 10}},
        {"bytes=+1-+2", {Part, 1, 2}},
        {"bytes=0-1, 20-", {Part, 0, 2}},
        {"bytes=20-", {Outside}},
        {"bytes=0-1,4-5", {}},
        {"bytes= , ", {}},
        {"bytes=5-2", {Malformed}},
        {"bytes=0-1,5-2", {Malformed}},
        {"bytes=x-", {Malformed}},
        {"bytes=-", {Malformed}},
        {"bytes=1", {Malformed}},
        {"bytes=--1", {Malformed}},
        {"Bytes=0-1", {Malformed}},
    };
    for (const auto& test : cases)
        EXPECT_EQ(read_range(test.text, 10), test.range) << test.text;
}

TEST(FileRules, JudgesConditions) {
    const std::chrono::sys_seconds changed(std::chrono::seconds(784'111'777));
    const std::string then = write_date(changed);
    const std::string before = write_date(changed - std::chrono::seconds(1));
    const struct {
        const char* method;
        std::vector<std::pair<const char*, std::string>> headers;
        uint16_t status;
        const char* range = "";
    } cases[] = {
        {"GET", {}, 200},
        {"GET", {{"if-modified-since", then}}, 304},
        {"GET", {{"if-modified-since", before}}, 200},
        {"POST", {{"if-modified-since", then}}, 200},
        {"GET", {{"if-none-match", "\"a\", *"}}, 304},
        {"POST", {{"if-none-match", "*"}}, 412},
        {"GET", {{"if-none-match", "\"*\""}, {"if-modified-since", then}}, 200},
        {"GET", {{"if-match", "\"a\""}}, 412},
        {"GET", {{"if-match", "*"}, {"if-unmodified-since", before}}, 200},
        {"GET", {{"if-unmodified-since", before}}, 412},
        {"GET", {{"if-unmodified-since", then}}, 200},
        {"GET", {{"range", "r"}}, 200, "r"},
        {"GET", {{"range", "r"}, {"if-range", then}}, 200, "r"},
        {"GET", {{"range", "r"}, {"if-range", before}}, 200},
        {"GET", {{"range", "r"}, {"if-range", "W/\"a\""}}, 200},
        {"POST", {{"range", "r"}, {"if-range", "\"a\""}}, 200, "r"},
    };
    for (size_t i = 0; i < std::size(cases); ++i) {
        Headers request;
        for (const auto& [name, value] : cases[i].headers)
            request.add(name, value);
        const Verdict verdict = judge_conditions(cases[i].method, request, changed);
        EXPECT_EQ(verdict.status, cases[i].status) << i;
        EXPECT_EQ(verdict.range, cases[i].range) << i;
    }
}

TEST(FileRules, KnowsMediaTypes) {
    for (const auto& [name, type] : {std::pair("a/notes.TXT", "text/plain; charset=utf-8"),
                                     {"archive.tar.gz", "application/gzip"},
                                     {".htaccess", ""},
                                     {"Makefile", ""},
                                     {"a.", ""},
                                     {"a.b/c", ""}})
        EXPECT_EQ(media_type_of_name(name), type) << name;
    for (const auto& [content, type] : {std::pair("%PDF-1", "application/pdf"),
                                        {"  <html>", "text/html; charset=utf-8"},
                                        {"<!DOCTYPE html>", "text/html; charset=utf-8"},
                                        {"<html", "text/plain; charset=utf-8"},
                                        {"\x1f\x8b\x08", "application/x-gzip"},
                                        {"", "text/plain; charset=utf-8"},
                                        {"a\x01", "application/octet-stream"},
                                        {"\xc3\xa9\t\n", "text/plain; charset=utf-8"}})
        EXPECT_EQ(media_type_of_content(as_bytes(content)), type) << content;
}

}  // namespace
}  // namespace torvale::http
