#include "http/file_rules.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "base/number.h"
#include "base/text.h"
#include "http/date.h"

namespace torvale::http {
namespace {

constexpr std::string_view kSpace = " \t\r\n\f\v";

// Empty: it isn't there, or makes no sense.
std::string_view value_of(const Headers& request, std::string_view name) {
    const std::string_view value = request.find(name).value_or("");
    const auto is_plain = [](char c) { return (c >= ' ' && c < 0x7f) || c == '\t'; };
    return std::ranges::all_of(value, is_plain) ? value : std::string_view();
}

bool names_any(std::string_view tags) {
    for (const std::string_view tag : Split(tags, ','))
        if (trim(tag, kSpace) == "*") return true;
    return false;
}

bool only_reads(std::string_view method) {
    return method == "GET" || method == "HEAD";
}

// Whether a range is still wanted though the file may have changed. There are no tags here that one
// could name.
bool keeps_range(std::string_view condition, FileTime changed) {
    while (condition.starts_with("W/"))
        condition.remove_prefix(2);
    if (condition.starts_with('"')) return false;
    const auto date = read_date(condition);
    return date && changed && *date == *changed;
}

bool looks_like_html(std::string_view text) {
    for (const std::string_view mark :
         {"<!doctype html", "<html", "<head", "<script", "<iframe", "<h1", "<div", "<font",
          "<table", "<a", "<style", "<title", "<b", "<body", "<br", "<p", "<!--"})
        if (text.size() > mark.size() && to_lower(text.substr(0, mark.size())) == mark &&
            (text[mark.size()] == ' ' || text[mark.size()] == '>'))
            return true;
    return false;
}

bool is_binary(uint8_t byte) {
    return byte <= 0x08 || byte == 0x0b || (byte >= 0x0e && byte <= 0x1a) ||
           (byte >= 0x1c && byte <= 0x1f);
}

}  // namespace

bool is_unchanged(std::string_view method, const Headers& request, FileTime changed) {
    const auto since = read_date(value_of(request, "if-modified-since"));
    return only_reads(method) && since && changed && *since >= *changed;
}

Verdict judge_conditions(std::string_view method, const Headers& request, FileTime changed) {
    if (const auto tags = value_of(request, "if-match"); !tags.empty()) {
        if (!names_any(tags)) return {412, {}};
    } else if (const auto since = read_date(value_of(request, "if-unmodified-since"));
               since && changed && *since < *changed) {
        return {412, {}};
    }
    if (const auto tags = value_of(request, "if-none-match"); !tags.empty()) {
        if (names_any(tags)) return {uint16_t(only_reads(method) ? 304 : 412), {}};
    } else if (is_unchanged(method, request, changed)) {
        return {304, {}};
    }
    const auto condition = value_of(request, "if-range");
    if (only_reads(method) && !condition.empty() && !keeps_range(condition, changed)) return {};
    return {200, std::string(value_of(request, "range"))};
}

WantedRange read_range(std::string_view text, uint64_t size) {
    using enum WantedRange::Kind;
    constexpr std::string_view kUnit = "bytes=";
    if (text.empty()) return {};
    if (!text.starts_with(kUnit)) return {Malformed};
    WantedRange first;
    size_t count = 0;
    bool is_outside = false;
    for (const std::string_view part : Split(text.substr(kUnit.size()), ',')) {
        if (trim(part, kSpace).empty()) continue;
        const auto ends = split_once(part, "-");
        if (!ends) return {Malformed};
        const auto from = trim(ends->first, kSpace), to = trim(ends->second, kSpace);
        const auto start = parse_written_number<int64_t>(from);
        const auto end = parse_written_number<int64_t>(to);
        if ((!from.empty() && (!start || *start < 0)) || (!to.empty() && (!end || *end < 0)) ||
            (from.empty() && to.empty()))
            return {Malformed};
        if (start && uint64_t(*start) >= size) {
            is_outside = true;
            continue;
        }
        if (start && end && *end < *start) return {Malformed};
        if (++count > 1) continue;
        first.kind = Part;
        if (start) {
            first.start = uint64_t(*start);
            first.length = std::min(end ? uint64_t(*end) : size, size - 1) - first.start + 1;
        } else {
            first.length = std::min(uint64_t(*end), size);
            first.start = size - first.length;
        }
    }
    if (count == 0 && is_outside) return {Outside};
    return count == 1 ? first : WantedRange{};
}

std::string_view media_type_of_content(Bytes start) {
    const std::string_view all = as_text(start);
    const std::string_view text =
        all.substr(std::min(all.find_first_not_of("\t\n\f\r "), all.size()));
    if (looks_like_html(text)) return "text/html; charset=utf-8";
    if (text.starts_with("<?xml")) return "text/xml; charset=utf-8";
    constexpr std::pair<std::string_view, std::string_view> kMarks[] = {
        {"%PDF-", "application/pdf"},      {"\x89PNG\r\n\x1a\n", "image/png"},
        {"\xff\xd8\xff", "image/jpeg"},    {"GIF87a", "image/gif"},
        {"GIF89a", "image/gif"},           {"\x1f\x8b\x08", "application/x-gzip"},
        {"PK\x03\x04", "application/zip"},
    };
    for (const auto& [mark, type] : kMarks)
        if (all.starts_with(mark)) return type;
    if (all.starts_with("RIFF") && all.size() >= 14 && all.substr(8, 6) == "WEBPVP")
        return "image/webp";
    return std::ranges::any_of(start, is_binary) ? "application/octet-stream"
                                                 : "text/plain; charset=utf-8";
}

}  // namespace torvale::http
