#include "service/announce.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <cstddef>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "base/bytes.h"
#include "platform/files.h"
#include "platform/owned_fd.h"

namespace torvale {

Result<PublishedPort> PublishedPort::publish(const std::string& folder, uint16_t port) {
    if (mkdir(folder.c_str(), 0755) != 0 && errno != EEXIST) return fail_errno(errno);
    PublishedPort published(folder + "/Port");
    const std::string temporary = published.path_ + ".new";
    const OwnedFd file(open(temporary.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644));
    if (!file || fchmod(file.get(), 0644) != 0) return fail_errno(errno);
    TRY(write_all(file, as_bytes(std::to_string(port) + "\n")));
    if (rename(temporary.c_str(), published.path_.c_str()) != 0) return fail_errno(errno);
    return published;
}

PublishedPort::~PublishedPort() {
    if (!path_.empty()) unlink(path_.c_str());
}

Result<> tell_supervisor(std::string_view state) {
    const char* path = std::getenv("NOTIFY_SOCKET");
    if (!path) return {};
    sockaddr_un address{.sun_family = AF_UNIX};
    const size_t length = std::strlen(path);
    if (length >= sizeof address.sun_path) return fail_errno(ENAMETOOLONG);
    std::memcpy(address.sun_path, path, length);
    if (path[0] == '@') address.sun_path[0] = '\0';  // a name that is no file
    const OwnedFd socket(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    if (!socket || sendto(socket.get(), state.data(), state.size(), MSG_NOSIGNAL,
                          reinterpret_cast<sockaddr*>(&address),
                          socklen_t(offsetof(sockaddr_un, sun_path) + length)) < 0)
        return fail_errno(errno);
    return {};
}

}  // namespace torvale
