#include "options/notes.h"

#include <utility>

namespace torvale {
namespace {

using Level = ProfileWarning::Level;

ProfileWarning make_warning(const OptionNote& note, std::string code, std::string path,
                            Level level) {
    return {.level = level,
            .code = std::move(code),
            .path = std::move(path),
            .message = note.path + " is ignored: " + note.message,
            .key = note.path};
}

}  // namespace

ProfileWarning warn_about(WarningSubject subject, ProfileWarning warning) {
    warning.message = subject.name + ": " + warning.message;
    warning.subject = std::move(subject);
    return warning;
}

void add_section_notes(std::vector<ProfileWarning>& warnings, std::string_view prefix,
                       const std::vector<OptionNote>& notes) {
    for (const OptionNote& note : notes)
        warnings.push_back(make_warning(note, note.code, std::string(prefix) + note.path,
                                        note.code == kOutOfRange ? Level::Warning : Level::Info));
}

void add_entry_notes(std::vector<ProfileWarning>& warnings, std::string_view entry_path,
                     const WarningSubject& subject, const std::vector<OptionNote>& notes) {
    const bool is_node = subject.kind == WarningSubject::Kind::Node;
    for (const OptionNote& note : notes) {
        const Level level = note.code == kListenerOption ? Level::Warning : Level::Info;
        const std::string_view code = is_node ? kProxyOption : kListenerOption;
        warnings.push_back(warn_about(
            subject, make_warning(note, std::string(code), std::string(entry_path), level)));
    }
}

}  // namespace torvale
