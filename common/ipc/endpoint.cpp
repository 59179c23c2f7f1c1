/*
 * Turns the address that a core is given into a port or a socket path, and finds the folder where
 * this user's sockets and port guards lie. The folder is looked for in the environment first, then
 * in the login session's place, then under /tmp, where other users may have taken names. Guards
 * are files named after a port in that folder, so writing and listing them both depend on the same
 * search.
 */
#include "ipc/endpoint.h"

#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <system_error>
#include <utility>

#include "base/hex.h"
#include "base/number.h"
#include "ipc/handshake.h"

namespace torvale::ipc {
namespace {

constexpr std::string_view kFolder = R"(\\.\pipe\)", kName = "QuillmontCore_", kGuard = "port-";

// A program that was started as another user may still know the first one's.
bool is_own_folder(const std::string& path) {
    // Follows links, so a link to a folder of this user's passes. The search in a shared folder
    // looks at the link itself instead.
    struct stat facts{};
    return stat(path.c_str(), &facts) == 0 && S_ISDIR(facts.st_mode) && facts.st_uid == getuid();
}

std::string search_runtime_folder(const std::string& shared) {
    constexpr int kMostNames = 10;  // each costs time where the folder changes all the time
    std::string free;
    // The search goes on after a free name, because a folder of this user's may stand behind it.
    // If the plain name was once taken, "-1" was made and the plain name is free again, the answer
    // is still "-1". With all ten names taken by others it is empty.
    for (int i = 0; i < kMostNames; ++i) {
        std::string name = fmt::format("{}/quillmont-{}", shared, getuid());
        if (i > 0) name += fmt::format("-{}", i);
        struct stat facts{};
        if (lstat(name.c_str(), &facts) != 0) {
            if (free.empty()) free = name;
        } else if (S_ISDIR(facts.st_mode) && facts.st_uid == getuid()) {
            return name;
        }
    }
    return free;
}

}  // namespace

std::string gui_address(std::string_view id) {
    return fmt::format("{}{}{}", kFolder, kName, id);
}

Result<Endpoint> read_endpoint(std::string_view address, std::string_view runtime_folder) {
    // Leading zeros are fine: "0008080" is port 8080, while "65536" is an error and not a path.
    if (!address.empty() && address.find_first_not_of("0123456789") == address.npos) {
        const auto port = parse_number<uint16_t>(address);
        if (!port) return fail(ErrorKind::InvalidInput, fmt::format("port {}: too large", address));
        return TcpPort{*port};
    }
    if (address.starts_with(kFolder)) {
        const std::string_view name = address.substr(kFolder.size());
        // Length and digits are both checked before the name becomes part of a path, so "../"
        // cannot get into it. A name that fails falls through and is taken as a path just as it
        // stands.
        if (name.starts_with(kName) && name.size() == kName.size() + 32 &&
            std::ranges::all_of(name.substr(kName.size()),
                                [](char c) { return hex_digit(c) >= 0; }))
            return SocketPath{fmt::format("{}/{}.sock", runtime_folder, name)};
    }
    return SocketPath{std::string(address)};
}

bool is_gui_address(std::string_view address) {
    // The minimum keeps the subtraction from wrapping for short addresses. One of 5 characters
    // yields all 5, which are then no token.
    const std::string_view id = address.substr(address.size() - std::min(address.size(), 32uz));
    return is_session_token(id) && address == gui_address(id);
}

std::string runtime_folder() {
    const char* folder = std::getenv("XDG_RUNTIME_DIR");
    if (folder && is_own_folder(folder)) return std::string(folder) + "/quillmont";
    return usual_runtime_folder();
}

std::string usual_runtime_folder() {
    const std::string of_session = fmt::format("/run/user/{}", getuid());
    if (is_own_folder(of_session)) return of_session + "/quillmont";
    return runtime_folder_in("/tmp");  // there is no login session
}

std::string runtime_folder_in(const std::string& shared) {
    // The core asks before each connection to loopback. So what was found holds until something
    // comes or goes there, for which the clock has to be past the last change.
    struct Found {
        std::string shared;
        std::pair<time_t, long> changed;
        std::string folder;
    };
    thread_local Found last;
    const auto moment = [](const timespec& time) { return std::pair(time.tv_sec, time.tv_nsec); };
    timespec now{};
    clock_gettime(CLOCK_REALTIME_COARSE, &now);  // which the file system's times come from
    struct stat facts{};
    stat(shared.c_str(), &facts);
    const auto changed = moment(facts.st_ctim);
    if (last.shared == shared && last.changed == changed) return last.folder;
    std::string folder = search_runtime_folder(shared);
    // Kept only when the last change is older than the clock. Any later change then bears a later
    // time and is noticed, whereas one within the same tick would look like no change at all.
    if (changed < moment(now)) last = {shared, changed, folder};
    return folder;
}

std::string guard_of_port(uint16_t port) {
    return fmt::format("{}/{}{}", runtime_folder(), kGuard, port);
}

std::vector<uint16_t> ports_with_guards() {
    std::vector<uint16_t> ports;
    std::error_code failure;
    // A folder that is missing or cannot be read gives the end at once, and so an empty list
    // instead of an exception.
    for (std::filesystem::directory_iterator at(runtime_folder(), failure), end; at != end;
         at.increment(failure)) {
        const std::string name = at->path().filename();
        if (!name.starts_with(kGuard)) continue;
        if (const auto port = parse_number<uint16_t>(name.substr(kGuard.size())))
            ports.push_back(*port);
    }
    return ports;
}

}  // namespace torvale::ipc
