#include "profile/check.h"

#include <fmt/format.h>

#include "json/writer.h"
#include "profile/profile.h"

namespace torvale {
namespace {

void write(json::Writer& writer, const ProfileWarning& warning) {
    auto member = [&](std::string_view key, std::string_view text) {
        writer.key(key);
        writer.string(text);
    };
    writer.begin_object();
    member("level", warning.level == ProfileWarning::Level::Warning ? "warning" : "info");
    member("code", warning.code);
    member("path", warning.path);
    member("message", warning.message);
    if (warning.key) member("key", *warning.key);
    if (warning.subject) {
        writer.key("subject");
        writer.begin_object();
        member("kind",
               warning.subject->kind == WarningSubject::Kind::Listener ? "listener" : "node");
        member("name", warning.subject->name);
        writer.end_object();
    }
    writer.end_object();
}

// The control characters that JSON takes as they are would command the terminal that shows them.
std::string escape_late_controls(std::string_view json) {
    std::string safe;
    for (size_t i = 0; i < json.size(); ++i) {
        const bool is_pair = json.substr(i).starts_with('\xC2') && uint8_t(json[i + 1]) < 0xA0;
        if (is_pair) ++i;
        if (is_pair || json[i] == '\x7F')
            safe += fmt::format("\\u{:04x}", uint8_t(json[i]));
        else
            safe += json[i];
    }
    return safe;
}

}  // namespace

CheckReport check_profile(const std::string& path, ProfileTarget target) {
    const auto profile = load_profile_file(nullptr, path, target);
    CheckReport report{.is_good = profile.has_value()};
    json::Writer writer(report.json);
    writer.begin_object();
    if (profile) {
        writer.key("warnings");
        writer.begin_array();
        for (const ProfileWarning& warning : profile->warnings)
            write(writer, warning);
        writer.end_array();
    } else {
        writer.key("error");
        writer.string(profile.error().text());
    }
    writer.end_object();
    report.json = escape_late_controls(report.json);
    return report;
}

}  // namespace torvale
