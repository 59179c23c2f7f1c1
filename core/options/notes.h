#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "options/warning.h"

namespace torvale {

// What a reader says of a key that it doesn't use as it is written; without a key, a remark on the
// whole node or listener.
struct OptionNote {
    std::string code;
    std::string path;  // of the key
    std::string message;
    ProfileWarning::Level level = ProfileWarning::Level::Info;

    bool is_remark() const { return path.empty(); }
};

inline constexpr std::string_view kNotApplied = "not_applied";
inline constexpr std::string_view kOutOfRange = "out_of_range";
inline constexpr std::string_view kLimited = "limited";  // the message tells what counts
inline constexpr std::string_view kUnknownKey = "unknown_key";
inline constexpr std::string_view kProxyOption = "proxy_option";
inline constexpr std::string_view kListenerOption = "listener_option";

// A name for warnings, of which there may be thousands with the same one: whole, unless it is
// absurdly long.
std::string brief_name(std::string_view name);

// A warning about one node or listener, whose name leads the message.
ProfileWarning warn_about(WarningSubject subject, ProfileWarning warning);

// A node that can't be used, though the rest of the profile can.
ProfileWarning warn_set_aside(const std::string& node, std::string path, std::string reason);

// The notes of a section as warnings; `prefix` leads the path of each.
void add_section_notes(std::vector<ProfileWarning>& warnings, std::string_view prefix,
                       const std::vector<OptionNote>& notes);

// The notes of one node or listener, which all point to the entry.
void add_entry_notes(std::vector<ProfileWarning>& warnings, std::string_view entry_path,
                     const WarningSubject& subject, const std::vector<OptionNote>& notes);

}  // namespace torvale
