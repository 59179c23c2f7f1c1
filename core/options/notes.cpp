#include "options/notes.h"

#include <utility>

#include "base/utf8.h"

namespace torvale {
namespace {

using Level = ProfileWarning::Level;

ProfileWarning make_warning(const OptionNote& note, std::string_view code, std::string path,
                            Level level) {
    ProfileWarning warning{.level = level,
                           .code = std::string(code),
                           .path = std::move(path),
                           .message = note.message};
    if (!note.is_remark()) {
        warning.message =
            note.path + (note.code == kLimited ? " " : " is ignored: ") + note.message;
        warning.key = note.path;
    }
    return warning;
}

}  // namespace

std::string brief_name(std::string_view name) {
    constexpr size_t kLongest = 500;
    if (name.size() <= kLongest) return std::string(name);
    return repair_utf8(std::string(name.substr(0, kLongest))) + "...";
}

ProfileWarning warn_about(WarningSubject subject, ProfileWarning warning) {
    subject.name = brief_name(subject.name);
    warning.message = subject.name + ": " + warning.message;
    warning.subject = std::move(subject);
    return warning;
}

ProfileWarning warn_set_aside(const std::string& node, std::string path, std::string reason) {
    return warn_about(
        {WarningSubject::Kind::Node, node},
        {.code = "proxy_quarantined", .path = std::move(path), .message = std::move(reason)});
}

void add_section_notes(std::vector<ProfileWarning>& warnings, std::string_view prefix,
                       const std::vector<OptionNote>& notes) {
    for (const OptionNote& note : notes)
        warnings.push_back(make_warning(note, note.code, std::string(prefix) + note.path,
                                        note.code == kOutOfRange ? Level::Warning : note.level));
}

void add_entry_notes(std::vector<ProfileWarning>& warnings, std::string_view entry_path,
                     const WarningSubject& subject, const std::vector<OptionNote>& notes) {
    const bool is_node = subject.kind == WarningSubject::Kind::Node;
    for (const OptionNote& note : notes) {
        const std::string_view code = is_node ? kProxyOption : kListenerOption;
        warnings.push_back(
            warn_about(subject, make_warning(note, code, std::string(entry_path), note.level)));
    }
}

}  // namespace torvale
