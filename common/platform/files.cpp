/*
 * Wraps the Linux calls for files and folders and hands their errors on as results. Work below a
 * folder goes through open_beneath: list_folder and remove_tree start from an open descriptor and
 * a name, so renaming a folder above doesn't lead them elsewhere. Reading, writing and copying go
 * on after partial transfers and interrupted calls.
 */
#include "platform/files.h"

#include <dirent.h>
#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <memory>

#include "base/byte_budget.h"

namespace torvale {

Error while_opening(const std::string& path, const Error& error) {
    auto because = [&](std::string reason) {
        return Error(error.kind, std::move(reason)).while_doing("open " + path);
    };
    if (error.os_code == ENOENT) return because("no such file or directory");
    if (error.os_code == EACCES) return because("permission denied");
    if (error.os_code == EISDIR) return because("is a directory");
    return error.while_doing("open " + path);
}

// openat2 refuses a mode without O_CREAT, so the mode has to stay 0 for plain opening.
Result<OwnedFd> open_beneath(const OwnedFd& folder, const std::string& path, int flags,
                             mode_t mode) {
    open_how how{};
    how.flags = uint64_t(flags | O_CLOEXEC);
    how.mode = mode;
    how.resolve = RESOLVE_BENEATH | RESOLVE_NO_SYMLINKS | RESOLVE_NO_MAGICLINKS;
    const char* name = path.empty() ? "." : path.c_str();
    OwnedFd fd(int(syscall(SYS_openat2, folder.get(), name, &how, sizeof how)));
    if (fd) return fd;
    if (errno == ELOOP) return fail(ErrorKind::PermissionDenied, "path crosses a symlink");
    return fail_errno(errno);
}

Result<std::string> read_all(const OwnedFd& file, uint64_t limit) {
    struct stat facts;
    if (fstat(file.get(), &facts) != 0) return fail_errno(errno);
    const auto size = uint64_t(facts.st_size);
    TRY(ByteBudget(limit).spend(size));
    // One byte more tells whether the file has grown meanwhile. Pipes have no size at all.
    std::string content;
    size_t filled = 0;
    for (;;) {
        // A file of 10000 bytes gets a buffer of 10001: the first read may fill 10000, the next
        // has one byte of room and returns 0 at the end. A pipe starts at 8192 and doubles.
        if (filled == content.size()) content.resize(std::max({size + 1, 2 * filled, 8192ul}));
        const ssize_t count = read(file.get(), content.data() + filled, content.size() - filled);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return fail_errno(errno);
        if (count == 0) break;
        filled += size_t(count);
        TRY(ByteBudget(limit).spend(filled));
    }
    content.resize(filled);
    return content;
}

Result<std::string> read_file(const std::string& path, uint64_t limit) {
    const OwnedFd file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file) return fail_errno(errno);
    return read_all(file, limit);
}

Result<> write_all(const OwnedFd& file, Bytes content) {
    while (!content.empty()) {
        const ssize_t count = write(file.get(), content.data(), content.size());
        if (count < 0 && errno != EINTR) return fail_errno(errno);
        if (count > 0) content = content.subspan(size_t(count));
    }
    return {};
}

Result<> copy_all(const OwnedFd& to, const OwnedFd& from) {
    for (off_t at = 0;;) {
        // The offset is kept in at, so the source's own position neither matters nor moves, and an
        // interrupted call goes on from there.
        const ssize_t count = sendfile(to.get(), from.get(), &at, 1 << 30);
        if (count == 0) return {};
        if (count < 0 && errno != EINTR) return fail_errno(errno);
    }
}

void give_to_owner_of(const OwnedFd& folder, const OwnedFd& made) {
    struct stat facts;
    // AT_EMPTY_PATH makes this work on an O_PATH descriptor, which fchown would refuse.
    if (geteuid() == 0 && fstat(folder.get(), &facts) == 0 && facts.st_uid != 0)
        (void)fchownat(made.get(), "", facts.st_uid, facts.st_gid, AT_EMPTY_PATH);
}

Result<std::vector<FolderEntry>> list_folder(const OwnedFd& folder) {
    // Reading needs a descriptor, and a position, of its own.
    OwnedFd again = TRY(open_beneath(folder, "", O_RDONLY | O_DIRECTORY));
    const std::unique_ptr<DIR, int (*)(DIR*)> stream(fdopendir(again.get()), closedir);
    if (!stream) return fail_errno(errno);
    // The stream now owns the descriptor and closes it; keeping it here too would close it twice.
    again.release();
    std::vector<FolderEntry> entries;
    for (;;) {
        // readdir returns null both at the end and on failure; only an errno cleared beforehand
        // tells them apart.
        errno = 0;
        const dirent* entry = readdir(stream.get());
        if (!entry && errno) return fail_errno(errno);
        if (!entry) return entries;
        const std::string_view name = entry->d_name;
        if (name == "." || name == "..") continue;
        struct stat facts;
        // Some file systems don't tell the type, so those entries are looked up. A link to a
        // folder doesn't count as one.
        const bool is_folder =
            entry->d_type == DT_DIR ||
            (entry->d_type == DT_UNKNOWN &&
             fstatat(folder.get(), entry->d_name, &facts, AT_SYMLINK_NOFOLLOW) == 0 &&
             S_ISDIR(facts.st_mode));
        entries.push_back({std::string(name), is_folder});
    }
}

Result<> remove_tree(const OwnedFd& folder, const std::string& name) {
    if (unlinkat(folder.get(), name.c_str(), 0) == 0 || errno == ENOENT) return {};
    // Linux answers EISDIR when a folder is unlinked as a file, so only then is it opened and
    // emptied.
    if (errno != EISDIR) return fail_errno(errno);
    const OwnedFd inner = TRY(open_beneath(folder, name, O_PATH | O_DIRECTORY));
    // The list is complete before the first entry goes, so removing doesn't disturb the reading.
    for (const FolderEntry& entry : TRY(list_folder(inner)))
        TRY(remove_tree(inner, entry.name));
    if (unlinkat(folder.get(), name.c_str(), AT_REMOVEDIR) != 0 && errno != ENOENT)
        return fail_errno(errno);
    return {};
}

}  // namespace torvale
