/*
 * Opens the stream sockets by which processes on this machine talk to each other: at a path for
 * one user, or on the loopback address for everyone. The path functions first turn the path into
 * an address, and the listener then readies the folder, clears the name, binds, sets the mode and
 * listens, in that order. Sockets are owned from the start, so a failing step closes them on
 * return.
 */
#include "platform/local_socket.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

namespace torvale {
namespace {

// The text must leave room for its ending zero: with the 108 bytes of Linux, 107 characters fit.
Result<sockaddr_un> address_of(const std::string& path) {
    sockaddr_un address{.sun_family = AF_UNIX};
    if (path.empty() || path.size() >= sizeof address.sun_path)
        return fail(ErrorKind::InvalidInput, "no path for a socket: " + path);
    std::ranges::copy(path, address.sun_path);
    return address;
}

// Makes the last folder only. One that exists is examined itself, not what a link leads to: mode
// 0755 passes, while 0775 & 022 leaves 020 and is refused.
Result<> make_private_folder(const std::string& path) {
    if (mkdir(path.c_str(), 0700) != 0 && errno != EEXIST)
        return fail(Error::from_errno(errno).while_doing("create " + path));
    struct stat found{};
    if (lstat(path.c_str(), &found) != 0) return fail_errno(errno);
    if (!S_ISDIR(found.st_mode) || found.st_uid != geteuid() || (found.st_mode & 022))
        return fail(ErrorKind::PermissionDenied, path + " can be changed by others");
    return {};
}

OwnedFd new_socket() {
    return OwnedFd(socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
}

}  // namespace

Result<OwnedFd> listen_locally(const std::string& path) {
    const sockaddr_un address = TRY(address_of(path));
    TRY(make_private_folder(path.substr(0, path.find_last_of('/'))));
    // Binding fails as long as the name exists, even if nobody listens there.
    unlink(path.c_str());  // of a process that was killed
    OwnedFd fd = new_socket();
    // Nobody can connect before the call to listen, so the mode is in force in time.
    if (!fd || bind(fd.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        chmod(path.c_str(), 0600) != 0 || listen(fd.get(), SOMAXCONN) != 0)
        return fail(Error::from_errno(errno).while_doing("listen at " + path));
    return fd;
}

Result<OwnedFd> connect_locally(const std::string& path) {
    const sockaddr_un address = TRY(address_of(path));
    OwnedFd fd = new_socket();
    if (!fd || connect(fd.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
        return fail(Error::from_errno(errno).while_doing("connect to " + path));
    return fd;
}

Result<LoopbackListener> LoopbackListener::open() {
    OwnedFd socket(::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    // The port stays zero, so the kernel picks one, and `getsockname` writes it back into this
    // address.
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    auto* generic = reinterpret_cast<sockaddr*>(&address);
    socklen_t size = sizeof address;
    if (!socket || bind(socket.get(), generic, size) != 0 || listen(socket.get(), SOMAXCONN) != 0 ||
        getsockname(socket.get(), generic, &size) != 0)
        return fail_errno(errno);
    return LoopbackListener{std::move(socket), ntohs(address.sin_port)};
}

}  // namespace torvale
