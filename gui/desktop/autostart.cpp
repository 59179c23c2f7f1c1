#include "desktop/autostart.h"

#include <fmt/format.h>

#include <cstdlib>
#include <filesystem>
#include <string_view>

#include "base/bytes.h"
#include "platform/files.h"
#include "platform/home.h"

namespace torvale {
namespace {

constexpr const char* kName = "quillmont.desktop";

std::string config_folder() {
    const char* config = std::getenv("XDG_CONFIG_HOME");
    if (config && *config == '/') return config;
    const char* home = std::getenv("HOME");
    return fmt::format("{}/.config", home ? home : "");
}

// As one argument of a desktop entry's command.
std::string as_argument(std::string_view path) {
    std::string result = "\"";
    for (const char c : path) {
        if (c == '\\')
            result += R"(\\\\)";  // escaped for the command, and that for the entry
        else if (c == '"' || c == '`' || c == '$')
            result += R"(\\)", result += c;
        else if (c == '%')
            result += "%%";
        else
            result += c;
    }
    return result + '"';
}

}  // namespace

Autostart::Autostart(std::string program)
    : program_(std::move(program)), folder_(config_folder() + "/autostart") {}

std::string Autostart::entry() const {
    return fmt::format("[Desktop Entry]\nType=Application\nName=quillmont\nExec={}\n",
                       as_argument(program_));
}

// Desktops switch an entry off by a line of their own, which makes it another text.
bool Autostart::is_on() const {
    const auto text = read_file(fmt::format("{}/{}", folder_, kName), 64 << 10);
    return text && *text == entry();
}

Result<> Autostart::set(bool on) const {
    if (on == is_on()) return {};
    std::error_code error;
    std::filesystem::create_directories(folder_, error);
    const auto folder = TRY(Home::open(folder_));
    if (!on) return folder->remove_file(kName);
    TRY(folder->save(kName, as_bytes(entry())));
    return {};
}

}  // namespace torvale
