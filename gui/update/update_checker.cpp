/*
 * Finds out from the service's site configuration whether the running version is behind, and
 * decides whether the user is to be told. An answer is read into a ClientRelease, whose level
 * comes from comparing parsed versions; both are kept in cells that prompt() reads later. Checks
 * take turns under a mutex and share the time of the last successful answer. Separately, download
 * links are held against the service's domain.
 */
#include "update/update_checker.h"

#include <algorithm>

#include "base/number.h"
#include "base/text.h"
#include "log/log.h"
#include "settings/service.h"

namespace torvale {

std::optional<Version> parse_version(std::string_view text) {
    text = trim(text);
    text = text.substr(0, text.find('+'));
    Version version{};
    size_t count = 0;
    for (std::string_view part : Split(text, '.')) {
        const auto number = parse_number<uint32_t>(part);
        if (!number || part.size() > 9 || count == version.size()) return {};
        version[count++] = *number;
    }
    return version;
}

// A missing level of the configuration gives empty strings, not an error.
ClientRelease ClientRelease::read(const json::Value& site_config) {
    const json::Value* client = site_config.find("client");
    const json::Value* here = client ? client->find("linux") : nullptr;
    auto text = [&](std::string_view name) {
        const auto* found = here ? here->find<std::string>(name) : nullptr;
        return std::string(found ? trim(*found) : "");
    };
    return {text("latest_version"), text("min_version"), text("download_url")};
}

// The minimum goes first: 1.0.0 with minimum 1.1.0 and latest 2.0.1 is Required, not merely
// Available. A version that can't be parsed, on either side, never counts as older.
UpdateLevel ClientRelease::level_for(std::string_view version) const {
    const auto own = parse_version(version);
    auto is_older_than = [&](std::string_view other) {
        const auto parsed = parse_version(other);
        return own && parsed && *own < *parsed;
    };
    if (is_older_than(minimum)) return UpdateLevel::Required;
    return is_older_than(latest) ? UpdateLevel::Available : UpdateLevel::None;
}

bool is_trusted_download(std::string_view url) {
    constexpr std::string_view kScheme = "https://";
    if (!equal_ignoring_case(url.substr(0, kScheme.size()), kScheme)) return false;
    // What stands before an "@" is user information, not the host, and browsers read a backslash
    // as a slash; either could make the host cut out below differ from the one opened.
    auto is_odd = [](char c) { return uint8_t(c) <= ' ' || c == '@' || c == '\\' || c == 0x7F; };
    if (std::ranges::any_of(url, is_odd)) return false;
    url.remove_prefix(kScheme.size());
    std::string host = to_lower(url.substr(0, url.find_first_of("/?#")));
    // Any other port stays in the host and fails the comparison.
    if (host.ends_with(":443")) host.resize(host.size() - 4);
    // The dot makes it a real subdomain, not just a name with the same ending.
    return host == kServiceDomain || host.ends_with("." + std::string(kServiceDomain));
}

Task<> UpdateChecker::check() {
    if (checked_ && Clock::now() - *checked_ < std::chrono::hours(6)) co_return;
    (void)co_await check_now();
}

// If one caller asks at 1 while another's fetch ends at 2, it gets the lock, sees 2 >= 1 and
// doesn't fetch. Had that fetch failed, checked_ would be unchanged and it would fetch itself.
Task<bool> UpdateChecker::check_now() {
    const auto asked = Clock::now();
    const auto turn = co_await checking_.lock();
    if (checked_ && *checked_ >= asked) co_return true;  // somebody else's answer is as good
    const auto config = co_await fetch_();
    if (!config) {
        log_info("update: check failed: {}", config.error().text());
        co_return false;
    }
    release = ClientRelease::read(*config);
    level = release->level_for(version_);
    checked_ = Clock::now();
    log_info("update: {} {}", word_of(*level), release->latest.empty() ? "-" : release->latest);
    co_return true;
}

UpdateLevel UpdateChecker::prompt(bool for_user) {
    const std::string& latest = release->latest;
    // The three last differently: asked_ until forget_silence(), answered_ as long as this object,
    // the dismissed one in the preferences.
    const bool was_asked = latest == asked_ || latest == answered_ ||
                           latest == preferences_.current->dismissed_update.value_or("");
    if (*level == UpdateLevel::Available && was_asked && !for_user) return UpdateLevel::None;
    asked_ = latest;
    return *level;
}

void UpdateChecker::answer_prompt() {
    answered_ = release->latest;
}

void UpdateChecker::later() {
    if (release->latest.empty()) return;
    preferences_.current.update([&](Preferences& now) { now.dismissed_update = release->latest; });
}

}  // namespace torvale
