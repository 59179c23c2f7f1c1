/*
 * Builds the text of a desktop entry in memory and compares it with the file in the user's folder,
 * which decides whether the file is there, edited or to be written. An autostart entry is compared
 * by its Exec value alone, a menu entry as a whole. Writing and reading have to agree on the
 * escaping, as value_of() undoes what escaped() did.
 */
#include "desktop/entry.h"

#include <fmt/format.h>

#include <cstdlib>
#include <filesystem>
#include <string_view>

#include "base/bytes.h"
#include "platform/files.h"
#include "platform/home.h"

namespace torvale {
namespace {

const std::string kFile = std::string(kDesktopName) + ".desktop";

std::string user_folder(const char* variable, const char* usual) {
    const char* folder = std::getenv(variable);
    // A relative path is ignored, as the XDG rules ask.
    if (folder && *folder == '/') return folder;
    const char* home = std::getenv("HOME");
    return fmt::format("{}/{}", home ? home : "", usual);
}

std::string escaped(std::string_view value) {
    std::string result;
    for (const char c : value)
        result.append(c == '\\' ? 2 : 1, c);
    return result;
}

// As one argument of a command.
std::string as_argument(std::string_view path) {
    // Quotes for the command line, where % is doubled too, as a single one starts a field code.
    // entry() then escapes the result again as a value of the file: a $ becomes \$ here and \\$
    // there.
    std::string result = "\"";
    for (const char c : path) {
        if (c == '\\' || c == '"' || c == '`' || c == '$') result += '\\';
        result.append(c == '%' ? 2 : 1, c);
    }
    return result + '"';
}

std::string entry(const std::string& program) {
    return fmt::format("[Desktop Entry]\nType=Application\nName=quillmont\nExec={}\n",
                       escaped(as_argument(program)));
}

// It leaves the menus with the program. On X11, windows have the name of the program's file.
std::string menu_entry(const std::string& program, const std::string& icon) {
    return entry(program) +
           fmt::format("TryExec={}\nIcon={}\nCategories=Network;\nStartupWMClass=Quillmont\n",
                       escaped(program), escaped(icon));
}

std::string value_of(std::string_view key, std::string_view entry) {
    // The line break before the key keeps "Exec" from matching within "TryExec".
    const std::string start = fmt::format("\n{}=", key);
    const size_t line = entry.find(start);
    if (line == entry.npos) return "";
    entry.remove_prefix(line + start.size());
    entry = entry.substr(0, entry.find('\n'));
    std::string value;
    for (size_t i = 0; i < entry.size(); ++i)
        value += entry[i] == '\\' && i + 1 < entry.size() ? entry[++i] : entry[i];
    return value;
}

}  // namespace

std::string program_to_start() {
    const char* trial = std::getenv("QUILLMONT_TRIAL_SCRIPT");
    return trial ? std::string(trial) : std::filesystem::read_symlink("/proc/self/exe").string();
}

DesktopEntry DesktopEntry::autostart(const std::string& program) {
    return {user_folder("XDG_CONFIG_HOME", ".config") + "/autostart", entry(program), true};
}

DesktopEntry DesktopEntry::application(const std::string& program, const std::string& icon) {
    return {user_folder("XDG_DATA_HOME", ".local/share") + "/applications",
            menu_entry(program, icon)};
}

bool DesktopEntry::is_there() const {
    const auto text = read_file(folder_ + "/" + kFile, 64 << 10);
    if (!text) return false;
    return may_grow_ ? value_of("Exec", *text) == value_of("Exec", text_) : *text == text_;
}

bool DesktopEntry::is_edited() const {
    const auto text = read_file(folder_ + "/" + kFile, 64 << 10);
    // No file means nothing was edited, but one that can't be read counts as the user's.
    if (!text) return text.error().kind != ErrorKind::NotFound;
    const std::string icon = value_of("Icon", *text);
    // Rebuilds the entry from the file's own program and icon paths. If that gives the same text,
    // only the paths can differ from ours.
    return !icon.ends_with("/quillmont/icon.png") ||
           *text != menu_entry(value_of("TryExec", *text), icon);
}

Result<> DesktopEntry::set(bool wanted) const {
    // Also keeps set(false) from removing an entry that starts a program elsewhere, as that
    // doesn't count as there.
    if (wanted == is_there()) return {};
    const auto folder = TRY(Home::open(folder_));
    if (!wanted) return folder->remove_file(kFile.c_str());
    TRY(folder->save(kFile.c_str(), as_bytes(text_)));
    return {};
}

}  // namespace torvale
